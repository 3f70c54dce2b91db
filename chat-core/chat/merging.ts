/**
 * How messages from the cache, the server's pages, sends and live events become one list. An unchanged message keeps
 * its object and an unchanged list too, so that the screen redraws only what really changed.
 */
import type { ConversationRef, Message, PendingMessage, Reaction } from '../api/types.ts'

/** How many messages a thread keeps in memory while nobody reads further back. */
export const THREAD_CAP = 500

/** Both lists are ascending with one message for each number; of the merged one the `cap` newest stay. */
export function mergeMessages(current: Message[], incoming: readonly Message[], cap = THREAD_CAP): Message[] {
  let merged = current
  const change = (at: number, remove: number, message: Message) => {
    if (merged === current) merged = [...current]
    merged.splice(at, remove, message)
  }
  for (const message of incoming) {
    const at = positionOf(merged, message.message_seq)
    const known = merged[at]
    if (known?.message_seq !== message.message_seq) change(at, 0, message)
    else if (!sameMessage(known, message)) change(at, 1, message)
  }
  return merged === current || merged.length <= cap ? merged : merged.slice(-cap)
}

/** Never drops what the thread already shows. */
export const mergeIntoThread = (current: Message[], incoming: readonly Message[]) =>
  mergeMessages(current, incoming, Math.max(THREAD_CAP, current.length))

/** Where the message with this number stands in an ascending list, or would stand. */
function positionOf(messages: readonly Message[], seq: number): number {
  let from = 0
  let to = messages.length
  while (from < to) {
    const middle = (from + to) >> 1
    if (messages[middle]!.message_seq < seq) from = middle + 1
    else to = middle
  }
  return from
}

export const findMessage = (messages: readonly Message[], seq: number): Message | undefined => {
  const message = messages[positionOf(messages, seq)]
  return message?.message_seq === seq ? message : undefined
}

export function sameMessage(a: Message | null | undefined, b: Message | null | undefined): boolean {
  if (a === b) return true
  if (!a || !b) return false
  return a.message_seq === b.message_seq && messageFingerprint(a) === messageFingerprint(b)
}

/** Changes whenever something that is drawn of the message changes. Only good for comparing. */
export function messageFingerprint(message: Message): string {
  const { forwarded_from: source, link_preview: link, live_location: live } = message
  return [
    message.message_seq,
    message.sender_email,
    message.body,
    message.created_at,
    message.edited_at ?? '',
    message.deleted ? 1 : 0,
    message.reply_to_seq ?? '',
    source ? `${source.conversation_id}/${source.message_seq}` : '',
    message.attachments?.length ?? 0,
    message.seen_by?.length ?? 0,
    (message.reactions ?? []).map(one => [one.emoji, one.count, reactionMembers(one).join(',')].join(':')).join('|'),
    (message.feedback ?? []).map(one => [one.member_email, one.score, one.comment ?? ''].join(':')).join('|'),
    link ? [link.url, link.title, link.description, link.image_url].join('|') : '',
    live ? [live.latitude, live.longitude, live.updated_at, live.stopped_at, live.live].join(',') : '',
    message.translated?.body ?? '',
    json(message.translation),
    json(message.card),
  ].join('\u001F')
}

/** The server names them in one of two fields. */
const reactionMembers = (reaction: Reaction): string[] => reaction.members ?? reaction.reacted_by ?? []

const json = (value: unknown) => (value ? JSON.stringify(value) : '')

/** A row of the message list: a message, or one that is still on its way. */
export type ThreadRow = Message | PendingMessage

export const isPendingRow = (row: ThreadRow): row is PendingMessage => 'clientToken' in row

export const samePending = (a: PendingMessage, b: PendingMessage): boolean =>
  a === b
  || (a.clientToken === b.clientToken && a.failed === b.failed && a.body === b.body && a.createdAt === b.createdAt)

/** The messages, then what I have written and the server hasn't yet. */
export function threadRowsWithPending(
  messages: Message[] | null | undefined,
  pending: readonly PendingMessage[],
  ref: ConversationRef | null,
): ThreadRow[] {
  const own = pending.filter(entry => entry.conversationId === ref)
  return own.length ? [...(messages ?? []), ...own] : (messages ?? [])
}

const LONGEST_PAUSE_MS = 121_000

/** Whether two rows belong to one run of the same sender, drawn as one block. */
export function continuesRun(earlier: ThreadRow, later: ThreadRow, me: string): boolean {
  const senderOf = (row: ThreadRow) => (isPendingRow(row) ? me : row.sender_email)
  const timeOf = (row: ThreadRow) => Date.parse(isPendingRow(row) ? row.createdAt : row.created_at)
  // An invalid time compares false.
  return senderOf(earlier) === senderOf(later) && Math.abs(timeOf(later) - timeOf(earlier)) <= LONGEST_PAUSE_MS
}

export type MessageRowProps = {
  row: ThreadRow
  /** The message that this one answers. */
  quoted?: Message | null
  mine: boolean
  leading: boolean
  trailing: boolean
  seen: boolean
  highlighted: boolean
  selecting: boolean
  selected: boolean
  me: string
  group: boolean
}

const PLAIN_PROPS = [
  'mine', 'leading', 'trailing', 'seen', 'highlighted', 'selecting', 'selected', 'me', 'group',
] as const satisfies (keyof MessageRowProps)[]

/** True when a message row needs no redraw. */
export function messageRowPropsEqual(a: MessageRowProps, b: MessageRowProps): boolean {
  if (PLAIN_PROPS.some(name => a[name] !== b[name])) return false
  if ((a.quoted || b.quoted) && !sameMessage(a.quoted, b.quoted)) return false
  if (isPendingRow(a.row)) return isPendingRow(b.row) && samePending(a.row, b.row)
  return !isPendingRow(b.row) && sameMessage(a.row, b.row)
}

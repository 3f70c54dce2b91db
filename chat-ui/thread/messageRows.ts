import type { ConversationRef, Message, PendingMessage } from '../../chat-core/api/types.ts'
import type { AttachmentItem } from '../../chat-core/attachments/items.ts'
import {
  continuesRun, findMessage, isPendingRow, threadRowsWithPending, type ThreadRow,
} from '../../chat-core/chat/merging.ts'
import type { SecurityEvent } from '../../chat-core/secure/keyRing.ts'
import { daySeparatorLabel, isSameDay } from '../../chat-core/text/dates.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'

/** A run is what one sender writes without a pause. Its first row has the name, its last one the picture. */
type InRun = { leading: boolean; trailing: boolean; /** The day that it stands under. */ day: string }

export type MessageRow = InRun & {
  type: 'message'
  key: string
  row: ThreadRow
  /** The loaded message that this one answers. */
  quoted: Message | null
  mine: boolean
  /** Mine, and somebody has read it. */
  seen: boolean
}

export type MessageListRow =
  | { type: 'system'; key: string; text: string; warn: boolean }
  | { type: 'day'; key: string; day: string }
  | { type: 'unread'; key: 'unread' }
  | MessageRow
  | (InRun & { type: 'upload'; key: string; id: string })

export type RowSources = {
  conversation: ConversationRef
  /** Ascending. */
  messages: Message[]
  /** My texts that aren't on the server yet, for this and other conversations. */
  pending: readonly PendingMessage[]
  /** My files on their way. */
  uploads: readonly AttachmentItem[]
  /** How far any of the others has read. */
  readTo: number
  /** The first foreign message after this number is the first unread one; null when all was read. */
  unreadFrom: number | null
  secure: boolean
  events: readonly SecurityEvent[]
  now: Date
}

export const messageKey = (seq: number) => `m-${seq}`
const rowTime = (row: ThreadRow): string => (isPendingRow(row) ? row.createdAt : row.created_at)

/**
 * Makes the rows of one thread, oldest first. What looks as before stays the same object, and what was found out about
 * two neighbours isn't found out again: a new message in a thread of thousands must not cost a frame.
 */
export function createRowModel(me: string): (sources: RowSources) => MessageListRow[] {
  const joints = new WeakMap<ThreadRow, Joint>()
  const messageRows = new WeakMap<ThreadRow, MessageRow>()
  let otherRows = new Map<string, MessageListRow>()

  function jointOf(row: ThreadRow, previous: ThreadRow | undefined): Joint {
    const known = joints.get(row)
    if (known && known.previous === previous) return known
    const joint = {
      previous,
      isNewDay: !previous || !isSameDay(rowTime(previous), rowTime(row)),
      continues: previous !== undefined && continuesRun(previous, row, me),
    }
    joints.set(row, joint)
    return joint
  }

  return ({ conversation, messages, pending, uploads, readTo, unreadFrom, secure, events, now }) => {
    const rows: MessageListRow[] = []
    const others = new Map<string, MessageListRow>()
    /** The last row of a run, as long as nobody knows whether the run goes on. */
    let open: MessageRow | UploadRow | null = null
    let day = ''

    const endRow = (trailing: boolean) => {
      if (!open) return
      const row: MessageRow | UploadRow = { ...open, trailing }
      if (row.type === 'message') {
        const known = messageRows.get(row.row)
        const kept = known && sameRow(known, row) ? known : row
        messageRows.set(row.row, kept)
        rows.push(kept)
      } else {
        keep(row)
      }
      open = null
    }
    const keep = (row: MessageListRow) => {
      const known = otherRows.get(row.key)
      const kept = known && sameRow(known, row) ? known : row
      others.set(row.key, kept)
      rows.push(kept)
    }
    const addOther = (row: MessageListRow) => {
      endRow(true)
      keep(row)
    }
    const addInRun = (row: MessageRow | UploadRow) => {
      const leading = row.leading || open === null
      endRow(leading)
      open = { ...row, leading }
    }
    const addDay = (key: string, time: string) => {
      day = daySeparatorLabel(time, now)
      addOther({ type: 'day', key, day })
    }

    let left = [...events]
    const addEvents = (upTo: number) => {
      if (left.length === 0) return
      for (const event of left) {
        if (event.afterSeq > upTo) continue
        const key = `ev-${event.kind}-${event.deviceId ?? ''}-${event.at}`
        addOther({ type: 'system', key, text: keyEventText(event), warn: event.kind === 'key_changed' })
      }
      left = left.filter(event => event.afterSeq > upTo)
    }

    if (secure) addOther({ type: 'system', key: 'secure', text: SECURE_NOTICE, warn: false })
    addEvents(0)

    let previous: ThreadRow | undefined
    let isUnreadMarked = unreadFrom === null
    const add = (row: ThreadRow) => {
      const isPending = isPendingRow(row)
      const mine = isPending || row.sender_email === me
      if (!isPending) addEvents(row.message_seq - 1)
      const joint = jointOf(row, previous)
      if (joint.isNewDay) addDay(`day-${rowTime(row) || rows.length}`, rowTime(row))
      if (!isUnreadMarked && !isPending && !mine && row.message_seq > unreadFrom!) {
        isUnreadMarked = true
        addOther({ type: 'unread', key: 'unread' })
      }
      const answered = isPending ? row.replyToSeq : row.reply_to_seq
      addInRun({
        type: 'message',
        key: isPending ? `p-${row.clientToken}` : messageKey(row.message_seq),
        row,
        quoted: (answered && findMessage(messages, answered)) || null,
        mine,
        seen: mine && !isPending && row.message_seq <= readTo,
        leading: !joint.continues,
        trailing: true,
        day,
      })
      previous = row
    }
    threadRowsWithPending(messages, pending, conversation).forEach(add)
    addEvents(Number.MAX_SAFE_INTEGER)

    let time = previous && rowTime(previous)
    let isMine = previous !== undefined && (isPendingRow(previous) || previous.sender_email === me)
    for (const { id, sentAt = '' } of uploads) {
      if (!time || !isSameDay(time, sentAt)) addDay(`day-${sentAt}-u`, sentAt)
      addInRun({ type: 'upload', key: `u-${id}`, id, leading: !isMine, trailing: true, day })
      time = sentAt
      isMine = true
    }
    endRow(true)
    otherRows = others
    return rows
  }
}

type Joint = { previous: ThreadRow | undefined; isNewDay: boolean; continues: boolean }
type UploadRow = Extract<MessageListRow, { type: 'upload' }>

function sameRow<Row extends MessageListRow>(a: Row, b: Row): boolean {
  for (const field in a) if (a[field] !== b[field]) return false
  return true
}

/** A conversation may have been begun with the very message that a new device was found out for. */
const JUST_BEFORE_MS = 3_600_000

/**
 * Places key events in a thread that may not be the one in which they were found out. Their `afterSeq` counts nothing
 * there, so they stand after the messages of their time. Only what lets somebody read along or write in another's name
 * is told.
 */
export function eventsInTime(
  events: readonly SecurityEvent[],
  { messages, hasMore }: { messages: readonly Message[]; hasMore: boolean },
): SecurityEvent[] {
  const [first] = messages
  if (!first) return []
  return events.flatMap(event => {
    if (event.kind === 'device_removed') return []
    const at = Date.parse(event.at)
    const before = messages.findLast(message => Date.parse(message.created_at) <= at)
    if (before) return [{ ...event, afterSeq: before.message_seq }]
    // It stands further up, or is older than the conversation.
    return hasMore || at < Date.parse(first.created_at) - JUST_BEFORE_MS ? [] : [{ ...event, afterSeq: 0 }]
  })
}

const SECURE_NOTICE
  = '🔒 Meldingene her er ende-til-ende-krypterte. Zelto kan ikke lese dem — og heller ikke Nuvra.'

export function keyEventText({ kind, email, deviceName }: SecurityEvent): string {
  const name = displayNameFromEmail(email)
  const device = deviceName ? ` (${deviceName})` : ''
  switch (kind) {
    case 'new_device':
      return `${name} bruker en ny enhet${device}. Sikkerhetsnummeret deres er endret.`
    case 'key_changed':
      return `Nøkkelen til ${name}${device} er byttet ut. Sjekk sikkerhetsnummeret før du deler noe.`
    case 'device_removed':
      return `${name} har trukket tilbake en enhet${device}.`
    case 'log_inconsistent':
      return 'Nøkkelloggen stemmer ikke med den denne enheten så sist. Meld fra.'
  }
}

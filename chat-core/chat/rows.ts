/** How conversation rows are taken in: from a company's list, from a single fetch and from the inbox summary. */
import { fillConversation, isConversation } from '../api/answers.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { makeRef, parseRef } from '../api/refs.ts'
import type { Company, Conversation, ConversationRef, InboxConversation, InboxSummary, Wire } from '../api/types.ts'
import { isSecureConversation } from '../secure/conversations.ts'
import type { Thread } from './state.ts'
import { compareTexts, isRecord, sameList, sameValue } from '../values.ts'

/** The company of direct chats outside companies. */
export const DIRECT = 'direct'

/** Said of a conversation that was asked for. It goes when another one, or another section, opens. */
export const NOT_THERE = 'Samtalen finnes ikke, eller du har ikke tilgang.'

/** A row as the server sent it, under its ref and with its company's name. */
export function asRow(row: Wire<Conversation>, ref: ConversationRef, companies: readonly Company[]): Conversation {
  const { company_name: name, partial: _, ...rest } = fillConversation(row)
  const { company: slug } = parseRef(ref)
  return {
    ...rest,
    conversation_id: ref,
    company_slug: slug,
    ...(slug !== DIRECT && { company_name: companies.find(company => company.slug === slug)?.name ?? name ?? slug }),
  }
}

const MESSAGE_FIELDS = new Set([
  'last_message_seq', 'last_message_at', 'last_message_preview', 'last_message_by', 'unread_count', 'mentioned_unread',
])

/**
 * Joins a row with the server's answer about it. What changed here since the answer was asked for (`before`) is newer
 * than the answer, unless that already knows a later message.
 */
export function joinAnswer(
  before: Conversation | undefined,
  current: Conversation | undefined,
  answer: Conversation,
): Conversation {
  if (!current) return answer
  let joined = withChoices(before, current, answer)
  // Nobody can open up a secure conversation. A server that says so wants to read what is written next.
  if (isSecureConversation(current)) joined = { ...joined, mode: current.mode }
  if (before && before !== current && !current.partial) {
    const newer = (answer.last_message_seq ?? 0) - (current.last_message_seq ?? 0)
    const knowsBetter = (field: string) =>
      (newer > 0 && MESSAGE_FIELDS.has(field)) || (newer === 0 && field === 'last_message_by')
    const changed = Object.entries(current).filter(([field, value]) =>
      value !== before[field as keyof Conversation] && !knowsBetter(field))
    joined = { ...joined, ...Object.fromEntries(changed) }
  }
  return sameValue(current, joined) ? current : joined
}

/** In `choices`: the server may not have the last one yet. */
export const CHOOSING = 'choosing'

const CHOICES = ['nuvra_read', 'nuvra_suggest', 'translate_to', 'translate_send_to'] as const
export type Choices = Pick<Conversation, (typeof CHOICES)[number]>

/** Those that a record tells of. */
export const choicesIn = (told: Choices): Choices =>
  Object.fromEntries(CHOICES.filter(field => field in told).map(field => [field, told[field]]))

/** What was asked for after the last choice here tells what another device has chosen since. Anything older doesn't know. */
function withChoices(before: Conversation | undefined, current: Conversation, answer: Conversation): Conversation {
  const isOlder = current.choices === CHOOSING || current.choices !== before?.choices
  return { ...answer, ...choicesIn(isOlder ? current : { ...current, ...answer }), choices: current.choices }
}

/**
 * Joins the rows of all companies with what their lists answered. `isGone` tells whether a row would be there if it
 * still existed. Rows that came or went here while the lists were on their way stay as they are now.
 */
export function joinLists(
  before: readonly Conversation[],
  current: Conversation[],
  answered: readonly Conversation[],
  isGone: (row: Conversation) => boolean,
): Conversation[] {
  const rowsBefore = byRef(before)
  const rowsNow = byRef(current)
  const rows = new Map<ConversationRef, Conversation>()
  for (const answer of answered) {
    const ref = answer.conversation_id
    const now = rowsNow.get(ref)
    const wasRemoved = !now && rowsBefore.has(ref)
    if (!wasRemoved) rows.set(ref, joinAnswer(rowsBefore.get(ref), now, answer))
  }
  for (const row of current) {
    const ref = row.conversation_id
    if (!rows.has(ref) && (!rowsBefore.has(ref) || !isGone(row))) rows.set(ref, row)
  }
  return keepList(current, sortByLastMessage([...rows.values()]))
}

export const upsertConversation = (rows: Conversation[], row: Conversation): Conversation[] =>
  keepList(rows, sortByLastMessage([...rows.filter(one => one.conversation_id !== row.conversation_id), row]))

export const sortByLastMessage = (rows: Conversation[]): Conversation[] =>
  rows.toSorted((a, b) => compareTexts(b.last_message_at ?? '', a.last_message_at ?? ''))

/** The rows with one of them changed; the same list when it isn't there. */
export const changeRow = (
  rows: Conversation[],
  ref: ConversationRef,
  change: (row: Conversation) => Partial<Conversation>,
): Conversation[] =>
  rows.some(row => row.conversation_id === ref)
    ? rows.map(row => (row.conversation_id === ref ? { ...row, ...change(row) } : row))
    : rows

export const findRow = (rows: readonly Conversation[], ref: ConversationRef | null): Conversation | undefined =>
  rows.find(row => row.conversation_id === ref)

/** The number of the newest message that this device knows of, or 0. */
export const newestSeq = (
  { conversations, thread }: { conversations: readonly Conversation[]; thread: Thread | null },
  ref: ConversationRef,
): number => Math.max(
  findRow(conversations, ref)?.last_message_seq ?? 0,
  (thread?.conversationId === ref && thread.messages.at(-1)?.message_seq) || 0,
)

/** With who wrote last, where only the open conversation knows it. */
export function withLastSender(rows: Conversation[], thread: Thread | null): Conversation[] {
  const last = thread?.messages.at(-1)
  const row = last && findRow(rows, thread!.conversationId)
  if (!row || row.last_message_by || row.last_message_seq !== last.message_seq) return rows
  return changeRow(rows, row.conversation_id, () => ({ last_message_by: last.sender_email }))
}

type InboxState = { companies: Company[]; conversations: Conversation[] }

/**
 * Takes the unread counts in, and the newest messages of rows where something happened. Rows of companies that are
 * `notMine` don't come in by it: the lists would take them away again.
 */
export function applyInboxSummary(
  { companies, conversations }: InboxState,
  summary: InboxSummary,
  notMine: ReadonlySet<string> = new Set(),
): InboxState & { unreadTotal: number } {
  const unread = new Map(summary.by_company?.filter(isRecord).map(entry => [entry.company_slug, entry.unread_total]))
  const rows = byRef(conversations)
  const changed = (summary.conversations ?? []).filter(isConversation).flatMap((entry: InboxConversation) => {
    const slug = companyOf(entry, companies)
    if (!slug) return []
    const ref = makeRef(slug, entry.conversation_id)
    const known = rows.get(ref)
    if (!known && !entry.guest && notMine.has(slug)) return []
    const row = withInboxEntry(known ?? newPartialRow(entry, ref), entry, slug, companies)
    return known && inboxRowKey(known) === inboxRowKey(row) ? [] : [row]
  })
  for (const row of changed) rows.set(row.conversation_id, row)
  return {
    unreadTotal: summary.unread_total ?? 0,
    companies: keepList(companies, companies.map(company => {
      const count = unread.get(company.slug) ?? 0
      return company.unread === count ? company : { ...company, unread: count }
    })),
    conversations: changed.length ? sortByLastMessage([...rows.values()]) : conversations,
  }
}

function companyOf(entry: InboxConversation, companies: readonly Company[]): string | undefined {
  const byNumber = () => companies.find(company => company.company_no && company.company_no === entry.company_no)?.slug
  return entry.company_slug || (entry.guest && entry.host_company?.slug) || byNumber()
}

/** The inbox says nothing about `mode` and participants, so the full row must be here before anybody writes. */
const newPartialRow = (entry: InboxConversation, ref: ConversationRef): Conversation => ({
  ...entry,
  conversation_id: ref,
  partial: true,
})

function withInboxEntry(
  row: Conversation,
  entry: InboxConversation,
  slug: string,
  companies: readonly Company[],
): Conversation {
  const preview = entry.last_message_preview || entry.preview
  const companyName = (entry.guest && entry.host_company?.name)
    || entry.company_name
    || companies.find(company => company.slug === slug)?.name
    || slug
  return {
    ...row,
    company_slug: slug,
    ...(slug !== DIRECT && { company_name: companyName }),
    ...(entry.unread_count !== undefined && { unread_count: entry.unread_count }),
    ...(entry.last_message_at && { last_message_at: entry.last_message_at }),
    ...(entry.last_message_seq && { last_message_seq: entry.last_message_seq }),
    // The inbox doesn't say who wrote it, and the name of the message before would be wrong.
    ...((entry.last_message_seq ?? 0) > (row.last_message_seq ?? 0) && { last_message_by: null }),
    ...(preview && { last_message_preview: preview }),
    ...(entry.guest && { guest: true, host_company: entry.host_company, my_role: 'guest' }),
  }
}

const inboxRowKey = (row: Conversation) =>
  [row.last_message_seq, row.unread_count ?? '', row.muted ? 1 : 0, row.pinned ? 1 : 0, row.archived ? 1 : 0].join('|')

/** The new ref of a conversation that the server couldn't find because it was moved. */
export function movedTo(error: unknown): ConversationRef | null {
  if (!(error instanceof ZeltoHttpError) || error.code !== 'conversation_moved') return null
  const { conversation_id: id } = (error.body ?? {}) as { conversation_id?: unknown }
  return typeof id === 'string' && id ? makeRef(DIRECT, id) : null
}

const byRef = (rows: readonly Conversation[]) => new Map(rows.map(row => [row.conversation_id, row]))

/** The old list when the new one holds the very same entries. */
const keepList = <Item>(old: Item[], list: Item[]): Item[] => (sameList(old, list) ? old : list)

/** The server calls of a company's inbox for documents. */
import { newUuid } from '../uuid.ts'
import { isRecord, recordOf } from '../values.ts'
import { listIn } from './answers.ts'
import { inCompany, ZeltoHttpError, type ApiClient } from './client.ts'
import { followCommand, submitSurely } from './commands.ts'
import type { PickedFile } from './types.ts'

/**
 * `as const` keeps the keys as literal types, and `InboxTab` and `InboxCounts` are derived from
 * them. A tab added here must also get its count in `noCounts` and `countsIn`, or they no longer
 * compile.
 */
export const inboxTabs = [
  { key: 'needs_you', label: 'Trenger deg' },
  { key: 'in_progress', label: 'Behandles' },
  { key: 'done', label: 'Ferdige' },
  { key: 'all', label: 'Alle' },
] as const
export type InboxTab = (typeof inboxTabs)[number]['key']
export type InboxCounts = Readonly<Record<InboxTab, number>>

type Maybe<Value> = Value | null | undefined

/**
 * Only the id is certain, because `isInboxDocument` checks nothing else in a row.
 */
export type InboxDocument = {
  document_id: string
  title?: Maybe<string>
  filename?: Maybe<string>
  mime_type?: Maybe<string>
  doc_type?: Maybe<string>
  doc_type_label?: Maybe<string>
  /** Set on documents about purchases. */
  confirmation_id?: Maybe<string>
  document_no?: Maybe<string>
  supplier_order_no?: Maybe<string>
  supplier_name?: Maybe<string>
  sender_email?: Maybe<string>
  document_date?: Maybe<string>
  /** A decimal number. */
  total_amount?: Maybe<string | number>
  currency?: Maybe<string>
  received_at?: Maybe<string>
  created_at?: Maybe<string>
  /**
   * `runDocumentCommand` sends this back as the version it expects, so keep it exactly as it was
   * read.
   */
  updated_at?: Maybe<string>
  source?: Maybe<string>
  processing_status?: Maybe<string>
  /** What people call that. */
  processing_label?: Maybe<string>
  reason?: Maybe<string>
}

export type InboxLine = { description?: Maybe<string>; quantity?: Maybe<string | number>; amount?: Maybe<string | number> }

/** What people made of what was read. */
export type RegisteredDocument = {
  /** Above 0 once somebody has corrected it. */
  revision?: number
  by?: Maybe<string>
  at?: Maybe<string>
  values?: Maybe<{
    supplier_name?: Maybe<string>
    document_no?: Maybe<string>
    document_date?: Maybe<string>
    due_date?: Maybe<string>
    net_amount?: Maybe<string>
    vat_amount?: Maybe<string>
    total_amount?: Maybe<string | number>
    currency?: Maybe<string>
    lines?: Maybe<readonly InboxLine[]>
  }>
  reconciliation?: Maybe<{ reconciled?: boolean }>
}

/**
 * `fetchInboxDocument` doesn't check the parts, so each may be missing or null.
 */
export type InboxDocumentDetail = {
  document?: Maybe<InboxDocument>
  registered?: Maybe<RegisteredDocument>
  actions?: Maybe<{
    can_correct?: boolean
    can_mark_reviewed?: boolean
    can_archive?: boolean
    can_retry?: boolean
    completion_reason?: Maybe<string>
    retry_reason?: Maybe<string>
  }>
  ai?: Maybe<{ summary?: Maybe<string>; error?: Maybe<string>; text?: Maybe<string> }>
  /** Has a status once nothing is left to do. */
  outcome?: Maybe<{ status?: Maybe<string>; actor?: Maybe<string>; at?: Maybe<string> }>
  processing?: Maybe<{ reason?: Maybe<string> }>
}

export type InboxAddress = {
  address?: Maybe<string>
  /** `unconfigured` while no mail arrives there. */
  delivery?: Maybe<string>
  status?: Maybe<string>
}

/**
 * The values before and after can have any type and must be narrowed before they are shown.
 */
export type InboxChange = { field?: string; label?: string; before?: unknown; after?: unknown }
export type InboxHistoryEvent = {
  kind?: string
  revision?: Maybe<number>
  actor?: Maybe<string>
  at?: Maybe<string>
  reason?: Maybe<string>
  changes?: Maybe<readonly InboxChange[]>
  reconciled?: Maybe<boolean>
}

export const inboxPageSize = 30
/**
 * Shared by `scoped` and `runDocumentCommand`, which checks the company by itself.
 */
export const noInboxCompanyText = 'Velg et selskap for å se dokumentinnboksen'

type Options = { signal?: AbortSignal }
type ListOptions = Options & { tab?: InboxTab; limit?: number; offset?: number; q?: string }

const BASE = '/api/document-inbox'
const WORKBENCH = `${BASE}/workbench`

const scoped = (client: ApiClient, company: string) => inCompany(client, company, noInboxCompanyText)

export async function listInboxDocuments(
  client: ApiClient,
  company: string,
  { tab = 'needs_you', limit = inboxPageSize, offset = 0, q, signal }: ListOptions = {},
) {
  // NFC makes one character of a letter and its separate accent, so an `å` typed as `a` plus a
  // ring is sent in the same form as a plain `å`.
  const answer = await scoped(client, company).get(WORKBENCH, { query: { company, tab, limit, offset, q: q?.normalize('NFC') }, signal })
  // Some servers leave out a list that would be empty.
  const isBare = isRecord(answer) && isRecord(answer.counts) && answer.rows === undefined
  // Only an answer that has counts but no `rows` at all passes as empty. Anything else goes
  // through `listIn`, even when `rows` is null.
  const rows = isBare ? [] : listIn(answer, 'rows', isInboxDocument)
  const { counts, has_more, offset: from } = answer as { counts?: Partial<InboxCounts>; has_more?: boolean; offset?: number }
  // Anything but a literal `true` means that there are no more pages. Without an offset in the
  // answer, the one asked for stands.
  return { rows, counts: countsIn(counts), hasMore: has_more === true, offset: from ?? offset }
}

export const noCounts: InboxCounts = { needs_you: 0, in_progress: 0, done: 0, all: 0 }

/**
 * Fills the gaps with 0 and leaves out unknown keys: `{ needs_you: 2 }` gives 2 for that tab and 0
 * for the other three.
 */
const countsIn = ({ needs_you = 0, in_progress = 0, done = 0, all = 0 }: Partial<InboxCounts> = {}): InboxCounts =>
  ({ needs_you, in_progress, done, all })

/**
 * An empty id is refused as well, since `documentPath` would make an address without a document
 * from it.
 */
const isInboxDocument = (value: unknown): value is InboxDocument =>
  isRecord(value) && typeof value.document_id === 'string' && value.document_id !== ''

/** Whether the company has an inbox. One that can't be reached now counts. */
export async function probeDocumentInbox(client: ApiClient, company: string): Promise<boolean> {
  // Has to come before the `try`: an error about a missing company is no 404 or 405, so the
  // `catch` would count it as an inbox.
  if (!company) return false
  try {
    // The rows are thrown away; what matters is whether the call succeeds, so one is enough.
    await listInboxDocuments(client, company, { limit: 1 })
    return true
  } catch (error) {
    // Only 404 and 405 say that there is no inbox. A 500 or a lost connection answers true.
    return !(error instanceof ZeltoHttpError && (error.status === 404 || error.status === 405))
  }
}

const documentPath = (id: string) => `${WORKBENCH}/${encodeURIComponent(id)}`

export async function fetchInboxDocument(client: ApiClient, company: string, id: string): Promise<InboxDocumentDetail> {
  const answer = await scoped(client, company).get(documentPath(id), { query: { company } })
  return recordOf(answer)
}

export async function fetchDocumentHistory(
  client: ApiClient,
  company: string,
  id: string,
): Promise<readonly InboxHistoryEvent[]> {
  const answer = await scoped(client, company).get(`${documentPath(id)}/history`, { query: { company } })
  // An answer without a list of events gives an empty history, and entries that are no records are
  // left out. A failed request still rejects.
  return isRecord(answer) && Array.isArray(answer.events) ? answer.events.filter(isRecord) : []
}

export async function fetchInboxAddress(client: ApiClient, company: string): Promise<InboxAddress | null> {
  return scoped(client, company).get(`${BASE}/address`, { query: { company } })
}

/** The bytes of the original. */
export async function fetchDocumentContent(
  client: ApiClient,
  company: string,
  id: string,
  { download, signal }: Options & { download?: boolean } = {},
): Promise<Response> {
  // `raw` asks for the response itself instead of a parsed body, and the caller reads the bytes
  // from it.
  return scoped(client, company).get(`/api/documents/${encodeURIComponent(id)}/content`, {
    query: { company, download: download ? 1 : undefined },
    signal,
    raw: true,
    timeoutMs: 60_000,
  })
}

export type InboxAction = 'mark_reviewed' | 'archive' | 'retry'

/** Answers the command's last known status; `pending` while it goes on without us. */
export async function runDocumentCommand(
  client: ApiClient,
  company: string,
  action: InboxAction,
  { document_id, updated_at }: InboxDocument,
  { note, signal }: Options & { note?: string } = {},
): Promise<string> {
  const type = `document_inbox.${action}`
  // An empty time or note is left out altogether. Notes are cut at 500 characters without telling
  // the caller.
  const payload = {
    document_id,
    ...(updated_at && { expected_updated_at: updated_at }),
    ...(note && { note: note.slice(0, 500) }),
  }
  // `submitCommand` doesn't go through `scoped`, so the company must be checked here.
  if (!company) throw new Error(noInboxCompanyText)
  // The key is made once for each call. `submitSurely` repeats this same request, so a resend is
  // the same command, while a new call is a new one.
  const request = { company, type, payload, idempotency_key: `${type}:${newUuid()}`, run: true } as const
  const { command } = await submitSurely(client, request, { signal })
  // Waits at most 10 times 1.2 s, so 12 s besides the requests themselves. A status that is final
  // already needs no read, and a failed read ends the following.
  const last = await followCommand(client, company, command, { reads: 10, everyMs: 1200, signal })
  return last?.status ?? 'pending'
}

/** Answers whether the inbox had the file already. */
export async function sendInboxFile(
  client: ApiClient,
  company: string,
  { blob, name }: PickedFile,
  options?: Options,
): Promise<{ duplicate: boolean }> {
  const form = new FormData()
  // The caller must see to it that the picked file has its `blob`; the `!` only quiets the type
  // checker.
  form.set('file', blob!, name)
  // Five minutes, against one for fetching a document's content.
  const answer = await scoped(client, company).post<{ duplicate?: boolean } | null>(`${BASE}/documents`, form, {
    ...options,
    query: { company },
    timeoutMs: 300_000,
  })
  // An empty answer, or one without the flag, counts as a new file.
  return { duplicate: answer?.duplicate === true }
}

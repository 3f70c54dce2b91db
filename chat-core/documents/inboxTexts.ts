/** How the inbox writes what it knows of a document. */
import type {
  InboxAction, InboxAddress, InboxDocument, InboxHistoryEvent, InboxLine, InboxTab, RegisteredDocument,
} from '../api/documentInbox.ts'
import { dayMonthYear } from '../text/dates.ts'
import { formatNumber } from '../text/numbers.ts'
import { asText, isRecord } from '../values.ts'

/**
 * Trims each text before choosing, so a name of only spaces is passed over and an empty string is
 * never the answer. Undefined when nothing remains.
 */
const firstText = (...texts: readonly (string | null | undefined)[]) => texts.map(text => text?.trim()).find(Boolean)

/**
 * Whatever status isn't named here lands in `needs_you`, failed readings and values this code
 * doesn't know included, so such a document stands before a person. `all` is never answered.
 */
export function inboxTabOf({ processing_status: status }: InboxDocument): InboxTab {
  if (status === 'completed' || status === 'archived') return 'done'
  return status === 'unread' || status === 'reading' || status === 'awaiting_confirmation' ? 'in_progress' : 'needs_you'
}

export function documentStatusTone(document: InboxDocument): 'ok' | 'accent' | 'bad' | 'muted' {
  const { processing_status: status } = document
  // Asked before the tab, because `inboxTabOf` puts both of these in `needs_you`, and they would
  // come out muted.
  if (status === 'quarantined' || status === 'read_failed') return 'bad'
  return ({ done: 'ok', in_progress: 'accent', needs_you: 'muted', all: 'muted' } as const)[inboxTabOf(document)]
}

/** These are handled in the review of purchases, on the web. */
export const isOrderConfirmation = ({ confirmation_id, doc_type }: InboxDocument) =>
  Boolean(confirmation_id) || doc_type === 'order_confirmation'

export const documentTitle = ({ supplier_name, sender_email, title, filename }: InboxDocument) =>
  firstText(supplier_name, sender_email, title, filename) ?? 'Dokument'

const sources: Readonly<Record<string, string>> = { email: 'E-post', chat: 'Chat', desk: 'Opplasting' }
export const documentSourceLabel = ({ source }: InboxDocument) => sources[source ?? ''] ?? 'Ukjent kilde'

/** A text that is no number is shown as it came. */
export function formatDocumentAmount(
  amount: string | number | null | undefined,
  currency: string | null | undefined,
): string {
  // Blank text must leave here: `Number('')` is 0, and a missing amount would be written as a
  // zero. The currency isn't shown alone either. An amount of "0" goes on and is written.
  const text = asText(amount).trim()
  if (!text) return ''
  // "1200,50" is NaN because of its comma, so with " NOK " it becomes "1200,50 NOK", untouched
  // except for the trimming.
  const number = Number(text)
  return [Number.isFinite(number) ? formatNumber(number, { least: 2 }) : text, currency?.trim()].filter(Boolean).join(' ')
}

/** "05.03.2024", whatever the order in which the paper had it. A day that doesn't exist stays as it was read. */
export function formatDocumentDate(value: string | null | undefined): string {
  const text = value?.trim() ?? ''
  // Takes three groups of digits parted by dots, slashes or hyphens. Without a match the names are
  // undefined, and the text goes on to the last line.
  const [, early, month, late] = /^(\d{1,4})[./-](\d{1,2})[./-](\d{1,4})$/.exec(text) ?? []
  if (early && month && late) {
    // Four digits in front mean that the year came first: "2024-3-5" gives day 5 and year 2024,
    // "05.03.2024" gives day 05 and year 2024.
    const [day, year] = early.length === 4 ? [late, early] : [early, late]
    // Made from its parts, in local time. `Date` would read a text like "2024-03-05" as midnight
    // UTC, which is the day before in zones west of it.
    const date = new Date(Number(year), Number(month) - 1, Number(day))
    // `Date` rolls over instead of refusing: 31.02.2024 becomes 2 March, whose day is no longer
    // 31, so the text stays. A year of two digits, as in "05.03.24", isn't guessed at.
    const isDay = year.length === 4 && day.length <= 2 && date.getDate() === Number(day) && date.getMonth() === Number(month) - 1
    return isDay ? dayMonthYear(date) : text
  }
  return dayMonthYear(text) || text
}

/** Where the web shows the document. */
export function documentInboxLink(baseUrl: string, company: string, id: string, panel = ''): string {
  // Spreading an empty `panel` adds nothing, so the parameter is then left out. `URLSearchParams`
  // escapes the values.
  const query = new URLSearchParams({ client: company, doc: id, ...(panel && { panel }) })
  return `${baseUrl.replace(/\/+$/, '')}/s/dokument-innboks?${query}`
}

export const isAddressDeliverable = (address: InboxAddress | null) => address !== null && address.delivery !== 'unconfigured'
/**
 * Stricter than `isAddressDeliverable`: there must also be an address to show, not just spaces.
 */
export const hasInboxAddress = (address: InboxAddress | null) =>
  isAddressDeliverable(address) && Boolean(address?.address?.trim())

export const isCorrected = (registered: RegisteredDocument | null | undefined) => (registered?.revision ?? 0) > 0
/** Somebody corrected it, and the numbers don't add up. */
export const isUnreconciledDraft = (registered: RegisteredDocument | null | undefined) =>
  isCorrected(registered) && registered?.reconciliation?.reconciled === false
export const unreconciledText = 'Utkast – tallene stemmer ikke'

const eventLabels: Readonly<Record<string, string>> = {
  reviewed: 'Markert som gjennomgått', archived: 'Arkivert', retry: 'Ny lesing bestilt', assigned: 'Ansvarlig endret',
  priority: 'Prioritet endret', due: 'Frist endret', snoozed: 'Utsettelse endret',
}
/**
 * Corrections are written apart from the table because they carry a number; without one, or with
 * 0, it is plain "Rettet". `Object.hasOwn` keeps a kind such as "constructor" from finding what
 * objects inherit.
 */
export function historyEventLabel({ kind = '', revision }: InboxHistoryEvent): string {
  if (kind === 'correction') return revision ? `Rettet (versjon ${revision})` : 'Rettet'
  return Object.hasOwn(eventLabels, kind) ? eventLabels[kind]! : 'Endret'
}

/**
 * A quantity of 2 gives "Frakt × 2 500". When the quantity is missing, `&&` leaves a false, which
 * the filter drops.
 */
export const lineItemText = ({ description, quantity, amount }: InboxLine) =>
  [description, hasValue(quantity) && `× ${quantity}`, amount].filter(hasValue).join(' ')

/**
 * Compares one by one instead of using `Boolean`, since a quantity or an amount of 0 must be kept.
 */
const hasValue = (value: unknown) => value !== null && value !== undefined && value !== '' && value !== false

export function historyValueText(value: unknown, field = '', side: 'before' | 'after' = 'after'): string {
  if (value === null || value === undefined || value === '') {
    if (!field.startsWith('lines.')) return 'tomt'
    // An empty side of a `lines.` field means that the whole line was absent: before the change it
    // is new, after the change it is gone.
    return side === 'before' ? 'ny linje' : 'linje fjernet'
  }
  if (isRecord(value)) return lineItemText(value)
  const isTime = field === 'due_at' || field === 'snoozed_until'
  // A time that yields no date falls back to its raw text.
  return (isTime && dayMonthYear(String(value))) || String(value)
}

export type InboxNotice = { text: string; tone: 'info' | 'error' }

const endings: Readonly<Record<string, string>> = {
  conflict: 'Dokumentet er endret; last det på nytt.',
  rejected: 'Du har ikke tilgang til å behandle dette dokumentet.',
  failed: 'Handlingen ble ikke fullført. Prøv igjen.',
}
export const maybeDoneText =
  'Fikk ikke svar fra serveren. Handlingen kan være utført likevel, så se på dokumentet før du prøver igjen.'
const successes: Readonly<Record<InboxAction, string>> = {
  mark_reviewed: 'Gjennomgangen er registrert med deg som ansvarlig.',
  archive: 'Dokumentet er arkivert uten behandling.',
  retry: 'Lesing er bestilt på nytt.',
}
/**
 * A status that is neither in `endings` nor "confirmed" is told as sent and still under way, so a
 * new kind of failure needs its own entry in `endings` to be shown as an error.
 */
export function commandResultNotice(action: InboxAction, status: string): InboxNotice {
  if (Object.hasOwn(endings, status)) return { text: endings[status]!, tone: 'error' }
  const text = status === 'confirmed' ? successes[action] : 'Handlingen er sendt og fullføres i bakgrunnen.'
  return { text, tone: 'info' }
}

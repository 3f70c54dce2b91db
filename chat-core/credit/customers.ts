/** What is known of a customer's credit, and the words for it. */
import type { CreditClosure, CreditCustomer } from '../api/credit.ts'
import type { PostAction } from '../cards/actions.ts'
import type { CardBlock, CardTone, FactItem } from '../cards/card.ts'
import { formatNamedDay } from '../text/dates.ts'
import { formatNumber } from '../text/numbers.ts'
import { customerNameFromSubject, type CreditAlert, type CreditAlertTone, type CreditCustomerLink } from './alerts.ts'

export const creditBlockReasons = [
  'Forfalt over grensen, ingen betalingsavtale', 'Overført inkasso uten respons', 'Gjentatt mislighold',
  'Ny informasjon fra innfordring',
]
export const creditUnblockReasons = [
  'Betalt — bekreftet mot bank', 'Betalingsavtale inngått', 'Kunden er kredittverdig igjen', 'Åpnes etter avtale med selger',
]
export const closureNoticeReasons = [
  'Forfalt over grensen, ingen betalingsavtale', 'Purringer uten respons', 'Gjentatt mislighold',
]
export const closureCancelReasons = [
  'Betalingsavtale inngått', 'Betalt — bekreftet mot bank', 'Beløpet er omtvistet', 'Avtalt med selger',
]
export const creditLimitReasons = ['Ny kredittvurdering', 'Avtalt med kunden', 'Midlertidig grense']

/** The days that a warned customer can get to pay. */
export const closureDeadlineDays = [2, 3, 5, 7]

export const isCreditDenied = ({ credit_denied: denied }: CreditCustomer) => denied === true || denied === 1
export const isClosureScheduled = (closure: CreditClosure | null | undefined) => closure?.status === 'scheduled'
export const canNoticeClosure = (customer: CreditCustomer) =>
  !isCreditDenied(customer) && !isClosureScheduled(customer.closure)

/** "18 450", with a plain blank, so that a copied sum can be pasted anywhere. */
export function groupThousands(value: unknown): string {
  const number = Number(value ?? 0)
  const whole = Number.isFinite(number) ? Math.round(number) : 0
  return String(whole || 0).replace(/\B(?=(?:\d{3})+$)/g, ' ')
}
export const kronerText = (value: unknown) => (value === null || value === undefined ? '—' : `${groupThousands(value)} kr`)
export const limitAmountText = (value: number) => `${formatNumber(value, { most: 2 })} kr`

/** The limit as somebody would write it. */
export const limitInput = ({ credit_limit: limit }: CreditCustomer) => String(limit ?? '').replace('.', ',')

/** What somebody wrote as an amount; null when it is none, or below 0. */
export function readLimit(written: string): number | null {
  const text = written.replace(/\s/g, '')
  // "250.000" is a quarter of a million to whoever writes it.
  const isGrouped = /^[1-9]\d{0,2}(?:\.\d{3})+(?:,\d*)?$/.test(text)
  const plain = (isGrouped ? text.replaceAll('.', '') : text).replace(',', '.')
  return /^(?:\d+\.?\d*|\.\d+)$/.test(plain) ? Number(plain) : null
}

/** "12.01.2027". */
export const norwegianDate = (text: string | null | undefined) => formatNamedDay(text) || (text ?? '')

export function closureStatusText({ status, label, deadline }: CreditClosure): string {
  const told = label?.trim() || `Frist ${norwegianDate(deadline)}`
  return `${closureStatusTexts.get(status ?? '') ?? 'Varslet stenging'} · ${told}`
}
const closureStatusTexts: ReadonlyMap<string, string> = new Map([
  ['executed', 'Stengt etter varsel'],
  ['paid', 'Betalt innen fristen'],
  ['cancelled', 'Varslet stenging avbrutt'],
])

/** "e-post og SMS". */
export function closureChannelsText(closure: CreditClosure | null | undefined): string {
  const names = (closure?.channels ?? []).map(channel => (channel === 'sms' ? 'SMS' : channel === 'email' ? 'e-post' : channel))
  return names.length < 2 ? names.join('') : `${names.slice(0, -1).join(', ')} og ${names.at(-1)}`
}

const alertTones: Readonly<Record<CreditAlertTone, CardTone>> = {
  block: 'bad', escalate: 'bad', watch: 'warn', ok: 'ok', plain: 'neutral',
}

/** Rules have their own place in the heading. */
export const isRuleAlert = ({ title }: CreditAlert) => title.toLowerCase() === 'kredittregel utløst'
const RULE = /^Regel:\s*(?=\S)/

type Heading = Extract<CardBlock, { type: 'heading' }>

/** An alert's heading, and with a customer the figures of today. */
export function creditAlertBlocks(
  alert: CreditAlert,
  link: CreditCustomerLink,
  customer?: CreditCustomer,
): [heading: Heading, figures?: Extract<CardBlock, { type: 'facts' }>] {
  const name = customer?.name || customerNameFromSubject(alert.subject)
  const rule = isRuleAlert(alert) ? alert.paragraphs.find(text => RULE.test(text))?.replace(RULE, '') : undefined
  const company = alert.footer?.replace(/^Selskap:\s*/i, '') || link.company
  const rating = customer?.dnb_rating
  const heading: Heading = {
    type: 'heading',
    eyebrow: 'Kredittvarsel',
    title: name || alert.title,
    subtitle: rule ?? (name ? alert.title : undefined),
    meta: [`Kunde ${link.customerNo}`, rating && `D&B ${rating}`, company].filter(Boolean).join(' · '),
    tone: alertTones[alert.tone],
    ...(customer && badgeOf(customer)),
  }
  return customer ? [heading, { type: 'facts', layout: 'row', items: figuresOf(customer) }] : [heading]
}

function badgeOf(customer: CreditCustomer): { badge: string; badgeTone: CardTone } {
  if (isCreditDenied(customer)) return { badge: 'Kreditt sperret nå', badgeTone: 'bad' }
  return isClosureScheduled(customer.closure)
    ? { badge: `Stenging varslet · frist ${norwegianDate(customer.closure?.deadline)}`, badgeTone: 'warn' }
    : { badge: 'Kreditt åpen nå', badgeTone: 'ok' }
}

function figuresOf(customer: CreditCustomer): FactItem[] {
  const { outstanding, overdue, credit_limit: limit, limit_utilization_pct: used } = customer
  const [entries, days] = [customer.open_entry_count ?? 0, customer.max_days_overdue ?? 0]
  const bad = (isBad: boolean) => (isBad ? { tone: 'bad' as const } : {})
  return [
    { label: 'Utestående', value: kronerText(outstanding), ...(entries > 0 && { hint: `${entries} poster` }) },
    { label: 'Forfalt', value: kronerText(overdue), ...bad((overdue ?? 0) > 0) },
    ...(days > 0 ? [{ label: 'Dager', value: String(days), ...bad(true) }] : []),
    ...(hasLimit(customer) ? [{
      label: 'Grense',
      value: kronerText(limit),
      ...(typeof used === 'number' && { hint: `${Math.round(used)} % brukt` }),
      ...bad((used ?? 0) > 100),
    }] : []),
  ]
}

export const hasLimit = ({ credit_limit: limit }: CreditCustomer) => limit !== null && limit !== undefined

/** Opens or closes the credit, whichever it isn't. `path` is that of the customer. */
export function creditSwitch(customer: CreditCustomer, path: string): PostAction {
  const force = { body: { force: true }, style: 'danger' as const }
  if (!isCreditDenied(customer)) {
    return {
      kind: 'post',
      title: 'Sperr kreditten',
      path: `${path}/block`,
      style: 'danger',
      success: 'Kreditten er sperret',
      confirm: {
        title: 'Kunden sperres for kreditt i Visma. Begrunnelsen lagres i hendelsesloggen.',
        confirmTitle: 'Sperr kreditten',
        reasonField: 'reason',
        reasons: creditBlockReasons,
      },
      onConflict: { title: 'Sperr likevel — overstyr unntak', ...force },
    }
  }
  const isInactive = customer.brreg_live?.active === false
  return {
    kind: 'post',
    title: 'Åpne kreditten',
    path: `${path}/unblock`,
    style: 'primary',
    success: 'Kreditten er åpnet',
    confirm: {
      title: 'Kredittsperren fjernes i Visma. EDI-sperren i Marivent-adminpanelet er et eget flagg og åpnes ikke av dette.',
      confirmTitle: 'Åpne kreditten',
      reasonField: 'reason',
      reasons: creditUnblockReasons,
    },
    onConflict: { title: isInactive ? 'Åpne likevel — overstyr Brønnøysund' : 'Åpne likevel', ...force },
  }
}

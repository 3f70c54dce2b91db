/** The server's credit control: what customers owe, the cases about them, and whether they get more on credit. */
import { inCompany, type ApiClient } from './client.ts'

/**
 * Nothing here is promised, not even the status, so a reader must cope with an empty object.
 */
export type CreditClosure = {
  /** `scheduled`, `executed`, `paid` or `cancelled`. */
  status?: string
  deadline?: string | null
  /** In place of the deadline, ready to be read. */
  label?: string | null
  channels?: readonly string[] | null
  reason?: string | null
}

export type CreditCustomer = {
  name?: string | null
  /**
   * May arrive as a number, while the calls below take a string: convert it before passing it on.
   */
  customer_no?: string | number | null
  /** `true` and 1 mean that the customer gets nothing on credit. */
  credit_denied?: unknown
  dnb_rating?: string | null
  outstanding?: number | null
  overdue?: number | null
  open_entry_count?: number | null
  max_days_overdue?: number | null
  /** Missing: nobody has set one. */
  credit_limit?: number | null
  limit_utilization_pct?: number | null
  closure?: CreditClosure | null
  /** What the national company register says now. */
  brreg_live?: { active?: boolean | null } | null
}

export type CreditCase = {
  /** `pending` while nobody has decided. */
  status?: string
  /** `STENG` recommends to close the credit; anything else is less. */
  action?: string
  customer_no?: string | number | null
  customer_name?: string | null
  reason?: string | null
  evidence?: readonly string[] | null
  signals?: readonly string[] | null
  confidence?: number | null
  packages_30d?: number | null
  overdue?: number | null
  max_days_overdue?: number | null
  credit_limit?: number | null
  was_blocked?: boolean | null
  decided_by?: string | null
  decision_note?: string | null
  error?: string | null
}

/**
 * The server's answer is handed on unchecked, so each part may be missing or null.
 */
export type CreditCaseAnswer = {
  case?: CreditCase | null
  queue?: { position?: number | null; total?: number | null } | null
  context?: readonly string[] | null
  can_decide?: boolean
  closure?: CreditClosure | null
}

export type CreditThreadItem = {
  at?: string | null
  kind?: string
  label?: string | null
  template_key?: string | null
  delivery?: string | null
  from_email?: string | null
  recipient?: string | null
  /**
   * Unlike the sums on `CreditCustomer`, this may be text. Convert it before calculating, or `+`
   * joins the digits.
   */
  amount?: number | string | null
  due_date?: string | null
  total_amount?: number | string | null
  installment_count?: number | null
  deadline?: string | null
  status?: string | null
}
export type CreditThread = {
  items?: readonly CreditThreadItem[] | null
  total?: number | null
  inbox?: { ready?: boolean; detail?: string | null } | null
}

export type CreditDecision = 'approve' | 'reject' | 'skip' | 'block_anyway'
export type ClosureNotice = { days: number; channels: readonly string[]; reason: string; caseId?: string }

/**
 * The company goes along twice, through the scoped client and in the query.
 */
export async function fetchCreditCase(client: ApiClient, company: string, caseId: string): Promise<CreditCaseAnswer | null> {
  return scoped(client, company).get(casePath(caseId), { query: { company } })
}

export async function decideCreditCase(
  client: ApiClient,
  company: string,
  caseId: string,
  decision: CreditDecision,
  note: string,
): Promise<void> {
  // The note may be empty here, unlike the reasons that `required` guards below.
  await scoped(client, company).post(`${casePath(caseId)}/decide`, { company, decision, note: note.trim() })
}

export async function fetchCreditCustomer(client: ApiClient, company: string, customerNo: string): Promise<CreditCustomer | null> {
  return scoped(client, company).get(creditCustomerPath(customerNo), { query: { company } })
}

export async function saveCreditLimit(
  client: ApiClient,
  company: string,
  customerNo: string,
  limit: number,
  reason: string,
): Promise<void> {
  // The client is scoped before the input is checked, so an error about the company comes ahead of
  // one about the limit.
  const scopedClient = scoped(client, company)
  // `isFinite` keeps out NaN and Infinity, which JSON would turn into null. 0 passes: it is a
  // limit, whereas a missing one means that none is set.
  if (!Number.isFinite(limit) || limit < 0) throw new Error(INVALID_LIMIT)
  // `required` throws while the body is being built, so nothing is sent without a reason.
  const body = { company, credit_limit: limit, reason: required(reason) }
  await scopedClient.post(`${creditCustomerPath(customerNo)}/credit-limit`, body)
}

export const INVALID_LIMIT = 'Skriv en gyldig kredittgrense på 0 kr eller mer.'

/** Tells the customer that the credit will be closed, unless they pay within so many days. */
export async function noticeClosure(
  client: ApiClient,
  company: string,
  customerNo: string,
  { days, channels: asked, reason, caseId }: ClosureNotice,
): Promise<{ closure?: CreditClosure | null } | null> {
  const scopedClient = scoped(client, company)
  // Both ends are allowed, and only whole days: 1 and 30 pass, while 0, 7.5 and 31 are refused.
  if (!Number.isInteger(days) || days < 1 || days > 30) throw new Error('Velg en frist mellom 1 og 30 dager.')
  // Unknown channels are dropped without a word: `email` and `fax` become `email` alone. The error
  // below comes only when nothing is left.
  const channels = asked.filter(channel => channel === 'email' || channel === 'sms')
  if (channels.length === 0) throw new Error('Velg minst én kanal.')
  // Without a case id, or with an empty one, the spread adds nothing and the body has no `case_id`
  // at all.
  const body = { company, days, channels, reason: required(reason), ...(caseId && { case_id: caseId }) }
  return scopedClient.post(`${creditCustomerPath(customerNo)}/closure`, body)
}

/**
 * Needs a reason as well, and rejects before any request when it is blank.
 */
export async function cancelClosure(client: ApiClient, company: string, customerNo: string, reason: string): Promise<void> {
  const scopedClient = scoped(client, company)
  await scopedClient.post(`${creditCustomerPath(customerNo)}/closure/cancel`, { company, reason: required(reason) })
}

export async function fetchCreditThread(
  client: ApiClient,
  company: string,
  customerNo: string,
  limit: number,
): Promise<CreditThread | null> {
  // Names the thread instead of the case in the text about a missing company.
  return scoped(client, company, 'kredittråden')
    .get(`${creditCustomerPath(customerNo)}/thread`, { query: { company, limit: String(limit) } })
}

/**
 * Encoding keeps the number within one segment of the path: `A/1` becomes `A%2F1` and can't lead
 * to another address.
 */
export const creditCustomerPath = (customerNo: string) => `/api/credit-control/customers/${encodeURIComponent(customerNo)}`
const casePath = (caseId: string) => `/api/credit-control/cases/${encodeURIComponent(caseId)}`

/**
 * `what` only fills in the message, so that each call can say what the company was needed for.
 */
const scoped = (client: ApiClient, company: string, what = 'kredittsaken') =>
  inCompany(client, company, `Mangler selskap for ${what}.`)

/**
 * Answers the reason without the blanks around it, so callers must send this value and not their
 * own. Text of blanks alone counts as missing.
 */
function required(reason: string): string {
  if (!reason.trim()) throw new Error('Begrunnelse er påkrevd.')
  return reason.trim()
}

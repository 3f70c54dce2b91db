/** Credit alerts: messages in which the server tells that a customer doesn't pay, and the links in them. */
import { companyOf, recordId, workspaceUrl } from '../cards/links.ts'

/** `company`: null when the link doesn't say. */
export type CreditCaseLink = { url: string; caseId: string; company: string | null }
export type CreditCustomerLink = { url: string; customerNo: string; company: string | null }

export type CreditAlertTone = 'block' | 'escalate' | 'watch' | 'ok' | 'plain'
export type CreditAlert = {
  tone: CreditAlertTone
  title: string
  /** Whom it is about. */
  subject: string | null
  paragraphs: string[]
  evidence: string[]
  caveat: string | null
  footer: string | null
}

const PAGE = '/kredittkontroll'

export function parseCreditCaseLink(address: string, baseUrl: string): CreditCaseLink | null {
  const url = workspaceUrl(address, baseUrl, PAGE)
  const caseId = url && recordId(url, 'case')
  return caseId ? { url: url.href, caseId, company: companyOf(url) } : null
}

export function parseCreditCustomerLink(address: string, baseUrl: string): CreditCustomerLink | null {
  const url = workspaceUrl(address, baseUrl, PAGE)
  const customerNo = url?.searchParams.get('doc')?.trim() ?? ''
  if (!url || url.searchParams.has('case') || !/^-?\d{1,12}$/.test(customerNo)) return null
  return { url: url.href, customerNo, company: companyOf(url) }
}

/** The customer of an alert that holds no link: its number stands behind the name, the company at the end. */
export function creditAlertCustomerLink(text: string, baseUrl: string): CreditCustomerLink | null {
  const alert = parseCreditAlert(text)
  const [, customerNo] = /\((-?\d{1,12})\)\s*$/.exec(alert?.subject ?? '') ?? []
  const [, company] = /^Selskap:\s*([\w-]{1,120})\s*$/i.exec(alert?.footer ?? '') ?? []
  if (!customerNo || !company || !baseUrl) return null
  const query = new URLSearchParams({ client: company, doc: customerNo })
  return parseCreditCustomerLink(`${baseUrl.replace(/\/+$/, '')}${PAGE}?${query}`, baseUrl)
}

export const creditAlertTones: readonly (readonly [sign: string, tone: CreditAlertTone])[] = [
  ['🔴', 'block'],
  ['🚨', 'escalate'],
  ['🔔', 'watch'],
  ['🟡', 'watch'],
  ['🟢', 'ok'],
  ['⚪', 'plain'],
]

export function parseCreditAlert(text: string): CreditAlert | null {
  // Every message is asked, so a long one is only taken apart when it begins like an alert.
  const first = /^[^\n]*/.exec(text)![0].trim()
  const [sign, tone] = creditAlertTones.find(([mark]) => first.startsWith(mark)) ?? []
  // Some keyboards add a mark to the sign that asks for its coloured form.
  const title = sign ? first.slice(sign.length).replace(/^\uFE0F/, '').trim() : ''
  if (!tone || !title) return null

  const alert: CreditAlert = { tone, title, subject: null, paragraphs: [], evidence: [], caveat: null, footer: null }
  const caveats: string[] = []
  for (const line of text.split('\n').slice(1).map(one => one.trim())) {
    if (!line) continue
    if (line.startsWith('•')) alert.evidence.push(line.slice(1).trim())
    else if (/^NB[:.]/i.test(line)) caveats.push(line)
    else if (/^Selskap:/i.test(line)) alert.footer = line
    else if (alert.subject === null && alert.paragraphs.length === 0 && alert.evidence.length === 0) alert.subject = line
    else alert.paragraphs.push(line)
  }
  return { ...alert, caveat: caveats.join('\n') || null }
}

/** The subject without the customer's number. */
export function customerNameFromSubject(subject: string | null): string | null {
  return subject?.replace(/\(-?\d+\)\s*$/, '').trim() || null
}

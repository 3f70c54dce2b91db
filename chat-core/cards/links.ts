/** Links into the workspace that messages show as what they lead to. Whoever writes a message can type one. */
import { sameEnvironment } from '../api/environments.ts'
import { ID } from './actions.ts'
import { httpsUrl } from './reading.ts'

/** `company`: null when the link doesn't say. */
export type ApprovalLink = { url: string; approvalId: string; company: string | null }
export type PaymentLink = { url: string; paymentId: string; company: string | null }
export type OrderOrTaskLink = { url: string; kind: 'order' | 'task' }

export function parseApprovalLink(address: string, baseUrl: string): ApprovalLink | null {
  const url = workspaceUrl(address, baseUrl, '/kundeservice')
  const approvalId = url && recordId(url, 'approval')
  return approvalId ? { url: url.href, approvalId, company: companyOf(url) } : null
}

export function parsePaymentLink(address: string, baseUrl: string): PaymentLink | null {
  const url = workspaceUrl(address, baseUrl, '/s/zelto-pay')
  const paymentId = url && recordId(url, 'payment')
  return paymentId ? { url: url.href, paymentId, company: companyOf(url) } : null
}

export function parseOrderOrTaskLink(address: string, baseUrl: string): OrderOrTaskLink | null {
  const url = workspaceUrl(address, baseUrl)
  const doc = url?.searchParams.get('doc') ?? ''
  // The order is fetched under this name.
  if (!url || /^\.+$/.test(doc.trim())) return null
  if (/^\/zelto-ordrer(?:\/|$)/.test(url.pathname)) return { url: url.href, kind: 'order' }
  return url.pathname === '/tasks' && doc ? { url: url.href, kind: 'task' } : null
}

/** The address, when it leads to the signed-in environment, and there to this page. */
export function workspaceUrl(address: string, baseUrl: string, path?: string): URL | null {
  const url = httpsUrl(address)
  return url && sameEnvironment(url.href, baseUrl) && (!path || url.pathname === path) ? url : null
}

const RECORD_ID = new RegExp(`^${ID}$`)

/** The id of a record in the link's query, or null for one that can't be. */
export function recordId(url: URL, name: string): string | null {
  const id = url.searchParams.get(name)?.trim() ?? ''
  return RECORD_ID.test(id) ? id : null
}

export const companyOf = ({ searchParams }: URL): string | null =>
  searchParams.get('client')?.trim() || searchParams.get('company')?.trim() || null

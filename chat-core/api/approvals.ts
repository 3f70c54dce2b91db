import { inCompany, type ApiClient } from './client.ts'

/** A reply to a customer that somebody has to approve. */
export type CsApproval = {
  /** `pending` while nobody has decided. */
  status?: string
  title?: string | null
  decided_by?: string | null
  command_payload?: unknown
  metadata_json?: unknown
}

/** What the server says to a decision. A refusal comes with status 200 and a code. */
export type DecisionAnswer = { ok?: boolean; error?: string | null } | null

export async function fetchCsApproval(
  client: ApiClient,
  company: string,
  approvalId: string,
): Promise<{ approval_request?: CsApproval } | null> {
  return scoped(client, company).get(pathOf(approvalId), { query: { company } })
}

export async function approveCsApproval(
  client: ApiClient,
  company: string,
  approvalId: string,
  overrides: { reply_text?: string; note?: string } = {},
): Promise<DecisionAnswer> {
  const changes = Object.entries(overrides).map(([name, text]) => [name, text.trim()]).filter(([, text]) => text)
  const body = { company, ...(changes.length > 0 && { overrides: Object.fromEntries(changes) as typeof overrides }) }
  return scoped(client, company).post(`${pathOf(approvalId)}/approve`, body)
}

export async function rejectCsApproval(
  client: ApiClient,
  company: string,
  approvalId: string,
  reason: string,
): Promise<DecisionAnswer> {
  return scoped(client, company).post(`${pathOf(approvalId)}/reject`, { company, reason: reason.trim() || 'other' })
}

const pathOf = (approvalId: string) => `/api/cs/approvals/${encodeURIComponent(approvalId)}`

const scoped = (client: ApiClient, company: string) => inCompany(client, company, 'Mangler selskap for godkjenningen.')

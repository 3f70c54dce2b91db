import type { ApiClient } from './client.ts'

export type Payment = {
  payment_id?: string
  to_name?: string | null
  amount?: number | string | null
  currency?: string | null
  due_date?: string | null
  /** An ISO 20022 code. */
  status?: string | null
  status_reason_text?: string | null
}

export async function fetchPayment(
  client: ApiClient,
  company: string,
  paymentId: string,
): Promise<{ payment?: Payment } | null> {
  if (!company) throw new Error('Mangler selskap for banken.')
  return client.forCompany(company).get(`/api/zelto-pay/payments/${encodeURIComponent(paymentId)}`, { query: { company } })
}

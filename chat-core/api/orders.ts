/*
 * Fetches one order by its `doc`, with the company both choosing the client that asks and going
 * along in the query.
 */
import type { ApiClient } from './client.ts'

export type Order = { order_number?: string | null; fulfillment_status?: string | null; lifecycle_state?: string | null }

/** `doc` names the order in links. */
export const getOrder = (client: ApiClient, company: string, doc: string): Promise<{ order?: Order } | null> =>
  client.forCompany(company).get(`/api/zelto-orders/${encodeURIComponent(doc)}`, { query: { client: company } })

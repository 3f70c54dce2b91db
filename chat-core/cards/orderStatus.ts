import type { ApiClient } from '../api/client.ts'
import { getOrder } from '../api/orders.ts'
import { parseOrderOrTaskLink } from './links.ts'

export type OrderLinkStatus = { number: string; status: string }

const orderStatusLabels: Readonly<Record<string, string>> = {
  fulfilled: 'Oppfylt',
  unfulfilled: 'Ikke oppfylt',
  partial: 'Delvis oppfylt',
  partially_fulfilled: 'Delvis oppfylt',
  draft: 'Utkast',
  confirmed: 'Bekreftet',
  cancelled: 'Kansellert',
  completed: 'Fullført',
  open: 'Åpen',
}

/** The company and the order that a link names, or null when it doesn't name both. */
export function orderInLink(address: string, baseUrl: string): { company: string; doc: string } | null {
  if (parseOrderOrTaskLink(address, baseUrl)?.kind !== 'order') return null
  const { searchParams } = new URL(address)
  const company = searchParams.get('client')
  const doc = searchParams.get('doc')
  return company && doc ? { company, doc } : null
}

export async function fetchOrderLinkStatus(client: ApiClient, address: string): Promise<OrderLinkStatus> {
  if (parseOrderOrTaskLink(address, client.baseUrl)?.kind !== 'order') throw new Error('Ugyldig ordrelenke.')
  const named = orderInLink(address, client.baseUrl)
  if (!named) throw new Error('Lenken mangler selskap eller ordre.')
  const answer = await getOrder(client, named.company, named.doc)
  if (!answer?.order) throw new Error('Kunne ikke hente ordrestatus.')
  const { fulfillment_status, lifecycle_state, order_number } = answer.order
  const state = fulfillment_status || lifecycle_state
  return {
    number: order_number || named.doc,
    status: state ? (Object.hasOwn(orderStatusLabels, state) ? orderStatusLabels[state]! : state) : 'Status ikke oppgitt',
  }
}

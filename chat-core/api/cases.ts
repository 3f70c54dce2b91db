/** What waits for a company's customer service: cases in shared mailboxes, chats that were handed over, tickets. */
import { htmlToText, readableText } from '../text/htmlText.ts'
import { asText, isRecord, recordOf } from '../values.ts'
import { emptyAnswer, listIn } from './answers.ts'
import { inCompany, type ApiClient } from './client.ts'

export type CaseChannel = 'shared' | 'mine' | 'credit' | 'webchat' | 'tickets'
export type TicketScope = 'mine' | 'open' | 'closed' | 'all'

/** One case in the list of a channel. All texts are ready to be shown, and may be empty. */
export type WorkItem = {
  id: string
  channel: CaseChannel
  title: string
  preview: string
  sender: string
  status: string
  /** When it last changed, as the server writes it. */
  updated: string
  /** The mailbox that it lies in. */
  account?: string
}

export type WorkItemPage = {
  items: WorkItem[]
  hasMore: boolean
  /** The server has left something out. */
  partial: boolean
  /** Stands above the list. */
  notice?: string
}

export type CompanyInboxAccount = { connection_id: string; connected_email: string }

type ListOptions = { offset?: number; account?: string; query?: string; scope?: TicketScope }

export const casePageSize = 30
const HANDOFFS = 60

export async function listCustomerServiceItems(
  client: ApiClient,
  company: string,
  channel: CaseChannel,
  { offset = 0, account, query, scope = 'mine' }: ListOptions = {},
): Promise<WorkItemPage> {
  const get = async (path: string, more: Record<string, string | number | undefined>) =>
    recordOf(await scoped(client, company).get(path, { query: { company, ...more } }))

  if (channel === 'webchat') {
    const cases = listIn(await get('/api/cs/bot-handoffs', { limit: HANDOFFS }), 'cases', isRecord)
    const items = cases.filter(isHandedOver).map(handoffItem)
    return { items: items.filter(hasId), hasMore: false, partial: cases.length >= HANDOFFS }
  }

  const page = { limit: casePageSize, offset, q: query?.normalize('NFC') }
  if (channel === 'tickets') {
    const answer = scope === 'mine'
      ? await get('/api/cs/hubspot-tickets/mine', { ...page, status: 'open' })
      : await get('/api/hubspot_tickets', {
        ...page, status: scope === 'all' ? undefined : scope, sort: 'hubspot_updated_at', dir: 'desc', include_total: 'true',
      })
    const items = listIn(answer, answer.hubspot_tickets ? 'hubspot_tickets' : 'rows', isRecord).map(hubSpotTicketItem).filter(hasId)
    const notice = scope === 'mine' && answer.reason === 'no_hubspot_owner' ? NO_OWNER : undefined
    return { items, hasMore: answer.has_more === true, partial: false, notice }
  }

  const threads = await get('/api/company-inbox/threads', { ...page, account, ...queues[channel] })
  const found = listIn(threads, 'threads', isRecord)
  return {
    items: found.map(thread => threadItem(thread, channel)).filter(hasId),
    hasMore: found.length >= casePageSize,
    partial: threads.assignee_truncated === true || threads.view_truncated === true,
  }
}

export async function fetchCompanyInboxAccounts(client: ApiClient, company: string): Promise<CompanyInboxAccount[]> {
  const answer = await scoped(client, company).get('/api/company-inbox/accounts', { query: { company } })
  return listIn(answer, 'accounts', isRecord)
    .map(one => ({ connection_id: asText(one.connection_id), connected_email: asText(one.connected_email) }))
    .filter(one => one.connection_id !== '')
}

/** What was written in a case, as plain text. */
export async function customerServiceItemText(client: ApiClient, company: string, item: WorkItem): Promise<string> {
  if (item.channel === 'tickets') {
    return item.preview || 'Åpne saken i kundeservice for full historikk og behandling.'
  }
  const id = encodeURIComponent(item.id)
  const options = { query: { company } }
  if (item.channel === 'webchat') {
    const { case: handoff } = recordOf(await scoped(client, company).get(`/api/cs/bot-handoffs/${id}`, options))
    if (!isRecord(handoff)) throw emptyAnswer('case')
    const { draft_preview, escalate_reason, gemini_draft_html } = handoff
    const found = asText(gemini_draft_html) || asText(draft_preview) || asText(escalate_reason)
    return readableText(found) || 'Ingen samtalehistorikk tilgjengelig.'
  }
  const answer = await scoped(client, company).get(`/api/company-inbox/threads/${id}/messages`, options)
  const written = listIn(answer, 'messages', isRecord).map(message => {
    const sender = asText(message.from_name) || asText(message.from_email)
    return `${sender}\n${asText(message.body_text) || htmlToText(asText(message.body_html))}`
  })
  return written.join(`\n\n${'─'.repeat(8)}\n\n`) || 'Ingen meldinger tilgjengelig.'
}

export const hubSpotTicketItem = (row: Row): WorkItem => ({
  id: asText(row.hubspot_ticket_id),
  channel: 'tickets',
  title: asText(row.subject) || 'Uten emne',
  preview: asText(row.priority) && `Prioritet: ${asText(row.priority)}`,
  sender: 'HubSpot',
  status: asText(row.status) || 'Åpen',
  updated: asText(row.hubspot_updated_at),
})

const threadItem = (row: Row, channel: CaseChannel): WorkItem => ({
  id: asText(row.thread_id),
  channel,
  title: asText(row.subject) || 'Uten emne',
  preview: asText(row.snippet),
  sender: asText(row.from_name) || asText(row.from_email),
  status: Number(row.unread_count) > 0 ? 'Ulest' : '',
  updated: asText(row.last_received_at),
  account: asText(row.connection_id),
})

const handoffItem = (row: Row): WorkItem => ({
  id: asText(row.case_id),
  channel: 'webchat',
  title: asText(row.subject) || 'Samtale fra nettbutikken',
  preview: asText(row.escalate_reason),
  sender: 'Nettchat',
  status: 'Overlevert til kundeservice',
  updated: asText(row.updated_at),
})

const isHandedOver = (row: Row) =>
  row.category === 'customer_bot' || (asText(row.case_id).startsWith('bot:') && row.escalate === true)

const queues = { shared: { direction: 'inbound' }, mine: { assignee: 'me' }, credit: { queue: 'credit' } }

const NO_OWNER =
  'Brukeren din er ikke koblet til en HubSpot-bruker med samme e-post, så ingen saker kan være dine. Se «Alle åpne».'

type Row = Readonly<Record<string, unknown>>

/** Ids come as numbers, too. */
const hasId = ({ id }: WorkItem) => id !== ''

const scoped = (client: ApiClient, company: string) => inCompany(client, company, 'Velg et selskap')

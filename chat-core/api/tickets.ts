/** Customers' tickets in HubSpot: what was written in them, and the answers. */
import { readableText } from '../text/htmlText.ts'
import { asText, isRecord, recordOf } from '../values.ts'
import type { ApiClient } from './client.ts'
import { readCommand, submitSurely } from './commands.ts'

/**
 * One row of the timeline, as `mapHubSpotEvent` builds it. Changes and events have the direction
 * `system` and notes `internal`; `unknown` is left for messages whose direction isn't in
 * `directions`.
 */
export type HubSpotTimelineEntry = {
  id: string
  kind: 'change' | 'event' | 'note' | 'message'
  direction: 'incoming' | 'outgoing' | 'internal' | 'system' | 'unknown'
  author: string
  at: string
  subject?: string
  body: string
  attachments: readonly { name: string; url?: string }[]
}

/** `partial`: HubSpot didn't hand out every thread. */
export type HubSpotHistory = { events: HubSpotTimelineEntry[]; partial: boolean }

/** Whether the ticket can be answered from here, or why not. */
export type ReplyContext = { enabled: boolean; reason: string }

/**
 * Counted as `length` counts, in UTF-16 units, after trimming: 20,000 pass and 20,001 don't.
 */
const maxReplyLength = 20_000

/**
 * Rejects when the answer as a whole is unusable, but drops single events that aren't records or
 * have nothing to show. The events keep the order in which the server listed them.
 */
export async function fetchHubSpotHistory(client: ApiClient, company: string, ticketId: string): Promise<HubSpotHistory> {
  const path = `/api/hubspot_tickets/${encodeURIComponent(ticketId)}/history`
  const answer = await scoped(client, company, ticketId).get(path, { query: { company } })
  const { error, events, ok, sources } = recordOf(answer)
  // A missing `ok` is accepted as long as `events` is a list; only an explicit false refuses.
  if (ok === false || !Array.isArray(events)) {
    throw new Error(
      error === 'hubspot_live_disabled'
        ? 'Dette miljøet snakker ikke med HubSpot. Åpne saken på stage.'
        : 'Kunne ikke hente HubSpot-historikken.',
    )
  }
  // One entry in `thread_errors` is enough to make the history partial. Without `sources` or with
  // an empty record it counts as complete.
  const threadErrors = isRecord(sources) ? sources.thread_errors : null
  return {
    events: events.filter(isRecord).map(mapHubSpotEvent).filter(entry => entry !== null),
    partial: isRecord(threadErrors) && Object.keys(threadErrors).length > 0,
  }
}

export async function fetchReplyContext(client: ApiClient, company: string, ticketId: string): Promise<ReplyContext> {
  const path = `/api/company-inbox/support-reply-context/tickets/${encodeURIComponent(ticketId)}`
  const answer = await scoped(client, company, ticketId).get(path, { query: { company } })
  const { enabled, ok, reason } = recordOf(answer)
  // Stricter than the history: both flags must be literally true, so an answer lacking either one
  // leaves replying closed. The reason is passed on in both cases.
  return { enabled: ok === true && enabled === true, reason: asText(reason) }
}

/** The queue took an answer and said at once that it won't arrive, or that nobody knows. */
export class ReplyRefused extends Error {
  override readonly name = 'ReplyRefused'
  /**
   * The queue's own word for the command, so that a caller can tell one refusal from another.
   */
  readonly status: string

  constructor(status: string, message: string) {
    super(message)
    this.status = status
  }
}

/** Hands an answer to the customer over to the queue. With the same key it reaches them once, however often it is sent. */
export async function replyToHubSpotTicket(
  client: ApiClient,
  company: string,
  ticketId: string,
  reply: string,
  key: string,
): Promise<{ commandId: string; status: string }> {
  // Trimmed before the checks, so an answer of spaces alone is refused and the limit applies to
  // the text that is really sent.
  const body = reply.trim()
  // Errors thrown here and on the next line are plain ones: nothing has been submitted yet.
  // `ReplyRefused` comes only after the queue has answered.
  if (!company || !ticketId || !body || !key) throw new Error('Kontroller svar og selskap.')
  if (body.length > maxReplyLength) throw new Error('Svaret er for langt (maks 20 000 tegn).')
  const { command, error, ok } = await submitSurely(client, {
    company,
    type: 'cs.reply_hubspot',
    payload: { ticket_id: ticketId, body },
    idempotency_key: key,
  })
  const status = asText(command?.status)
  // Without a command id there is nothing to ask the status of later, so that counts as refused
  // too. A status of `conflict` throws here, while `queued` reads as pending and is returned.
  if (ok === false || !command?.command_id || replyDeliveryState(status) === 'failed') {
    throw new ReplyRefused(status, error || 'Sendekøen avviste svaret. Kontroller saken før nytt forsøk.')
  }
  // Returning means that the queue has the answer, not that the customer does.
  // `fetchCommandStatus` takes this id, and `replyDeliveryState` sorts the status it brings.
  return { commandId: command.command_id, status }
}

export async function fetchCommandStatus(
  client: ApiClient,
  company: string,
  commandId: string,
): Promise<{ status: string; error?: string }> {
  const answer = await readCommand(client, company, commandId)
  const command = 'command' in answer ? answer.command : null
  if (!command?.status) throw new Error('Kunne ikke hente sendestatus.')
  // An empty `last_error` becomes undefined, so `error` is present only when it has text.
  return { status: command.status, error: command.last_error || undefined }
}

/**
 * A word in neither list is pending, so a status that this code doesn't know is never reported as
 * delivered or failed.
 */
export function replyDeliveryState(status: string): 'confirmed' | 'failed' | 'pending' {
  if (['confirmed', 'done', 'executed'].includes(status)) return 'confirmed'
  return ['failed', 'rejected', 'conflict', 'cancelled'].includes(status) ? 'failed' : 'pending'
}

/**
 * `unknown` is left out on purpose of the lookup: it is what `mapHubSpotEvent` falls back to when
 * nothing here matches.
 */
const directions = ['incoming', 'outgoing', 'internal', 'system'] as const

/**
 * Norwegian names for the properties people meet most; another property is shown under its own
 * name.
 */
const propertyLabels: Readonly<Record<string, string>> = {
  hs_pipeline_stage: 'Fase',
  hubspot_owner_id: 'Eier',
  hs_ticket_priority: 'Prioritet',
  hs_pipeline: 'Pipeline',
  subject: 'Emne',
}

/** Null for an event that has nothing to show. */
export function mapHubSpotEvent(event: Readonly<Record<string, unknown>>): HubSpotTimelineEntry | null {
  const at = asText(event.at)
  const kind = asText(event.kind)
  // What changes and events have in common; both are spread from here and add their own kind, id
  // and body.
  const system = { at, direction: 'system', author: 'HubSpot', attachments: [] } as const
  if (kind === 'change') {
    const property = asText(event.property)
    // `Object.hasOwn` keeps a property called `constructor` from finding what every object
    // inherits instead of a label.
    const label = (Object.hasOwn(propertyLabels, property) && propertyLabels[property]) || property || 'Endring'
    const old = asText(event.previous_label) || asText(event.previous)
    const value = asText(event.value_label) || asText(event.value)
    // With the property `hs_pipeline_stage`, going from `Ny` to `Lukket` gives "Fase: Ny →
    // Lukket"; without an old value it is "Fase: Lukket".
    const body = old ? `${label}: ${old} → ${value}` : `${label}: ${value}`
    // The property is part of the substitute id, since several properties can change at the same
    // moment.
    return { ...system, kind, id: asText(event.id) || `change:${at}:${property}`, body }
  }
  const written = readableText(asText(event.body))
  if (kind === 'event') {
    // An event without text shows its type instead: `EMAIL_OPENED` becomes "email opened". With
    // neither, the event is dropped.
    const body = written || asText(event.event_type).replaceAll('_', ' ').toLowerCase()
    return body ? { ...system, kind, id: asText(event.id) || `event:${at}`, body } : null
  }
  // An attachment needs a name or an address to be kept. One with only an address is called
  // "Vedlegg"; one with only a name has an undefined `url`.
  const attachments = (Array.isArray(event.attachments) ? event.attachments : [])
    .filter(isRecord)
    .map(({ name, url }) => ({ name: asText(name), url: asText(url) || undefined }))
    .filter(({ name, url }) => name || url)
    .map(({ name, url }) => ({ name: name || 'Vedlegg', url }))
  // A message of files alone stays, with an empty body.
  if (!written && attachments.length === 0) return null
  const isNote = kind === 'note'
  // A note is internal whatever direction the event claims. Every kind other than `change`,
  // `event` and `note` is treated as a message.
  const direction = isNote ? 'internal' : (directions.find(one => one === event.direction) ?? 'unknown')
  return {
    id: asText(event.id) || `${kind}:${at}`,
    kind: isNote ? 'note' : 'message',
    direction,
    author: asText(event.from) || (isNote ? 'Internt notat' : direction === 'outgoing' ? 'Oss' : 'Kunde'),
    at,
    subject: asText(event.subject) || undefined,
    body: written,
    attachments,
  }
}

/**
 * Both fetches pass through here before they ask, so a missing company or ticket id rejects them
 * without a request.
 */
function scoped(client: ApiClient, company: string, ticketId: string): ApiClient {
  if (!company || !ticketId) throw new Error('Velg selskap og sak.')
  return client.forCompany(company)
}

/** What an approval says of a customer's parcel, and the words for it. */
import { APPROVAL_LEADER } from '../../common/settings.ts'
import type { CsApproval } from '../api/approvals.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { dayMonth, formatClock, readIsoTime } from '../text/dates.ts'
import { asText, recordOf } from '../values.ts'

/** Texts that are missing are ''. */
export type ApprovalContext = {
  ticketId: string
  subject: string
  customer: string
  outcome: string
  parcel: string
  carrier: string
  status: string
  hoursSinceEvent: string
  trackingUrl: string
  events: ShipmentEvent[]
  /** The reply that goes out when nobody changes it. */
  draft: string
}
export type ShipmentEvent = { at: string | null; status: string; description: string; city: string }

export function approvalContext(approval: CsApproval | null | undefined): ApprovalContext {
  const payload = recordOf(approval?.command_payload)
  const context = recordOf(payload.context)
  const shipment = recordOf(context.shipment)
  const overrides = recordOf(recordOf(approval?.metadata_json).overrides)
  return {
    ticketId: asText(context['ticket.id']) || asText(payload.object_id),
    subject: asText(context['ticket.properties.subject']),
    customer: asText(context['ticket.properties.hs_primary_company']),
    outcome: asText(shipment.outcome),
    parcel: asText(shipment.parcel),
    carrier: asText(shipment.carrier),
    status: asText(shipment.status),
    hoursSinceEvent: asText(shipment.hours_since_event),
    trackingUrl: asText(shipment.tracking_url),
    events: (Array.isArray(shipment.events) ? shipment.events : []).map(recordOf).map(event => ({
      at: asText(event.at) || null,
      status: asText(event.status),
      description: asText(event.description),
      city: asText(event.city),
    })),
    draft: asText(payload.reply_text) || asText(overrides.reply_text) || asText(shipment.draft),
  }
}

/** The reply as it went out, which whoever approved it may have changed, or as it would go out now. */
export function approvalReply(approval: CsApproval): string {
  const { overrides } = recordOf(approval.metadata_json)
  return (isDecided(approval) && asText(recordOf(overrides).reply_text)) || approvalContext(approval).draft
}

/** What is being decided, and for whom. */
export function approvalTitle(approval: CsApproval): string {
  const { customer, ticketId } = approvalContext(approval)
  const title = ticketId ? `Forsendelsessak ${ticketId}` : approval.title || 'Godkjenning'
  return customer ? `${title} — ${customer}` : title
}

const shipmentStatusLabels: Readonly<Record<string, string>> = {
  delivered: 'Levert',
  pickup: 'Klar for henting',
  moving: 'Underveis',
  stuck: 'Står stille',
  no_tracking: 'Ingen sporing',
}

/** Where the parcel is, in one line; '' when no parcel is known. */
export function shipmentText({ parcel, outcome, carrier, hoursSinceEvent: hours }: ApprovalContext): string {
  if (!parcel) return ''
  const state = Object.hasOwn(shipmentStatusLabels, outcome) ? shipmentStatusLabels[outcome]! : outcome
  const since = hours && `${hours} t siden siste skanning`
  return [state, [carrier, parcel].filter(Boolean).join(' '), since].filter(Boolean).join(' · ')
}

export function shipmentEventText({ at, description, status, city }: ShipmentEvent): string {
  return [approvalEventTime(at), [description || status, city].filter(Boolean).join(', ')].filter(Boolean).join(' ')
}

function approvalEventTime(at: string | null): string {
  const time = at ? readIsoTime(at) : null
  return time ? `${dayMonth(time)} ${formatClock(at)} —` : ''
}

/** The codes that the server knows, in the order of the buttons. */
export const approvalRejectReasons = {
  wrong_outcome: 'Feil utfall',
  wrong_facts: 'Feil fakta',
  tone: 'Feil tone',
  needs_human: 'Trenger et menneske',
  duplicate: 'Allerede besvart',
  other: 'Annet',
} as const
export type RejectReason = keyof typeof approvalRejectReasons

export const isDecided = ({ status }: CsApproval) => Boolean(status) && status !== 'pending'

/** Whether or not its sending has failed since. */
export const isApproved = ({ status = '' }: CsApproval) => ['executed', 'approved', 'failed'].includes(status)

export function approvalStatusText({ status = '', decided_by: decider }: CsApproval): string {
  const by = decider ? ` · ${asText(decider).split('@')[0]}` : ''
  switch (status) {
    case 'executed':
    case 'approved':
      return `Godkjent og sendt${by}`
    case 'rejected':
      return `Avvist${by}`
    case 'cancelled':
      return 'Trukket tilbake'
    case 'escalated':
      return 'Eskalert'
    case 'failed':
      return `Godkjent, men sending feilet${by}`
    default:
      return status
  }
}

/** For the code of a refusal, or for what was thrown. */
export function approvalErrorText(error: unknown): string {
  // It may have been sent all the same.
  if (error instanceof ZeltoHttpError && error.status === 0) return 'Fikk ikke svar. Se om det er gjort før du prøver igjen.'
  const code = error instanceof Error ? error.message.trim() : typeof error === 'string' ? error : ''
  switch (code) {
    case 'leader_required':
      return `Bare en leder kan godkjenne. Spør ${APPROVAL_LEADER} eller en administrator.`
    case 'not_pending':
      return 'Noen andre har allerede avgjort denne.'
    case 'not_found':
      return 'Godkjenningen finnes ikke lenger.'
    case '':
      return 'Gikk ikke. Prøv igjen.'
    default:
      return `Gikk ikke: ${code}`
  }
}

import { ZeltoHttpError } from '../api/client.ts'
import { replyDeliveryState, type HubSpotHistory } from '../api/tickets.ts'

/** The text of an answer, and the key under which it reaches the customer once. */
export type ReplyDraft = { key: string; body: string }

/** What becomes of the answer to one ticket. */
export type Reply = {
  /** What stands in the field. */
  text: string
  /** The answer that was sent, until it is certain what became of it. */
  draft: ReplyDraft | null
  /** The queue is being asked to take it. */
  submitting: boolean
  /** The command that brings it to the customer. */
  commandId: string | null
  /** How often the queue said that it still waits. */
  waits: number
  /** What the person is told. */
  status: string
  /** It failed while another account was open, and the person believes that it has arrived. */
  isUntold?: boolean
  /** The ticket's, to name it where it isn't on the screen. */
  title?: string
}

export const noReply: Reply = {
  text: '', draft: null, submitting: false, commandId: null, waits: 0, status: '', isUntold: false,
}

/** Nothing else can be written meanwhile. */
export const isUnderWay = ({ commandId, submitting }: Reply) => submitting || commandId !== null

/** The same text keeps its key, so that sending it again is no second answer. */
export function ticketReplyDraft(draft: ReplyDraft | null, text: string, newId: () => string): ReplyDraft {
  const body = text.trim()
  return draft?.body === body ? draft : { key: `ticket-reply-${newId()}`, body }
}

/**
 * Whether an answer may go out again with its key. After a `conflict` nobody knows whether it arrived, and the server
 * looks before it sends.
 */
export function canRetryReply({ error, status = '' }: { error?: unknown; status?: string }): boolean {
  if (status === 'conflict') return true
  if (error instanceof ZeltoHttpError) return error.isTransient
  return !error && replyDeliveryState(status) === 'pending'
}

export const replyTexts = {
  overtaken: 'Svaret er ikke sendt, for det har kommet noe nytt i saken. Les det, og send på nytt.',
  sent: 'Svaret er sendt til kunden.',
  waiting: 'Svaret venter i sendekøen …',
  stillWaiting: 'Svaret ligger fortsatt i sendekøen. Sjekk saken i HubSpot før du sender på nytt.',
  unconfirmed: 'Sendingen ble ikke bekreftet. Oppdater historikken før nytt forsøk.',
}

/** Whether the queue has taken an answer that was on its way when the app ended, nobody knows: its key stays. */
export function afterRestart(reply: Reply): Reply {
  const { draft, submitting, title } = reply
  if (!submitting) return reply
  return { ...noReply, text: draft?.body ?? '', draft, status: replyTexts.unconfirmed, isUntold: true, title }
}

/**
 * Whether somebody has written since this was shown: the customer, or a colleague to them. `ours` was sent from here, and
 * comes back with other blanks.
 */
export function hasNews(shown: HubSpotHistory | null, newest: HubSpotHistory, ours: readonly string[]): boolean {
  const known = new Set(shown?.events.map(({ id }) => id))
  const sent = new Set(ours.map(wordsOf))
  return newest.events.some(({ body, id, kind }) => kind === 'message' && !known.has(id) && !sent.has(wordsOf(body)))
}

const wordsOf = (text: string) => text.trim().split(/\s+/).join(' ')

/** Why an answer didn't go out, or that nobody knows. */
export function undeliveredText(status: string, error?: string): string {
  if (status === 'conflict') {
    return `Utfallet av sendingen er usikkert. Sjekk saken i HubSpot før du sender på nytt.${error ? ` ${error}` : ''}`
  }
  return `Svaret ble ikke sendt. ${error || 'Rett teksten om nødvendig og send på nytt.'}`
}

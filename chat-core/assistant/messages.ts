/** What an answer becomes while its events come in. */
import type { AssistantEvent, AssistantMessage } from '../api/assistant.ts'
import { StreamError } from '../api/ndjson.ts'
import type { Conversation, Message } from '../api/types.ts'
import { isRecord } from '../values.ts'
import {
  isImageData, sanitizeArtifactRef, sanitizeChartSpec, sanitizeDiff, sanitizeOperation, sanitizeScreen,
} from './content.ts'
import { safeAnswerUrl } from './links.ts'

export const noAnswerText = 'Nuvra svarte ikke'

/** The message with one more event folded in. Events that can't be used change nothing. */
export function applyAssistantEvent(message: AssistantMessage, event: AssistantEvent): AssistantMessage {
  switch (event.event) {
    case 'token':
      return typeof event.text === 'string' ? { ...message, text: message.text + event.text } : message
    case 'token_reset':
      return { ...message, text: '' }
    case 'thought':
      return addActivity(message, String(event.label ?? event.text ?? 'tenker'))
    case 'tool':
      return event.status === 'done' ? message : addActivity(message, `verktøy: ${textOr(event.tool, '')}`)
    case 'error':
      return { ...message, error: textOr(event.text, noAnswerText) }
    case 'image':
      return withPart(message, 'images', imageOf(event.data, event.mime))
    case 'chart':
      return withPart(message, 'charts', sanitizeChartSpec(event.spec))
    case 'screen':
      return withPart(message, 'screens', sanitizeScreen(event.screen))
    case 'artifact':
      return withPart(message, 'artifacts', sanitizeArtifactRef(event.artifact))
    case 'ui':
      return withPart(message, 'blocks', isRecord(event.node) ? event.node : null)
    case 'proposal':
      return isRecord(event.proposal)
        ? {
            ...message,
            proposal: event.proposal,
            diff: sanitizeDiff(event.diff),
            text: message.text || 'Foreslått endring',
          }
        : message
    case 'operation': {
      const operation = sanitizeOperation(event.operation)
      if (!operation) return message
      const others = (message.operations ?? []).filter(one => !isRecord(one) || one.id !== operation.id)
      return { ...message, operations: [...others, operation] }
    }
    case 'research': {
      const url = safeAnswerUrl(event.url)
      const runId = typeof event.run_id === 'string' ? { run_id: event.run_id } : {}
      return { ...addActivity(message, 'startet en undersøkelse'), ...(url && { research: { url, ...runId } }) }
    }
    case 'session':
    case 'ping':
    case 'done':
    case 'meta':
      return message
    default:
      return addActivity(message, `sendte ${event.event}`)
  }
}

export const addActivity = (message: AssistantMessage, text: string): AssistantMessage => ({
  ...message,
  activity: [...(message.activity ?? []), text],
})

/** `seconds`: how long the person has waited. */
export function answerErrorText(error: unknown, seconds: number): string {
  // Whatever isn't ours is the engine's, in its own language: the connection broke.
  const { message, status, transport } =
    error instanceof StreamError ? error : new StreamError('forbindelsen ble brutt', 0, 'fetch')
  if (status !== 0) return `Nuvra ${message} (${transport}, etter ${seconds} s)`
  return `${message.charAt(0).toUpperCase()}${message.slice(1)} etter ${seconds} s (${transport})`
}

/** By the first line of the first question. */
export function conversationTitleFrom(text: string): string {
  const line = text.trim().split(/\r\n|\r|\n/, 1)[0]!.trimEnd()
  return line.length > 48 ? `${line.slice(0, 47)}…` : line || 'Ny samtale'
}

/** What somebody may begin with who has no question yet. */
export const proposedQuestions = ['Hjelp meg å prioritere dagens arbeid', 'Hjelp meg å følge opp en ordre'] as const

/** The question below what is half written. A proposed one that nobody has gone on with gives way to it. */
export function withQuestion(draft: string, question: string): string {
  const untouched = proposedQuestions.find(one => `\n${draft}`.endsWith(`\n${one}`)) ?? ''
  const written = draft.slice(0, draft.length - untouched.length).trimEnd()
  return written ? `${written}\n${question}` : question
}

/** What the person begins with when they take a message of a chat along. */
export function questionAbout({ body }: Message, { company_name: company, ...row }: Conversation): string {
  const place = [row.display_title || row.title, company && `(${company})`].filter(Boolean).join(' ')
  return `Oppsummer denne meldingen og foreslå neste steg. Ikke utfør handlinger.\n${place}:\n${body}`
}

export const hasText = ({ text }: AssistantMessage) => typeof text === 'string' && text.trim() !== ''

const textOr = (value: unknown, otherwise: string) => (typeof value === 'string' && value ? value : otherwise)

type ListPart = 'images' | 'charts' | 'screens' | 'artifacts' | 'blocks'

const withPart = (message: AssistantMessage, name: ListPart, part: unknown): AssistantMessage =>
  part === null ? message : { ...message, [name]: [...(message[name] ?? []), part] }

function imageOf(data: unknown, mime: unknown): string | null {
  const type = typeof mime === 'string' && /^image\/[a-z\d.+-]+$/i.test(mime) ? mime : 'image/png'
  const url = `data:${type};base64,${typeof data === 'string' ? data.trim() : ''}`
  return isImageData(url) ? url : null
}

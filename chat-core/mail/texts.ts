/** Subjects, and what stands under an answer or a forwarded mail. */
import type { MailMessage } from '../api/mail.ts'
import { htmlToText } from '../text/htmlText.ts'
import { inOneLine } from '../text/inOneLine.ts'
import { nameWithAddress } from './addresses.ts'
import { mailFullDate, mailQuoteDate } from './dates.ts'

export const replySubject = (subject?: string | null) => withPrefix('Re:', /^(?:re|sv|aw):/i, subject)
export const forwardSubject = (subject?: string | null) => withPrefix('Fwd:', /^(?:fwd|fw|vs|wg):/i, subject)

function withPrefix(prefix: string, known: RegExp, subject: string | null | undefined): string {
  const text = inOneLine(subject)
  return known.test(text) ? text : `${prefix} ${text}`.trim()
}

/** Parsing long mails takes a while, and lists ask for their text again and again. */
const plainTexts = new WeakMap<MailMessage, string>()

export function mailBodyText(message: MailMessage): string {
  const text = (message.body_text ?? '').trim()
  if (text || !message.body_html) return text
  const known = plainTexts.get(message) ?? htmlToText(message.body_html)
  plainTexts.set(message, known)
  return known
}

export function quotedReplyText(message: MailMessage): string {
  const date = mailQuoteDate(message.received_at)
  const sender = nameWithAddress(message.from_name, message.from_email ?? '')
  const lines = mailBodyText(message).split('\n').map(line => (line ? `> ${line}` : '>'))
  return [date ? `${date} skrev ${sender}:` : `${sender} skrev:`, ...lines].join('\n')
}

export function forwardedMessageText(message: MailMessage): string {
  const { cc_addresses, from_email, from_name, received_at, subject, to_addresses } = message
  return [
    FORWARD_LINE,
    `Fra: ${nameWithAddress(from_name, from_email ?? '')}`,
    `Dato: ${mailFullDate(received_at)}`,
    `Emne: ${inOneLine(subject) || '(uten emne)'}`,
    `Til: ${(to_addresses ?? []).join(', ')}`,
    ...(cc_addresses?.length ? [`Kopi: ${cc_addresses.join(', ')}`] : []),
    '',
    mailBodyText(message),
  ].join('\n')
}

const FORWARD_LINE = '---------- Videresendt melding ---------'
export const isForwarded = (quoted: string) => quoted.startsWith('----------')

/** Splits a text into what its writer wrote and the older mail below. */
export function splitQuotedTail(text: string): { main: string; quote: string | null } {
  const whole = text.trimEnd()
  const lines = whole.split('\n')
  const start = lines.findIndex(line => line.trimStart().startsWith('>') || isQuoteHeader(line.trim()))
  const quote = start < 0 ? '' : lines.slice(start).join('\n').trim()
  return quote ? { main: lines.slice(0, start).join('\n').trimEnd(), quote } : { main: whole, quote: null }
}

/** Searches and no single pattern: on a mail in one line of a million characters, a pattern would take minutes. */
function isQuoteHeader(given: string): boolean {
  const line = given.toLowerCase()
  if (/^(?:from|fra):\s+\S/.test(line) || /^_{5,}$/.test(line)) return true
  if (line.startsWith('--')) {
    const title = line.slice(0, 200).replace(/^-+/, '').replace(/-{2,}$/, '').trim()
    return line.endsWith('--') && ['original message', 'videresendt melding', 'forwarded message'].includes(title)
  }
  if (line.startsWith('on ') && line.endsWith(' wrote:')) return line.length > 'on  wrote:'.length
  const wrote = line.endsWith(':') ? line.indexOf(' skrev ', 1) : -1
  if (wrote < 0) return false
  const hasName = wrote + ' skrev '.length < line.length - 1
  return hasName || (line.startsWith('den ') && wrote > 'den'.length)
}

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
    textWithLinks(message),
  ].join('\n')
}

/** The words of a link alone would lead nowhere in a forwarded mail, and many plain texts hold nothing else of it. */
function textWithLinks(message: MailMessage): string {
  const text = mailBodyText(message)
  const html = message.body_html ?? ''
  if (!/<a\s/i.test(html)) return text
  const linked = htmlToText(html, { links: true })
  return addressCount(text) < addressCount(linked) ? linked : text
}

const addressCount = (text: string) => new Set(text.split(/[\s<>]+/).filter(word => /:\/\/|@/.test(word))).size

const FORWARD_LINE = '---------- Videresendt melding ---------'
export const isForwarded = (quoted: string) => quoted.startsWith('----------')

import { isSecureEnvelope } from './envelope.ts'

/** The fields of a conversation row that matter here; the wire record has more. */
export type ConversationRow = {
  conversation_id: string
  mode?: string | null
  last_message_seq?: number | null
  participants?: { member_email: string; left_at?: string | null }[] | null
}

/** The fields of a message that matter here. `secure` and `unreadable` are added on this device. */
export type MessageRow = {
  message_seq: number
  sender_email: string
  created_at: string
  body: string
  ciphertext?: unknown
  deleted?: boolean
  mentions?: string[] | null
  secure?: boolean
  unreadable?: boolean
}

export const SECURE_PREVIEW = '🔒 Kryptert melding'
export const UNREADABLE_MESSAGE = 'Kan ikke lese meldingen på denne enheten'
export const SECURE_EXPORT_REFUSED = 'Meldinger i en sikker samtale kan ikke lagres, videresendes eller gis til Nuvra'

export const isSecureConversation = (conversation: { mode?: string | null }) => conversation.mode === 'secure'

export const isSecureMessage = (message: { secure?: boolean; ciphertext?: unknown }) =>
  message.secure === true || isSecureEnvelope(message.ciphertext)

/** Saving, forwarding, making a task of a message and handing it to the assistant are offered only then. */
export const canExportMessage = (
  message: { secure?: boolean; ciphertext?: unknown },
  conversation: { mode?: string | null },
) => !isSecureConversation(conversation) && !isSecureMessage(message)

/** The form in which the page's database may keep a message: the envelope stays, the text that it gave goes. */
export function stripSecureMessage<Row extends { body: string; secure?: boolean; ciphertext?: unknown }>(
  message: Row,
): Row {
  if (!isSecureMessage(message)) return message
  const stripped: Row & { unreadable?: boolean } = { ...message, body: '' }
  delete stripped.secure
  delete stripped.unreadable
  return stripped
}

/** The form in which the page's database may keep a conversation row: no preview, no draft. */
export function redactSecureConversation<
  Row extends { mode?: string | null; last_message_seq?: number | null },
>(conversation: Row): Row {
  if (!isSecureConversation(conversation)) return conversation
  const redacted = { ...conversation, draft: null }
  return conversation.last_message_seq ? { ...redacted, last_message_preview: SECURE_PREVIEW } : redacted
}

/** The preview of a secure conversation whose last text isn't kept here; null leaves the server's. */
export const securePlaceholder = (conversation: ConversationRow) =>
  isSecureConversation(conversation) && conversation.last_message_seq ? SECURE_PREVIEW : null

/** Marks every row that carries an envelope as unreadable. The same list comes back when there is none. */
export function markUnreadable<Row extends MessageRow>(messages: Row[]): Row[] {
  const locked = (message: Row) => !message.deleted && isSecureEnvelope(message.ciphertext)
  if (!messages.some(locked)) return messages
  return messages.map(message => (locked(message) ? { ...message, body: '', secure: true, unreadable: true } : message))
}

/**
 * Which of these addresses a text mentions: "@" with the whole address, or with its part before the "@".
 * Answered in lower case, in the given order, each once.
 */
export function mentionsIn(text: string, emails: readonly string[]): string[] {
  const lower = text.toLowerCase()
  const mentioned = emails
    .map(email => email.toLowerCase())
    .filter(email => lower.includes(`@${email}`) || lower.includes(`@${email.split('@')[0]}`))
  return [...new Set(mentioned)]
}

/** Whether the assistant is called by name. It doesn't answer in secure conversations, and the composer says so. */
export const mentionsAssistant = (text: string) => /(^|[\s,.;:!?(])@nuvra\b/i.test(text)

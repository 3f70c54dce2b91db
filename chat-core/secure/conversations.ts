/** What the rest of the client asks of secure conversations without any keys. */
import type { Conversation, Message } from '../api/types.ts'
import { isSecureEnvelope } from './envelope.ts'

export const SECURE_PREVIEW = '🔒 Kryptert melding'
export const SECURE_EXPORT_REFUSED = 'Meldinger i en sikker samtale kan ikke lagres, videresendes eller gis til Nuvra'

export const isSecureConversation = (conversation: Pick<Conversation, 'mode'>) => conversation.mode === 'secure'

/** Only the full row tells. Until it is here, nothing of the conversation may lie or leave in the clear. */
export const mayBeSecure = (conversation: Conversation | undefined): boolean =>
  !conversation || conversation.partial === true || isSecureConversation(conversation)

export const isSecureMessage = (message: Pick<Message, 'secure' | 'ciphertext'>) =>
  message.secure === true || isSecureEnvelope(message.ciphertext)

/** Only an envelope earns the padlock, whatever the server says of a message. */
export const hasPadlock = (message: Pick<Message, 'ciphertext'>) => isSecureEnvelope(message.ciphertext)

/** Saving, forwarding, making a task of a message and handing it to the assistant are offered only then. */
export const canExportMessage = (
  message: Pick<Message, 'secure' | 'ciphertext'>,
  conversation: Pick<Conversation, 'mode'>,
) => !isSecureConversation(conversation) && !isSecureMessage(message)

/** The form in which the page's database may keep a message: the envelope stays, the text that it gave goes. */
export function stripSecureMessage(message: Message): Message {
  if (!isSecureMessage(message)) return message
  const { secure: _, unreadable: __, ...stripped } = message
  return { ...stripped, body: '' }
}

/** The form in which the page's database may keep a conversation row: no preview, no draft. */
export function redactSecureConversation(conversation: Conversation): Conversation {
  if (!isSecureConversation(conversation)) return conversation
  const redacted = { ...conversation, draft: null }
  return conversation.last_message_seq ? { ...redacted, last_message_preview: SECURE_PREVIEW } : redacted
}

/** The preview of a secure conversation whose last text isn't kept here; null leaves the server's. */
export const securePlaceholder = (conversation: Conversation) =>
  isSecureConversation(conversation) && conversation.last_message_seq ? SECURE_PREVIEW : null

/** Marks every row that carries an envelope as unreadable. The same list comes back when there is none. */
export function markUnreadable(messages: Message[]): Message[] {
  const locked = (message: Message) => !message.deleted && isSecureEnvelope(message.ciphertext)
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

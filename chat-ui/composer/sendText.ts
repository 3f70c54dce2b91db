import type { ConversationRef, Message } from '../../chat-core/api/types.ts'
import type { Stores } from '../stores.tsx'

type SendStores = Pick<Stores, 'attachments' | 'chat' | 'composer' | 'messageActions' | 'notices'>

/**
 * What a press of "Send" means: it saves the edit, or sends the waiting files with the text, or the text alone.
 * `text` is trimmed, and empty when there are only files.
 */
export function sendText(stores: SendStores, ref: ConversationRef, text: string): void {
  const { editing } = stores.composer.getState()
  if (editing) return void saveEdit(stores, editing, text)
  const files = stores.attachments.getState().sendStaged(ref, text)
  if (files === 0 && text) void stores.chat.getState().send(text)
}

async function saveEdit(stores: SendStores, message: Message, text: string): Promise<void> {
  const { composer, messageActions, notices } = stores
  if (text === message.body.trim()) return composer.getState().setEditing(null)
  try {
    await messageActions.editMessage(message.message_seq, text)
  } catch {
    notices.getState().show({ key: 'edit', text: 'Kunne ikke lagre. Prøv igjen.', tone: 'error', retrying: false })
    composer.getState().returnEdit(message, text)
  }
}

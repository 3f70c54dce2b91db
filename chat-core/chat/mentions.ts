/** Whether what is unread is about the reader in particular. */
import type { Conversation } from '../api/types.ts'
import { mentionsEmail } from '../text/markup.ts'
import type { Thread } from './state.ts'

/**
 * How many unread messages mention me. The server says so or, where it doesn't, the loaded thread or the last message:
 * pass the open `Thread`, which may be that of another conversation.
 */
export function mentionUnreadCount(row: Conversation, me: string, thread?: Thread | null): number {
  const { conversation_id: ref, last_read_seq: readTo = 0, mentioned_unread: told, unread_count: unread = 0 } = row
  if (unread <= 0) return 0
  if (typeof told === 'number') return Math.max(0, told)
  if (typeof told === 'boolean') return told ? 1 : 0
  if (thread?.conversationId === ref) {
    return thread.messages.filter(({ message_seq: seq, body, deleted, sender_email: sender }) =>
      seq > readTo && !deleted && sender !== me && mentionsEmail(body, me)).length
  }
  return row.last_message_by !== me && mentionsEmail(row.last_message_preview ?? '', me) ? 1 : 0
}

export const hasUnreadMention = (row: Conversation, me: string, thread?: Thread | null) =>
  mentionUnreadCount(row, me, thread) > 0

/** New messages there are meant for me, and I want to know of them. */
export const isAttentionConversation = (row: Conversation, me: string, thread?: Thread | null) =>
  !row.muted && (row.kind === 'direct' || hasUnreadMention(row, me, thread))

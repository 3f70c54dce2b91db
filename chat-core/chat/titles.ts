import type { Conversation, Participant } from '../api/types.ts'
import { displayNameFromEmail } from '../text/names.ts'

/** Whom a conversation is with: the first of the others, and in a direct one nobody who has left while another is there. */
export function otherParticipant({ kind, participants }: Conversation, me: string): Participant | undefined {
  const others = participants?.filter(member => member.member_email !== me)
  return (kind === 'direct' && others?.find(member => !member.left_at)) || others?.[0]
}

export function conversationTitle(conversation: Conversation, me: string): string {
  const other = otherParticipant(conversation, me)
  return (
    conversation.display_title
    || conversation.title
    || (other && (other.display_name || displayNameFromEmail(other.member_email)))
    || 'Samtale'
  )
}

/** Pinned rows first, then the newest message first. */
export function sortConversations(conversations: readonly Conversation[], archived = false): Conversation[] {
  return conversations
    .filter(row => Boolean(row.archived) === archived)
    .toSorted((a, b) => Number(Boolean(b.pinned)) - Number(Boolean(a.pinned)) || newestFirst(a, b))
}

function newestFirst(a: Conversation, b: Conversation): number {
  const [first, second] = [a.last_message_at ?? '', b.last_message_at ?? '']
  return first < second ? 1 : first > second ? -1 : 0
}

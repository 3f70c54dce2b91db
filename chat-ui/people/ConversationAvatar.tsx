import type { Conversation } from '../../chat-core/api/types.ts'
import { isSavedMessages } from '../../chat-core/chat/savedMessages.ts'
import { conversationTitle, otherParticipant } from '../../chat-core/chat/titles.ts'
import { useChat } from '../stores.tsx'
import styles from './Avatar.module.css'
import { Avatar } from './Avatar.tsx'

/** The mark of a conversation, the same in the list and above its thread. */
export function ConversationAvatar({ conversation, size }: { conversation: Conversation; size: number }) {
  const me = useChat(state => state.me)
  if (isSavedMessages(conversation, me)) {
    return (
      <span aria-hidden className={styles.saved} style={{ width: size, height: size, fontSize: size * 0.42 }}>🔖</span>
    )
  }
  const { appearance, conversation_id: ref, kind } = conversation
  const other = otherParticipant(conversation, me)
  const isDirect = kind === 'direct'
  return (
    <Avatar
      email={other?.member_email || ref}
      name={conversationTitle(conversation, me)}
      url={isDirect ? other?.avatar_url : undefined}
      size={size}
      online={other?.online}
      appearance={isDirect ? undefined : appearance}
    />
  )
}

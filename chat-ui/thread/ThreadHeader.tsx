import { findRow } from '../../chat-core/chat/rows.ts'
import { displayNameFromEmail, typingLine } from '../../chat-core/text/names.ts'
import { Avatar } from '../conversations/Avatar.tsx'
import { conversationTitle, otherParticipant } from '../conversations/titles.ts'
import { Icon } from '../icons/index.ts'
import { IconButton, LiveText, Text } from '../kit/index.ts'
import { useChat } from '../stores.tsx'
import styles from './ThreadHeader.module.css'

export function ThreadHeader({ onBack }: { onBack?: () => void }) {
  const me = useChat(state => state.me)
  const conversation = useChat(state => findRow(state.conversations, state.activeId))
  const typing = useChat(state => state.thread?.typing)
  if (!conversation) return <header className={styles.header} />

  const title = conversationTitle(conversation, me)
  const other = otherParticipant(conversation, me)
  const names = (typing ?? []).map(({ member_email: email }) => {
    const member = conversation.participants?.find(one => one.member_email === email)
    return (member?.display_name || displayNameFromEmail(email)).split(' ')[0]!
  })
  const members = conversation.participants?.filter(member => !member.left_at).length ?? 0
  return (
    <header className={styles.header}>
      {onBack && <IconButton icon="back" label="Tilbake" onPress={onBack} />}
      <Avatar
        email={(conversation.kind === 'direct' && other?.member_email) || conversation.conversation_id}
        name={title}
        size={36}
      />
      <div className={styles.titles}>
        <Text as="h1" lines={1} weight="600">
          {title} {conversation.mode === 'secure' && <Icon name="lock" size={13} />}
        </Text>
        <Text as="div" lines={1} size="meta" tone="muted">
          <LiveText text={typingLine(names)} />
          {names.length === 0 && conversation.kind !== 'direct' && members > 0 && `${members} medlemmer`}
        </Text>
      </div>
    </header>
  )
}

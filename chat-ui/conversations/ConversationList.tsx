import { memo, useMemo, useRef } from 'react'
import { Virtualizer } from 'virtua'
import type { Conversation } from '../../chat-core/api/types.ts'
import { formatListTime } from '../../chat-core/text/dates.ts'
import { Icon } from '../icons/index.ts'
import { classes, EmptyText, Pressable, ScrollArea, Text } from '../kit/index.ts'
import { useChat } from '../stores.tsx'
import { Avatar } from './Avatar.tsx'
import styles from './ConversationList.module.css'
import { conversationTitle, otherParticipant, sortConversations } from './titles.ts'

export function ConversationList({ onOpen }: { onOpen: (ref: string) => void }) {
  const conversations = useChat(state => state.conversations)
  const activeId = useChat(state => state.activeId)
  const me = useChat(state => state.me)
  const showCompany = useChat(state => state.companies.length > 1)
  const rows = useMemo(() => sortConversations(conversations), [conversations])
  const scroller = useRef<HTMLDivElement>(null)

  if (rows.length === 0) return <EmptyText text="Ingen samtaler ennå" />
  return (
    <ScrollArea ref={scroller} className={styles.list} role="list" aria-label="Samtaler">
      <Virtualizer scrollRef={scroller} data={rows} itemSize={72} bufferSize={400}>
        {row => (
          <div key={row.conversation_id} role="listitem">
            <ConversationRow
              conversation={row}
              me={me}
              selected={row.conversation_id === activeId}
              showCompany={showCompany}
              onOpen={onOpen}
            />
          </div>
        )}
      </Virtualizer>
    </ScrollArea>
  )
}

const ConversationRow = memo(function ConversationRow({ conversation, me, selected, showCompany, onOpen }: {
  conversation: Conversation
  me: string
  selected: boolean
  showCompany: boolean
  onOpen: (ref: string) => void
}) {
  const { conversation_id: ref, unread_count: unread = 0, kind } = conversation
  const title = conversationTitle(conversation, me)
  const company = showCompany && kind !== 'direct' ? conversation.company_name : null
  const other = otherParticipant(conversation, me)
  return (
    <Pressable
      className={classes(styles.row, selected && styles.selected)}
      aria-label={[title, company, unread > 0 && `${unread} uleste meldinger`].filter(Boolean).join(', ')}
      aria-pressed={selected}
      hint="Åpne samtalen"
      onPress={() => onOpen(ref)}
    >
      <Avatar email={(kind === 'direct' && other?.member_email) || ref} name={title} size={44} />
      <span className={styles.texts}>
        <span className={styles.line}>
          <Text lines={1} weight={unread > 0 ? '700' : '600'} className={styles.title}>{title}</Text>
          {conversation.mode === 'secure' && <Icon name="lock" size={13} />}
          <span className={styles.time}>{formatListTime(conversation.last_message_at)}</span>
        </span>
        <span className={styles.line}>
          <Text lines={1} size="secondary" className={styles.preview}>
            <Preview conversation={conversation} me={me} />
          </Text>
          {unread > 0 && <span className={styles.badge}>{unread > 99 ? '99+' : unread}</span>}
        </span>
        {company && <Text lines={1} className={styles.company}>{company}</Text>}
      </span>
    </Pressable>
  )
})

function Preview({ conversation, me }: { conversation: Conversation; me: string }) {
  const draft = conversation.draft?.text.trim()
  if (draft) return <span className={styles.draft}>Utkast: {draft}</span>
  const { last_message_preview: preview, last_message_by: sender } = conversation
  if (!preview) return 'Ingen meldinger ennå'
  return `${sender === me ? 'Du: ' : ''}${preview}`
}

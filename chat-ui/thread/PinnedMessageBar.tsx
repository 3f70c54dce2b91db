import { findMessage } from '../../chat-core/chat/merging.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import type { ChatState } from '../../chat-core/chat/state.ts'
import { isSecureConversation, SECURE_PREVIEW } from '../../chat-core/secure/conversations.ts'
import { messagePreviewText, quotedText } from '../../chat-core/text/markup.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { IconButton, Pressable, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './PinnedMessageBar.module.css'

/** The message that somebody pinned, on top of the thread. A press goes there. */
export function PinnedMessageBar() {
  const { messageActions } = useStores()
  const conversation = useChat(state => state.activeId)
  const isSecure = useChat(state => isSecureConversation(findRow(state.conversations, state.activeId) ?? {}))
  const seq = useChat(pinnedSeq)
  const pinned = useChat(state => state.thread?.pinnedMessage)
  const message = useChat(({ thread }) => (thread && seq ? findMessage(thread.messages, seq) : undefined))
  if (!seq || !conversation) return null
  const sender = pinned?.sender_email ?? message?.sender_email
  // The server can't read what is encrypted, and hasn't said anything yet when the conversation opens.
  const text = isSecure
    ? messagePreviewText(message?.body ?? '') || SECURE_PREVIEW
    : quotedText(pinned?.preview ?? message?.body ?? '') || (pinned ? '📎 Vedlegg' : '\u00a0')
  return (
    <div className={styles.bar}>
      <Pressable
        className={styles.message}
        aria-label="Gå til festet melding"
        onPress={() => void messageActions.jumpToMessage(conversation, seq)}
      >
        <Text as="div" lines={1} size="meta" weight="600" tone="accent">
          {['Festet melding', sender && displayNameFromEmail(sender)].filter(Boolean).join(' · ')}
        </Text>
        <Text as="div" lines={1} size="secondary">{text}</Text>
      </Pressable>
      <IconButton icon="close" label="Løsne meldingen" size={32} onPress={() => void messageActions.pinMessage(null)} />
    </div>
  )
}

/** The list of conversations knows it before the thread is here, so that the bar has its room from the start. */
const pinnedSeq = ({ activeId, conversations, thread }: ChatState) =>
  (thread?.loaded ? thread.pinnedMessage?.message_seq : findRow(conversations, activeId)?.pinned_message_seq)

import { findMessage } from '../../chat-core/chat/merging.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { isSecureConversation, SECURE_PREVIEW } from '../../chat-core/secure/conversations.ts'
import { messagePreviewText, quotedText } from '../../chat-core/text/markup.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { IconButton, Pressable, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './PinnedMessageBar.module.css'

/** The message that somebody pinned, on top of the thread. A press goes there. */
export function PinnedMessageBar() {
  const { messageActions } = useStores()
  const pinned = useChat(state => state.thread?.pinnedMessage)
  const conversation = useChat(state => state.activeId)
  const isSecure = useChat(state => isSecureConversation(findRow(state.conversations, state.activeId) ?? {}))
  // The server can't read what is encrypted.
  const secureText = useChat(({ thread }) =>
    (isSecure && thread?.pinnedMessage && findMessage(thread.messages, thread.pinnedMessage.message_seq)?.body) || '')
  if (!pinned || !conversation) return null
  const { message_seq: seq, sender_email: sender, preview } = pinned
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
        <Text as="div" lines={1} size="secondary">{isSecure ? messagePreviewText(secureText) || SECURE_PREVIEW : quotedText(preview ?? '') || '📎 Vedlegg'}</Text>
      </Pressable>
      <IconButton icon="close" label="Løsne meldingen" size={32} onPress={() => void messageActions.pinMessage(null)} />
    </div>
  )
}

import { useState } from 'react'
import { canSummarizeUnread, unreadMessagesForSummary } from '../../chat-core/assistant/catchUp.ts'
import type { Conversation, ConversationRef, Message } from '../../chat-core/api/types.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { Icon } from '../icons/index.ts'
import { ErrorLine, IconButton, PillButton, ScrollArea, Spinner, Text } from '../kit/index.ts'
import { MarkdownView } from '../markdown/MarkdownView.tsx'
import { useChat, useStores } from '../stores.tsx'
import styles from './UnreadSummaryBanner.module.css'
import { useSummary } from './useSummary.ts'

/** Offers to sum up what was unread when somebody came to this conversation, or back to it. */
export function UnreadSummaryBanner({ conversation: ref }: { conversation: ConversationRef }) {
  const conversation = useChat(state => findRow(state.conversations, ref))
  const me = useChat(state => state.me)
  const messages = useChat(state =>
    state.thread?.conversationId === ref && state.thread.loaded ? state.thread.messages : noMessages)
  // Whoever looks at a conversation has read it a moment later. What they missed is still what they missed.
  const [missed, setMissed] = useState<{ after: number; upTo: number } | null>(null)
  const [dismissed, setDismissed] = useState(0)
  const after = conversation?.last_read_seq ?? 0
  const unread = unreadMessagesForSummary(messages, after, me)
  const upTo = unread.at(-1)?.message_seq ?? 0
  if (canSummarizeUnread(conversation, unread) && missed?.upTo !== upTo) setMissed({ after, upTo })

  if (!conversation || !missed || missed.upTo === dismissed) return null
  const offered = unreadMessagesForSummary(messages, missed.after, me)
    .filter(({ message_seq: seq }) => seq <= missed.upTo)
  if (!canSummarizeUnread(conversation, offered)) return null
  const dismiss = () => setDismissed(missed.upTo)
  return <Banner key={missed.upTo} conversation={conversation} messages={offered} onDismiss={dismiss} />
}

const noMessages: readonly Message[] = []

function Banner({ conversation, messages, onDismiss }: {
  conversation: Conversation
  messages: readonly Message[]
  onDismiss: () => void
}) {
  const { catchUp, messageActions } = useStores()
  const { text, error, busy, start } = useSummary(options => catchUp.conversation(conversation, messages, options))
  const first = messages[0]!.message_seq
  return (
    <aside className={styles.banner} aria-label="Uleste meldinger">
      <div className={styles.header}>
        <Icon name="nuvra" size={18} />
        <Text lines={1} weight="600" role="status" className={styles.title}>
          {busy ? 'Nuvra leser de uleste…' : `${messages.length} uleste meldinger`}
        </Text>
        <IconButton icon="close" label="Skjul oppsummeringen" size={28} onPress={onDismiss} />
      </div>
      {text && <ScrollArea className={styles.text}><MarkdownView text={text} /></ScrollArea>}
      <ErrorLine text={error} />
      <div className={styles.actions}>
        {busy ? <Spinner /> : (
          <PillButton
            small
            label={error ? 'Prøv igjen' : text ? 'Oppsummer på nytt' : 'Hva gikk jeg glipp av?'}
            accessibilityLabel={text || error ? 'Oppsummer på nytt' : 'Oppsummer de uleste meldingene'}
            onPress={() => void start()}
          />
        )}
        <PillButton
          small
          label="Vis meldingene"
          accessibilityLabel="Gå til første uleste melding"
          onPress={() => void messageActions.jumpToMessage(conversation.conversation_id, first)}
        />
      </div>
    </aside>
  )
}

/*
 * Lists the conversations that messages may be forwarded to and sends to the one that is pressed,
 * without asking again. The messages go out one by one and are counted for each target, so that
 * after a failure the picker stays open and another press resumes where it stopped. Once all have
 * arrived and the picker is still on screen, it closes, clears the selection and opens the target.
 * The rows come from a snapshot of the conversations, narrowed by the query.
 */
import { useMemo, useRef, useState } from 'react'
import { Virtualizer } from 'virtua'
import type { Conversation, ConversationRef, Message } from '../../chat-core/api/types.ts'
import { sameAccount } from '../../chat-core/chat/accountChange.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { isSavedMessages } from '../../chat-core/chat/savedMessages.ts'
import { isSecureConversation } from '../../chat-core/secure/conversations.ts'
import { foldCase } from '../../chat-core/text/fold.ts'
import { messagePreviewText } from '../../chat-core/text/markup.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import {
  BackHeader, EmptyText, ErrorLine, moveFocus, ScrollArea, SearchField, Text, useFocusInside, useKeys,
} from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import { ConversationRow } from './ConversationRow.tsx'
import styles from './ForwardPicker.module.css'

/** Chooses where messages of the open conversation are forwarded to, in the place of its thread. */
export function ForwardPicker({ messages, onClose }: { messages: readonly Message[]; onClose: () => void }) {
  const { chat, messageActions, threadOverlays } = useStores()
  const [query, setQuery] = useState('')
  // Set while a send is under way: further presses are ignored and the other rows are dimmed. A
  // failure sets it back to null, which makes the rows pressable again.
  const [target, setTarget] = useState<ConversationRef | null>(null)
  const [error, setError] = useState('')
  /** How many of the messages have reached a conversation: another try goes on from there. */
  const sent = useRef(new Map<ConversationRef, number>())
  const rows = useTargets(query)
  const layer = useRef<HTMLDivElement>(null)
  const scroller = useRef<HTMLDivElement>(null)
  useFocusInside(layer)
  // Closing doesn't call off a send that has begun.
  useKeys({ Escape: onClose })

  /** Goes on when the person leaves meanwhile. */
  async function forward({ conversation_id: ref }: Conversation) {
    if (target) return
    setTarget(ref)
    setError('')
    // Taken before the first await, so that it stands for the account that began the send.
    const isCurrent = sameAccount(chat.getState)
    // Sorts a copy, as the prop is readonly. The fixed order makes the messages arrive as they
    // were written, and it gives the count below its meaning, since a count of 2 has to mean the
    // same two messages on the next try.
    const inOrder = messages.toSorted((a, b) => a.message_seq - b.message_seq)
    // On a first try the map has no entry, and slice(undefined) takes them all. If 2 of 5 got
    // through before, this starts at the third. Another target has its own count and starts from
    // the first.
    for (const message of inOrder.slice(sent.current.get(ref))) {
      if (!(await messageActions.forwardToConversation(message, ref))) {
        setTarget(null)
        return setError('Kunne ikke videresende. Prøv igjen.')
      }
      // Counted right after each success, before anything can end the loop, so that no message
      // goes twice to the same conversation on a retry.
      sent.current.set(ref, (sent.current.get(ref) ?? 0) + 1)
      // After a change of account the remaining messages aren't sent, and nothing is closed or
      // opened for the new one.
      if (!isCurrent()) return
    }
    // The ref is null once the picker is gone. The messages have been sent by then, but whoever
    // left isn't pulled into the target conversation.
    if (!layer.current) return
    onClose()
    threadOverlays.getState().clearSelection()
    void chat.getState().openConversation(ref)
  }

  return (
    <div
      ref={layer}
      className={styles.layer}
      role="dialog"
      aria-label="Videresend til"
      tabIndex={-1}
      onKeyDown={event => layer.current && moveFocus(event, layer.current)}
    >
      <BackHeader title="Videresend til" backLabel="Lukk" onBack={onClose} />
      <Quote messages={messages} />
      <SearchField
        className={styles.search}
        placeholder="Søk i samtaler"
        aria-label="Søk i samtaler"
        autoFocus
        value={query}
        onChange={setQuery}
      />
      <div className={styles.error}><ErrorLine inset text={error} /></div>
      <ScrollArea ref={scroller} className={styles.rows} shows={query}>
        {rows.length === 0 && <EmptyText text="Ingen andre samtaler i dette selskapet." />}
        <Virtualizer scrollRef={scroller} data={rows} itemSize={76}>
          {row => (
            <ConversationRow
              key={row.conversation_id}
              conversation={row}
              selected={row.conversation_id === target}
              dimmed={target !== null && row.conversation_id !== target}
              onPress={forward}
            />
          )}
        </Virtualizer>
      </ScrollArea>
    </div>
  )
}

function Quote({ messages }: { messages: readonly Message[] }) {
  // Needs at least one message. With several, the sender shown is that of the first in the order
  // given.
  const { attachments, body, sender_email: sender } = messages[0]!
  // Several messages are only counted. A single one shows its text, or the attachment label when
  // there is no text.
  const text = messages.length > 1
    ? `${messages.length} meldinger`
    : messagePreviewText(body) || (attachments?.length ? '📎 Vedlegg' : '')
  return (
    <blockquote className={styles.quote}>
      <Text as="div" lines={1} size="meta" weight="600" tone="accent">{displayNameFromEmail(sender)}</Text>
      <Text as="div" lines={2} size="secondary">{text}</Text>
    </blockquote>
  )
}

/**
 * Messages stay in their company, and the server, which copies them, can't write in secure conversations. What I keep
 * for myself comes first.
 */
function useTargets(query: string): Conversation[] {
  // Later changes to the conversations don't reach the picker, except that a new mount takes a new
  // snapshot.
  const { chat } = useStores()
  // One press sends, so no row may come under the pointer in place of another one.
  const [conversations] = useState(() => chat.getState().conversations)
  const activeId = useChat(state => state.activeId)
  const me = useChat(state => state.me)
  return useMemo(() => {
    // Undefined when the open conversation isn't found or has no company; the company test below
    // then lets every row through.
    const company = findRow(conversations, activeId)?.company_slug
    // Query and names are folded the same way, so case doesn't matter. An empty query fits every
    // row.
    const wanted = foldCase(query.trim())
    const fits = (row: Conversation) =>
      !wanted || [row.display_title, row.title, row.company_name].some(text => text && foldCase(text).includes(wanted))
    // The sort compares only whether a row is my saved messages. It is stable, so all other rows
    // keep the order they had in the store.
    return conversations
      .filter(row =>
        row.conversation_id !== activeId
        && !row.archived
        && !isSecureConversation(row)
        && (!company || row.company_slug === company)
        && fits(row))
      .toSorted((a, b) => Number(isSavedMessages(b, me)) - Number(isSavedMessages(a, me)))
  }, [conversations, activeId, me, query])
}

import { useStore } from 'zustand'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { conversationTitle } from '../../chat-core/chat/titles.ts'
import { unsentPlace } from '../../chat-core/chat/unsent.ts'
import { ConversationComposer } from '../composer/ConversationComposer.tsx'
import { UnreadSummaryBanner } from '../home/UnreadSummaryBanner.tsx'
import { useKeys } from '../kit/index.ts'
import { PeopleContext, usePeopleOf } from '../people/names.ts'
import { useChat, useStores } from '../stores.tsx'
import { ConversationHeader } from '../thread/ConversationHeader.tsx'
import { MessageList } from '../thread/MessageList.tsx'
import { PinnedMessageBar } from '../thread/PinnedMessageBar.tsx'
import { SelectionToolbar } from '../thread/SelectionToolbar.tsx'
import { SpokenMessages } from '../thread/SpokenMessages.tsx'
import { DropOverlay } from '../uploads/DropOverlay.tsx'
import { useReadHere } from '../useToldHere.ts'
import { ThreadOverlays } from './ThreadOverlays.tsx'
import styles from './ThreadScreen.module.css'

/** The open conversation: who it is with, what was said, and the place to write. */
export function ThreadScreen({ onBack }: { onBack?: () => void }) {
  const conversation = useChat(state => state.activeId)
  return conversation && <Thread key={conversation} conversation={conversation} onBack={onBack} />
}

function Thread({ conversation, onBack }: { conversation: ConversationRef; onBack?: () => void }) {
  const people = usePeopleOf(conversation)
  const isChoosing = useStore(useStores().threadOverlays, state => state.selected.length > 0)
  const title = useChat(state => {
    const row = findRow(state.conversations, conversation)
    return row ? conversationTitle(row, state.me) : 'samtalen'
  })
  useReadHere(unsentPlace(conversation))
  // The last thing that Escape does here, after everything that is open in the conversation.
  useKeys({ Escape: () => (onBack ? onBack() : false) })
  return (
    <PeopleContext value={people}>
      <section className={styles.screen} aria-label="Samtale">
        {isChoosing ? <SelectionToolbar /> : <ConversationHeader conversation={conversation} onBack={onBack} />}
        <PinnedMessageBar />
        <UnreadSummaryBanner conversation={conversation} />
        <MessageList conversation={conversation} />
        <SpokenMessages />
        <ConversationComposer conversation={conversation} />
        <DropOverlay title={title} />
        <ThreadOverlays />
      </section>
    </PeopleContext>
  )
}

import { findRow } from '../../chat-core/chat/rows.ts'
import { conversationTitle } from '../conversations/titles.ts'
import { useChat } from '../stores.tsx'
import { Composer } from './Composer.tsx'
import { MessageList } from './MessageList.tsx'
import { ThreadOverlays } from './overlays/ThreadOverlays.tsx'
import { PeopleContext, usePeopleOf } from './people.ts'
import { PinnedMessageBar } from './PinnedMessageBar.tsx'
import { ThreadHeader } from './ThreadHeader.tsx'
import styles from './ThreadScreen.module.css'
import { DropOverlay } from './uploads/DropOverlay.tsx'

/** The open conversation: who it is with, what was said, and the place to write. */
export function ThreadScreen({ onBack }: { onBack?: () => void }) {
  const conversation = useChat(state => state.activeId)
  return conversation && <Thread key={conversation} conversation={conversation} onBack={onBack} />
}

function Thread({ conversation, onBack }: { conversation: string; onBack?: () => void }) {
  const people = usePeopleOf(conversation)
  const title = useChat(state => {
    const row = findRow(state.conversations, conversation)
    return row ? conversationTitle(row, state.me) : 'samtalen'
  })
  return (
    <PeopleContext value={people}>
      <section className={styles.screen} aria-label="Samtale">
        <ThreadHeader onBack={onBack} />
        <PinnedMessageBar />
        <MessageList conversation={conversation} />
        <Composer conversation={conversation} />
        <DropOverlay title={title} />
        <ThreadOverlays />
      </section>
    </PeopleContext>
  )
}

/*
 * Offers what can be done with the chosen messages: forward, copy, delete or drop the choice. The
 * overlay store holds their numbers in `selected`; the messages themselves are looked up in the
 * loaded thread on each render, and the buttons are enabled by what was found. Forwarding and
 * deleting hand over to another overlay, while copying happens here and ends the selection.
 */
import { useStore } from 'zustand'
import { formatMessagesForCopy } from '../../chat-core/text/copying.ts'
import { useHost } from '../host.tsx'
import { IconButton, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './SelectionToolbar.module.css'

/** Stands in the place of the conversation's header while messages are chosen. */
export function SelectionToolbar() {
  const { threadOverlays } = useStores()
  const { copyText } = useHost()
  const selected = useStore(threadOverlays, state => state.selected)
  const thread = useChat(state => state.thread)
  const me = useChat(state => state.me)
  const { clearSelection, show } = threadOverlays.getState()
  // Filtering the thread, not the selection, gives the messages in the thread's order, however
  // they were picked. Numbers that aren't loaded drop out.
  const messages = (thread?.messages ?? []).filter(({ message_seq: seq }) => selected.includes(seq))
  // The lengths must agree, because nothing is known of a message that wasn't found. With 3 chosen
  // and 2 found, deleting is disabled even if both are mine.
  const areMine = messages.length === selected.length
    && messages.every(({ deleted, sender_email: sender }) => sender === me && !deleted)
  return (
    <header className={styles.bar}>
      <IconButton icon="close" label="Avbryt valget" size={44} onPress={clearSelection} />
      <Text as="h1" weight="600" className={styles.count} aria-live="polite">{selected.length} valgt</Text>
      <IconButton
        icon="forward"
        label="Videresend valgte"
        size={44}
        disabled={messages.length === 0}
        onPress={() => show({ kind: 'forward', messages })}
      />
      {copyText && (
        <IconButton
          icon="copy"
          label="Kopier valgte"
          size={44}
          disabled={messages.length === 0}
          onPress={() => {
            void copyText(formatMessagesForCopy(messages))
            // Doesn't wait for the copying to finish, so the selection ends whatever comes of it.
            clearSelection()
          }}
        />
      )}
      <IconButton
        icon="delete"
        label="Slett valgte"
        size={44}
        className={styles.delete}
        disabled={!areMine}
        onPress={() => show({ kind: 'delete', seqs: selected })}
      />
    </header>
  )
}

/*
 * Writes and sends messages for one conversation. Each change goes to the chat store as a draft,
 * and the field draws that draft again, so no text is held here. Sending clears the draft and
 * passes the text on.
 */
import { useEffect, useRef, type KeyboardEvent } from 'react'
import { useStore } from 'zustand'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { IconButton, TextArea } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './Composer.module.css'

/** Reads the texts being written from a store of their own: a key press redraws this and nothing else. */
export function Composer({ conversation }: { conversation: ConversationRef }) {
  const { chat } = useStores()
  const drafts = useChat(state => state.drafts)
  const saved = useChat(state => findRow(state.conversations, conversation)?.draft?.text ?? '')
  const canPost = useChat(state => findRow(state.conversations, conversation)?.can_post !== false)
  // An emptied field is an empty string, which ?? keeps. With || the saved draft would come back
  // as soon as the last letter was deleted.
  const text = useStore(drafts, state => state.texts[conversation]) ?? saved
  const field = useRef<HTMLTextAreaElement>(null)

  useEffect(() => field.current?.focus(), [])

  const ready = canPost && text.trim() !== ''
  function send() {
    // Enter gets here without the button, so its disabled state isn't enough.
    if (!ready) return
    chat.getState().saveDraft(conversation, '')
    void chat.getState().send(text)
  }
  function onKeyDown(event: KeyboardEvent) {
    // Enter while a word is being composed belongs to the input method.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    // Otherwise Enter would also put a line break in the field. With Shift it still does, as that
    // returns above.
    event.preventDefault()
    send()
  }
  return (
    <div className={styles.composer}>
      <TextArea
        ref={field}
        className={styles.field}
        aria-label="Melding"
        placeholder={canPost ? 'Skriv en melding…' : 'Bare eiere kan skrive her'}
        rows={1}
        maxLines={7}
        disabled={!canPost}
        value={text}
        onChange={value => {
          chat.getState().saveDraft(conversation, value)
          void chat.getState().notifyTyping()
        }}
        onKeyDown={onKeyDown}
      />
      <IconButton icon="send" label="Send" size={44} iconSize={22} disabled={!ready} onPress={send} />
    </div>
  )
}

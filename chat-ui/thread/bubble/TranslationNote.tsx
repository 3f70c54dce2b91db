/*
 * Draws the line under a translated message and switches between translation and original through
 * the translations store, which is keyed by conversation and message number. The wording depends
 * on who translated: the sender before sending, or the reader's side afterwards.
 */
import type { Message } from '../../../chat-core/api/types.ts'
import { Pressable } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import styles from './TranslationNote.module.css'

type TranslationNoteProps = {
  message: Message
  mine: boolean
  showsOriginal: boolean
}

/** Tells that the words above are a translation, and leads to the original and back. */
export function TranslationNote({ message, mine, showsOriginal }: TranslationNoteProps) {
  const { translations } = useStores()
  const { conversation_id: ref, message_seq: seq, translation: sent } = message
  // With `sent`, the original comes along in the message and is unfolded above the note while the
  // translation stays. Without it the words themselves are exchanged, so the note changes its name
  // to "Originalen".
  const [about, action, label] = sent
    ? [
        mine ? '🌍 Sendt oversatt' : '🌍 Oversatt av avsenderen',
        showsOriginal ? 'skjul originalen' : 'vis originalen',
        showsOriginal ? 'Skjul originalteksten' : 'Vis originalteksten',
      ]
    : showsOriginal
      ? ['🌍 Originalen', 'vis oversettelsen', 'Vis oversettelsen']
      : ['🌍 Oversatt', 'vis originalen', 'Vis originalteksten']
  return (
    <>
      {sent && showsOriginal && <div className={styles.source}>{sent.source_body}</div>}
      <Pressable
        className={styles.note}
        aria-label={label}
        onPress={() => translations.getState().toggleOriginal(ref, seq)}
      >
        {about} · <strong>{action}</strong>
      </Pressable>
    </>
  )
}

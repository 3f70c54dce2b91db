/*
 * Shows the lines of the meeting chat, a row of reactions and a field to write in. The text being
 * written belongs to the caller, so it outlives this panel. Enter and the send button both run
 * send, which empties the field first and puts the line back if onSend answers false.
 */
import type { Dispatch, SetStateAction } from 'react'
import {
  meetingChatMaxChars, meetingReactionEmoji, type MeetingChatLine, type ReactionEmoji,
} from '../../chat-core/meetings/signals.ts'
import { classes, IconButton, Pressable, Text, TextArea } from '../kit/index.ts'
import { LinkifiedText } from '../markdown/MarkupText.tsx'
import styles from './MeetingChatPanel.module.css'
import { FollowingList, Panel } from './Panel.tsx'

/** What is written in the meeting. Nobody keeps it. */
export function MeetingChatPanel({ lines, text, setText, onSend, onReact, onClose }: {
  lines: readonly MeetingChatLine[]
  /** What is being written. */
  text: string
  setText: Dispatch<SetStateAction<string>>
  /** Answers whether it was sent. */
  onSend: (text: string) => Promise<boolean>
  onReact: (emoji: ReactionEmoji) => void
  onClose: () => void
}) {
  // Text of nothing but spaces or line breaks counts as empty. The button is disabled by this, but
  // Enter isn't, so send checks it again.
  const canSend = text.trim() !== ''
  async function send() {
    if (!canSend) return
    const written = text.trim()
    // What goes beyond the limit stays in the field for the next send. With a limit of 10, a text
    // of 14 characters sends the first 10 and leaves the last 4.
    const line = written.slice(0, meetingChatMaxChars)
    // Together with a line that came back it may be too long for one.
    setText(written.slice(meetingChatMaxChars))
    // Uses the updater form because the text may have changed during the wait, and the value from
    // this render would overwrite that. If 'A' fails after 'B' was typed, the field holds 'A', a
    // line break and 'B'; if nothing was typed, it holds just 'A'.
    if (!await onSend(line)) setText(since => (since ? `${line}\n${since}` : line))
  }
  return (
    <Panel title="Chat i møtet" closeLabel="Lukk chatten" onClose={onClose}>
      <FollowingList
        live
        count={lines.length}
        empty="Ingenting er sagt her ennå. Chatten lagres ikke — den lever i møtet, og forsvinner når det er slutt."
      >
        {lines.map(({ key, mine, senderName, text: said }) => (
          <div key={key} className={classes(styles.line, mine && styles.mine)}>
            {!mine && <Text as="p" size="meta" tone="muted">{senderName}</Text>}
            <p className={styles.bubble}><LinkifiedText text={said} /></p>
          </div>
        ))}
      </FollowingList>
      <div className={styles.reactions}>
        {meetingReactionEmoji.map(emoji => (
          <Pressable key={emoji} className={styles.emoji} aria-label={`Reager med ${emoji}`} onPress={() => onReact(emoji)}>
            {emoji}
          </Pressable>
        ))}
      </div>
      <div className={styles.composer}>
        <TextArea
          className={styles.field}
          aria-label="Melding til møtet"
          placeholder="Skriv i møtet…"
          rows={1}
          maxLines={4}
          maxLength={meetingChatMaxChars}
          autoFocus
          value={text}
          onChange={setText}
          onKeyDown={event => {
            // Shift+Enter keeps its usual line break, and an Enter that confirms a word in an
            // input method must not send a half-written line.
            if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
            // Without this the same Enter would also put a line break in the field.
            event.preventDefault()
            void send()
          }}
        />
        <IconButton
          icon="send"
          label="Send"
          size={40}
          className={classes(canSend && styles.ready)}
          disabled={!canSend}
          onPress={() => void send()}
        />
      </div>
    </Panel>
  )
}

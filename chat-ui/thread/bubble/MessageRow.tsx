/*
 * Draws one row of the thread, for a message from the server or for one still pending, and turns
 * pointer and keyboard events into actions on it. The overlay store tells whether messages are
 * being chosen and whether this one is chosen or highlighted. While choosing, capture handlers
 * take each press before the contents of the bubble see it, and the checkbox replaces the hover
 * bar and the right-click menu. Otherwise hover and keyboard focus, kept as local state, decide
 * whether the bar stands beside the message.
 */
import { memo, useRef, useState, type SyntheticEvent } from 'react'
import { useStore } from 'zustand'
import type { Message } from '../../../chat-core/api/types.ts'
import { isPendingRow } from '../../../chat-core/chat/merging.ts'
import { classes, IconButton, Pressable, rightClickProps } from '../../kit/index.ts'
import { Avatar } from '../../people/Avatar.tsx'
import { nameOf, usePeople } from '../../people/names.ts'
import { useStores } from '../../stores.tsx'
import type { MessageRow as Row } from '../messageRows.ts'
import { MessageBubble } from './MessageBubble.tsx'
import styles from './MessageRow.module.css'
import { rowClasses } from './shape.ts'

/** Rows that only pass under the pointer while somebody scrolls stay as they are. */
const restMs = 60

/**
 * memo compares these two by identity, so a row is drawn anew from its parent when `item` is
 * another object, even one with equal contents.
 */
type MessageRowProps = { item: Row; isGroup: boolean }

/** A message with what stands around it: who wrote it, and what the pointer or the keyboard can do with it. */
export const MessageRow = memo(function MessageRow({ item, isGroup }: MessageRowProps) {
  const { threadOverlays } = useStores()
  const { row, mine, trailing } = item
  const message = isPendingRow(row) ? null : row
  // The selectors below are hooks and have to run for a pending row too, which gets 0 as its
  // number.
  const seq = message?.message_seq ?? 0
  // The hook stands before `&&` so that it runs on each render. A pending row can't be chosen,
  // even while others are.
  const isChoosing = useStore(threadOverlays, state => state.selected.length > 0) && message !== null
  // The selectors give booleans, so choosing another message redraws this row only if its own
  // answer changes.
  const isChosen = useStore(threadOverlays, state => state.selected.includes(seq))
  const isHighlighted = useStore(threadOverlays, state => state.highlighted === seq)
  const [isHovered, setIsHovered] = useState(false)
  const [isFocused, setIsFocused] = useState(false)
  const resting = useRef<ReturnType<typeof setTimeout>>(undefined)

  /** While messages are being chosen, a press anywhere on one chooses it, whatever it would do else. */
  const choosing = isChoosing && {
    // Stopped in the capture phase, the event never gets down to the links and buttons inside the
    // bubble.
    onPointerDownCapture: (event: SyntheticEvent) => event.stopPropagation(),
    onClickCapture(event: SyntheticEvent) {
      // Without this a link in the message would still open. A click on the checkbox is caught
      // here as well, which is why it has no handler of its own.
      event.preventDefault()
      event.stopPropagation()
      threadOverlays.getState().toggleSelected(seq)
    },
  }
  const contentId = `message-${seq}`
  return (
    <div
      className={classes(rowClasses(item), isChosen && styles.chosen)}
      role="article"
      tabIndex={-1}
      data-message
      onPointerEnter={() => {
        // The third argument is handed to setIsHovered as true. A pointer that enters and leaves
        // within 40 ms never sets it, as the timer is cleared first.
        resting.current = setTimeout(setIsHovered, restMs, true)
      }}
      onPointerLeave={() => {
        clearTimeout(resting.current)
        setIsHovered(false)
      }}
      onFocus={event => setIsFocused(event.target.matches(':focus-visible'))}
      onBlur={({ currentTarget, relatedTarget }) => {
        // On the way to the buttons beside the message, they have to stay.
        if (!currentTarget.contains(relatedTarget)) setIsFocused(false)
      }}
      {...(message && !isChoosing && rightClickProps(at =>
        threadOverlays.getState().show({ kind: 'menu', message, at })))}
      {...choosing}
    >
      {isChoosing && (
        // Beside the message, which may hold links and buttons, and named by it.
        <Pressable
          className={classes(styles.check, isChosen && styles.checked)}
          role="checkbox"
          aria-checked={isChosen}
          aria-labelledby={contentId}
        >
          {isChosen && '✓'}
        </Pressable>
      )}
      {isGroup && !mine && message && <Face email={message.sender_email} isShown={trailing} />}
      <div id={isChoosing ? contentId : undefined} className={classes(styles.column, mine && styles.mine)}>
        <MessageBubble item={item} isGroup={isGroup} isHighlighted={isHighlighted} />
      </div>
      <div className={classes(styles.side, mine && styles.mine)}>
        {(isHovered || isFocused) && !isChoosing && message && !message.deleted && <MessageHoverBar message={message} />}
      </div>
    </div>
  )
})

/**
 * The box is drawn even without an avatar, so messages higher up in a run keep the same structure
 * as the trailing one that shows the face.
 */
function Face({ email, isShown }: { email: string; isShown: boolean }) {
  const people = usePeople()
  return <div className={styles.face}>{isShown && <Avatar email={email} name={nameOf(people, email)} size={30} />}</div>
}

/**
 * "Flere valg" opens the same menu as a right click on the row, but anchored to the button.
 */
function MessageHoverBar({ message }: { message: Message }) {
  const { chat, reactions, threadOverlays } = useStores()
  return (
    <div className={styles.bar} role="toolbar" aria-label="Meldingen">
      <Pressable
        className={styles.thumb}
        aria-label="Reager med tommel opp"
        onPress={() => void reactions.toggleReaction(message.message_seq, '👍')}
      >
        👍
      </Pressable>
      <IconButton icon="reply" label="Svar på meldingen" size={30} onPress={() => chat.getState().setReplyTo(message)} />
      <IconButton
        icon="more"
        label="Flere valg for meldingen"
        size={30}
        onPress={({ anchor }) => threadOverlays.getState().show({ kind: 'menu', message, at: anchor })}
      />
    </div>
  )
}

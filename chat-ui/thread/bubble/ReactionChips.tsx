/*
 * Draws a chip for each emoji given to a message, with its count and whether the person is among
 * those who gave it. A press toggles the person's own reaction, and a long press or the menu
 * gesture opens the list of who reacted.
 */
import type { Message } from '../../../chat-core/api/types.ts'
import { hasReacted } from '../../../chat-core/chat/reactions.ts'
import { classes, Pressable } from '../../kit/index.ts'
import { useChat, useStores } from '../../stores.tsx'
import styles from './ReactionChips.module.css'

export function ReactionChips({ message }: { message: Message }) {
  const { reactions, threadOverlays } = useStores()
  const me = useChat(state => state.me)
  // An entry whose count has fallen to 0 is dropped, and if none are left the whole line goes, not
  // just its chips.
  const given = (message.reactions ?? []).filter(({ count }) => count)
  if (given.length === 0) return null
  const showWho = () => threadOverlays.getState().show({ kind: 'reactions', message })
  return (
    <div className={styles.chips}>
      {given.map(({ emoji, count }) => {
        const isMine = hasReacted(message, emoji, me)
        return (
          <Pressable
            key={emoji}
            className={classes(styles.chip, isMine && styles.mine)}
            aria-label={`${emoji} ${count}${isMine ? ', din reaksjon' : ''}`}
            hint={`Trykk for å ${isMine ? 'fjerne' : 'reagere'}. Hold inne for å se hvem.`}
            onPress={() => void reactions.toggleReaction(message.message_seq, emoji)}
            onLongPress={showWho}
            onMenu={showWho}
          >
            <span className={styles.emoji}>{emoji}</span> {count}
          </Pressable>
        )
      })}
    </div>
  )
}

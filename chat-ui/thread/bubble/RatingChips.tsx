/*
 * Draws two chips, right and wrong, under an assistant's reply in a conversation of kind 'portal',
 * with counts and the person's own verdict. A press sends or withdraws a rating through
 * `reactions`, or opens the feedback overlay. What is drawn comes from the message's own feedback,
 * so no score is kept here.
 */
import type { Message } from '../../../chat-core/api/types.ts'
import { isAssistantMessage, myFeedbackOf } from '../../../chat-core/chat/reactions.ts'
import { findRow } from '../../../chat-core/chat/rows.ts'
import { Icon } from '../../icons/index.ts'
import { classes, Pressable, Text } from '../../kit/index.ts'
import { useChat, useStores } from '../../stores.tsx'
import styles from './ReactionChips.module.css'

/**
 * `as const` keeps the scores as the literals 1 and -1, which `rate` demands.
 */
const SCORES = [
  { score: 1, icon: 'thumb-up', label: 'Riktig svar', hint: 'Merk svaret som riktig.' },
  { score: -1, icon: 'thumb-down', label: 'Feil svar', hint: 'Merk svaret som feil og si hva som ble feil.' },
] as const

/** Says whether the assistant answered a customer well. */
export function RatingChips({ message }: { message: Message }) {
  const { reactions, threadOverlays } = useStores()
  const me = useChat(state => state.me)
  // If the active conversation isn't found, the comparison is false and no chips are drawn.
  const isWithCustomer = useChat(state => findRow(state.conversations, state.activeId)?.kind === 'portal')
  if (!isWithCustomer || message.deleted || !isAssistantMessage(message)) return null
  const mine = myFeedbackOf(message, me)
  // Pressing one's own score again sends null, which withdraws it. A 1 is sent at once, while -1
  // sends nothing from here: it opens the overlay, and an earlier 1 stands meanwhile.
  const rate = (score: 1 | -1) => {
    if (mine?.score === score) void reactions.rateAssistantReply(message.message_seq, null)
    else if (score === 1) void reactions.rateAssistantReply(message.message_seq, score)
    else threadOverlays.getState().show({ kind: 'feedback', message })
  }
  return (
    <div className={styles.chips}>
      {SCORES.map(({ score, icon, label, hint }) => {
        const isMine = mine?.score === score
        // Scores 1, 1 and -1 give 2 on the first chip and 1 on the second. No feedback gives 0,
        // which is left out of both the chip and its label.
        const count = message.feedback?.filter(entry => entry.score === score).length ?? 0
        return (
          <Pressable
            key={score}
            className={classes(styles.chip, isMine && styles.mine)}
            aria-label={[label, count > 0 && `, ${count}`, isMine && ', din vurdering'].filter(Boolean).join('')}
            hint={isMine ? 'Trykk for å trekke vurderingen.' : hint}
            onPress={() => rate(score)}
          >
            <Icon name={icon} size={13} /> {count > 0 && count}
          </Pressable>
        )
      })}
      {mine?.comment && <Text lines={1} className={styles.comment}>{mine.comment}</Text>}
    </div>
  )
}

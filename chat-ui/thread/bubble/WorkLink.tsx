import type { LinkPreview, Message } from '../../../chat-core/api/types.ts'
import { TaskOrderCard } from '../../cards/TaskOrderCard.tsx'
import { TextButton } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import styles from './WorkLink.module.css'

/** A task or an order, with the way to everything that can be done with its message. */
export function WorkLink({ message, preview }: {
  message: Message
  preview: Pick<LinkPreview, 'url' | 'title' | 'description'>
}) {
  const { threadOverlays } = useStores()
  return (
    <>
      <TaskOrderCard preview={preview} />
      <TextButton
        className={styles.followUp}
        aria-label="Følg opp meldingen"
        onPress={({ anchor }) => threadOverlays.getState().show({ kind: 'menu', message, at: anchor })}
      >
        Følg opp →
      </TextButton>
    </>
  )
}

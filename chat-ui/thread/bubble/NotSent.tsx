import { Pressable } from '../../kit/index.ts'
import styles from './NotSent.module.css'

type NotSentProps = {
  /** What "Fjern" takes away. */
  name: string
  /** Left out for what can't be sent any more; `reason` tells why. */
  onRetry?: () => void
  reason?: string
  onRemove: () => void
}

/** Stands under a message or a file that didn't go, until the person tries again or gives it up. */
export function NotSent({ name, onRetry, reason, onRemove }: NotSentProps) {
  return (
    <div className={styles.line}>
      {onRetry
        ? <Pressable onPress={onRetry}>Ikke sendt — trykk for å prøve igjen</Pressable>
        : <span>{reason}</span>}
      <Pressable className={styles.remove} aria-label={`Fjern ${name}`} onPress={onRemove}>Fjern</Pressable>
    </div>
  )
}

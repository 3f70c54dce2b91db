import type { ComponentProps } from 'react'
import { PillButton } from './buttons.tsx'
import { classes } from './classes.ts'
import styles from './notes.module.css'
import { Text } from './Text.tsx'

/** In place of a list that is empty, or not here yet. */
export function EmptyText({ text, loading }: { text: string; loading?: boolean }) {
  return <p className={styles.empty}>{loading ? 'Henter…' : text}</p>
}

/** In the middle of a free place: a wait, or a text about what isn't there. */
export function Middle({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={classes(styles.middle, className)} {...rest} />
}

export type ErrorLineProps = {
  text?: string | null
  /** For lists, whose rows reach from edge to edge. */
  inset?: boolean
  /** What the button says that tries again. */
  retryLabel?: string
  /** Trying again is under way. */
  busy?: boolean
  onRetry?: () => void
}

/** What went wrong, in line with what stands around it, and a way to try again where there is one. */
export function ErrorLine({ text, inset, retryLabel = 'Prøv igjen', busy, onRetry }: ErrorLineProps) {
  if (!text) return null
  return (
    <div className={classes(styles.error, inset && styles.inset)}>
      <p role="alert">{text}</p>
      {onRetry && <PillButton small icon="refresh" label={retryLabel} aria-disabled={busy} onPress={onRetry} />}
    </div>
  )
}

export function StatTile({ value, label }: { value: string | number; label: string }) {
  return (
    <div className={styles.tile}>
      <div className={styles.figure}>{value}</div>
      <div className={styles.tileLabel}>{label}</div>
    </div>
  )
}

export function LabelValueRow({ label, value }: { label: string; value: string }) {
  return (
    <div className={styles.pair}>
      <div className={styles.tileLabel}>{label}</div>
      <Text as="div" className={styles.value}>{value}</Text>
    </div>
  )
}

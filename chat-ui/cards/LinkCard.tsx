import type { ReactNode } from 'react'
import { Icon, type IconName } from '../icons/index.ts'
import { Text } from '../kit/index.ts'
import { CardButton } from './controls.tsx'
import styles from './LinkCard.module.css'
import { CardEyebrow } from './pieces.tsx'

export type LinkCardProps = {
  icon: IconName
  /** What kind of thing it is. */
  label: string
  /** Stands at the header's right end. */
  status?: ReactNode
  /** The colour of a band along the top. */
  band?: string
  children: ReactNode
}

/** The frame of what a link in a message leads to. */
export function LinkCard({ icon, label, status, band, children }: LinkCardProps) {
  return (
    <section className={styles.card} aria-label={label} style={band ? { borderTop: `3px solid ${band}` } : undefined}>
      <header className={styles.header}>
        <span className={styles.icon}><Icon name={icon} size={20} /></span>
        <CardEyebrow text={label} />
        {status && <span className={styles.status}>{status}</span>}
      </header>
      {children}
    </section>
  )
}

/** In place of what could not be fetched. */
export function LoadFailure({ text, onRetry }: { text: string; onRetry: () => void }) {
  return (
    <>
      <Text as="p" size="secondary" tone="muted" role="alert">{text}</Text>
      <div><CardButton title="Prøv igjen" onPress={onRetry} /></div>
    </>
  )
}

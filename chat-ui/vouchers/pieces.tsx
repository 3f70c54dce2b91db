import type { ReactNode } from 'react'
import type { VoucherTone } from '../../chat-core/vouchers/texts.ts'
import { classes, Text } from '../kit/index.ts'
import styles from './pieces.module.css'
import tones from './tones.module.css'

/** Sets the tone's variables for what is inside. */
export const toneClass = (tone: VoucherTone) => tones[tone]

export function VoucherPill({ label, tone, dot }: { label: string; tone: VoucherTone; dot?: boolean }) {
  return (
    <span className={classes(styles.pill, toneClass(tone))}>
      {dot && <Dot />}
      <Text lines={1}>{label}</Text>
    </span>
  )
}

/** In the fill of the tone around it. */
export const Dot = () => <span className={styles.dot} aria-hidden />

/** A box with an edge, for what somebody should know. */
export function Banner({ tone, role, children }: { tone: VoucherTone; role?: 'alert' | 'status'; children: ReactNode }) {
  return <div role={role} className={classes(styles.banner, toneClass(tone))}>{children}</div>
}

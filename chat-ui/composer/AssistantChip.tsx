import type { ReactNode } from 'react'
import { Icon } from '../icons/index.ts'
import { ChipRow, LiveText, PillButton, Pressable, type PressableProps } from '../kit/index.ts'
import { renderProbe } from '../renderProbe.ts'
import styles from './chips.module.css'

type AssistantChipProps = Pick<PressableProps, 'aria-label' | 'disabled' | 'onPress'> & { label: string; busy?: boolean }

/** Something that the assistant can do. Keeps the focus while it waits, so that keys go on from here. */
export function AssistantChip({ label, busy, disabled, onPress, ...rest }: AssistantChipProps) {
  renderProbe('AssistantChip')
  const isWaiting = busy || disabled
  return (
    <PillButton
      small
      className={styles.chip}
      label={label}
      busy={busy}
      aria-disabled={isWaiting || undefined}
      onPress={isWaiting ? undefined : onPress}
      {...rest}
    />
  )
}

/** Chips of the assistant, in a row that scrolls sideways. */
export function AssistantChips({ children }: { children: ReactNode }) {
  return (
    <ChipRow>
      <span className={styles.sign}><Icon name="nuvra" size={16} /></span>
      {children}
    </ChipRow>
  )
}

/** Why the assistant couldn't help. A press puts it away. */
export function AssistantError({ text, onHide }: { text: string | null; onHide: () => void }) {
  return (
    <>
      <LiveText urgent hidden text={text ?? ''} />
      {text && <Pressable className={styles.error} aria-label="Skjul feilmeldingen" onPress={onHide}>{text}</Pressable>}
    </>
  )
}

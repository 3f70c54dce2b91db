import type { ReactNode } from 'react'
import styles from './chips.module.css'
import { classes } from './classes.ts'
import { Pressable, type PressableProps } from './Pressable.tsx'
import { ScrollArea } from './ScrollArea.tsx'
import { Text } from './Text.tsx'

export type FilterChipProps = Pick<PressableProps, 'onPress' | 'disabled'> & {
  'data-costly'?: boolean
  label?: string
  selected?: boolean
  count?: number
  accessibilityLabel?: string
  size?: 'sm' | 'md'
  maxWidth?: number
  /** Left out: a button that stays pressed. */
  role?: 'checkbox' | 'radio'
  /** Drawn after the label. No controls: put those beside the chip. */
  children?: ReactNode
}

/** A button with `onPress`, else a mere mark. */
export function FilterChip({
  label, selected, count, accessibilityLabel, disabled, size = 'md', maxWidth, role, onPress, children,
  'data-costly': isCostly,
}: FilterChipProps) {
  const look = {
    className: classes(styles.chip, styles[size], selected && styles.selected, disabled && styles.disabled),
    style: { maxWidth },
  }
  const content = (
    <>
      {label && <Text lines={1}>{label}</Text>}{' '}
      {count ? <span className={styles.count}>{count}</span> : null}
      {children}
    </>
  )
  if (!onPress) return <span {...look}>{content}</span>
  return (
    <Pressable
      {...look}
      aria-label={accessibilityLabel}
      role={role}
      aria-checked={role && selected}
      aria-pressed={role ? undefined : selected}
      disabled={disabled}
      data-costly={isCostly}
      onPress={onPress}
    >
      {content}
    </Pressable>
  )
}

export type OptionChipsProps<Key extends string> = {
  options: readonly { key: Key; label: string }[]
  value: Key | null
  disabled?: boolean
  onChange: (key: Key) => void
}

/** One of many, in a row that scrolls sideways. */
export function OptionChips<Key extends string>({ options, value, disabled, onChange }: OptionChipsProps<Key>) {
  return (
    <ChipRow>
      {options.map(({ key, label }) => (
        <FilterChip
          key={key}
          size="sm"
          label={label}
          selected={key === value}
          disabled={disabled}
          onPress={() => onChange(key)}
        />
      ))}
    </ChipRow>
  )
}

export function ChipRow({ children }: { children: ReactNode }) {
  return <ScrollArea horizontal className={styles.row}>{children}</ScrollArea>
}

export function LabeledChipGroup({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div role="group" aria-label={label}>
      <Text as="div" size="label" tone="faint" className={styles.groupLabel} aria-hidden>{label}</Text>
      <div className={styles.wrap}>{children}</div>
    </div>
  )
}

export type StatusTone = 'muted' | 'ok' | 'bad' | 'accent'

/** Takes its tone from servers too, so an unknown one is drawn muted. */
export function StatusPill({ label, tone = 'muted' }: { label: string; tone?: StatusTone | (string & {}) }) {
  const known = tone === 'ok' || tone === 'bad' || tone === 'accent' ? tone : 'muted'
  return <span className={classes(styles.status, styles[known])}>{label}</span>
}

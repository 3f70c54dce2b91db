import { Icon } from '../icons/Icon.tsx'
import type { IconName } from '../icons/glyphs.ts'
import styles from './buttons.module.css'
import { classes } from './classes.ts'
import { Pressable, type PressableProps } from './Pressable.tsx'
import { Spinner } from './Spinner.tsx'
import { Text } from './Text.tsx'

export type PrimaryPillButtonProps = Omit<PressableProps, 'children'> & { label: string; busy?: boolean; small?: boolean }

/** The one thing to do on a screen. With `type="submit"` it sends the form around it. */
export function PrimaryPillButton({ label, busy, small, disabled, className, ...rest }: PrimaryPillButtonProps) {
  return (
    <Pressable
      className={classes(styles.pill, styles.primary, small && styles.small, className)}
      aria-label={busy ? label : undefined}
      aria-busy={busy || undefined}
      disabled={disabled || busy}
      {...rest}
    >
      <Text lines={1}>{busy ? 'Vent …' : label}</Text>
    </Pressable>
  )
}

export type PillButtonProps = Omit<PressableProps, 'children'> & {
  label: string
  accessibilityLabel?: string
  icon?: IconName
  tone?: 'danger'
  /** Filled with its tone: the answer to a question. */
  filled?: boolean
  /** In rows, and where several stand close together. */
  small?: boolean
  /** Turns while what it began goes on. */
  busy?: boolean
}

export function PillButton({
  label, accessibilityLabel, icon, tone, filled, small, busy, className, ...rest
}: PillButtonProps) {
  return (
    <Pressable
      className={classes(
        styles.pill, styles.outlined, tone && styles[tone], filled && styles.filled, small && styles.small, className,
      )}
      aria-label={accessibilityLabel}
      aria-busy={busy || undefined}
      {...rest}
    >
      {busy ? <Spinner size={14} /> : icon && <Icon name={icon} size={14} />}
      <Text lines={1}>{label}</Text>
    </Pressable>
  )
}

/** Words that can be pressed, in a line or below a text. */
export function TextButton({ className, ...rest }: PressableProps) {
  return <Pressable className={classes(styles.words, className)} {...rest} />
}

export type IconButtonProps = Omit<PressableProps, 'children'> & {
  icon: IconName
  /** What the button does; also shown when the pointer rests on it. */
  label: string
  /** Of the round button; the icon takes about half. */
  size?: number
  iconSize?: number
  selected?: boolean
  /** Turns while what it began goes on. */
  busy?: boolean
}

export function IconButton({
  icon, label, size = 36, iconSize = Math.round(size * 0.55), selected, busy, className, style, ...rest
}: IconButtonProps) {
  return (
    <Pressable
      className={classes(styles.round, selected && styles.selected, className)}
      aria-label={label}
      aria-pressed={selected}
      aria-busy={busy || undefined}
      title={label}
      style={{ width: size, height: size, ...style }}
      {...rest}
    >
      {busy ? <Spinner size={iconSize} /> : <Icon name={icon} size={iconSize} />}
    </Pressable>
  )
}

/** Begins something new, from the lower right corner of a list. Words beside the icon make it longer. */
export function FloatingButton({ icon, label, words, ...rest }: Omit<PressableProps, 'children'> & {
  icon: IconName
  label: string
  words?: string | false
}) {
  return (
    <Pressable data-floats className={styles.floating} aria-label={label} title={words ? undefined : label} {...rest}>
      <Icon name={icon} size={24} />
      {words}
    </Pressable>
  )
}

/** Opens the drawer, from the top bars of narrow windows and of the business screens. */
export function MenuButton({ onPress }: Pick<PressableProps, 'onPress'>) {
  return <IconButton icon="menu" label="Meny" size={40} iconSize={24} style={{ marginLeft: -8 }} onPress={onPress} />
}

/** What every section of the settings is made of: cards with rows. A row tells by itself when its change failed. */
import { useState, type ReactNode } from 'react'
import { errorText } from '../../chat-core/api/errorText.ts'
import { failureTeller } from '../../chat-core/chat/failureTeller.ts'
import { classes, Pressable, Switch, Text } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { useToldHere } from '../useToldHere.ts'
import styles from './rows.module.css'

export function SettingsCard({ title, padded, children }: { title?: string; padded?: boolean; children: ReactNode }) {
  return (
    <section className={classes(styles.card, padded && styles.padded)} aria-label={title}>
      {title && <Text as="h3" size="label" tone="faint" className={styles.cardTitle}>{title}</Text>}
      {children}
    </section>
  )
}

/** Explains the cards above it. */
export function SettingsFootnote({ children }: { children: ReactNode }) {
  return <p className={styles.footnote}>{children}</p>
}

/** Says which machine a choice is for. */
export function SettingsTag({ tag }: { tag?: string }) {
  return tag ? <span className={styles.tag}>{tag}</span> : null
}

type LabelProps = { label: string; hint?: string; tag?: string }

/** `live`: the hint tells a state, and is read out when it changes. */
export function SettingsLabel({ label, hint, tag, live }: LabelProps & { live?: boolean }) {
  return (
    <span className={styles.label}>
      <span>{label}<SettingsTag tag={tag} /></span>
      {hint && <Text size="secondary" tone="muted" role={live ? 'status' : undefined}>{hint}</Text>}
    </span>
  )
}

/** Stays in the page while it is empty, so that a screen reader hears it change. */
export function RowError({ text }: { text: string }) {
  return <p className={styles.error} role="status">{text}</p>
}

/** Runs what a row changes, and answers the text of its last failure. `about` names it to whoever has closed the settings. */
export function useRowAction(about: string, failed = 'Kunne ikke lagre. Prøv igjen.') {
  const { chat, notices } = useStores()
  const place = `setting ${about}`
  useToldHere(place)
  const [error, setError] = useState('')
  const run = async (action: () => unknown) => {
    setError('')
    const tellFailure = failureTeller(chat, notices, place)
    try {
      await action()
    } catch (failure) {
      const text = errorText(failure, failed)
      setError(text)
      tellFailure(about, text)
    }
  }
  return { error, run }
}

export type SettingsNavRowProps = LabelProps & {
  value?: string
  danger?: boolean
  error?: string
  expanded?: boolean
  /** Without it the row only tells something. */
  onPress?: () => void
}

export function SettingsNavRow({ label, hint, tag, value, danger, error = '', expanded, onPress }: SettingsNavRowProps) {
  const content = (
    <>
      <SettingsLabel {...{ label, hint, tag }} />
      {value && <Text lines={1} tone="muted" className={styles.value}>{value}</Text>}
      {onPress && <span aria-hidden className={styles.chevron}>›</span>}
    </>
  )
  return (
    <div className={styles.row}>
      {onPress ? (
        <Pressable
          className={classes(styles.press, danger && styles.danger)}
          aria-label={label}
          aria-expanded={expanded}
          hint={[hint, value].filter(Boolean).join(' · ') || undefined}
          onPress={onPress}
        >
          {content}
        </Pressable>
      ) : (
        <div className={styles.press}>{content}</div>
      )}
      <RowError text={error} />
    </div>
  )
}

export type SettingsToggleRowProps = LabelProps & {
  accessibilityLabel?: string
  value: boolean
  disabled?: boolean
  /** May reject with a text for the person. The row always shows `value`. */
  onChange: (on: boolean) => unknown
}

export function SettingsToggleRow({
  label, accessibilityLabel = label, hint, tag, value, disabled, onChange,
}: SettingsToggleRowProps) {
  const { error, run } = useRowAction(label)
  return (
    <div className={classes(styles.row, styles.across)}>
      <Switch
        label={label}
        aria-label={accessibilityLabel}
        description={hint}
        mark={<SettingsTag tag={tag} />}
        checked={value}
        disabled={disabled}
        onChange={on => void run(() => onChange(on))}
      />
      <RowError text={error} />
    </div>
  )
}

export type SettingsChoiceRowProps<Value> = LabelProps & {
  value: Value
  choices: readonly { value: Value; label: string }[]
  /** Each choice is called by its own name alone. */
  shortNames?: boolean
  live?: boolean
  disabled?: boolean
  /** Whether a choice can be made anew while it holds. */
  canRenew?: (value: Value) => boolean
  /** Like the one of `SettingsToggleRow`. */
  onChange: (value: Value) => unknown
}

/** One of a few, side by side. */
export function SettingsChoiceRow<Value extends string | number>({
  label, hint, tag, value, choices, shortNames, live, disabled, canRenew, onChange,
}: SettingsChoiceRowProps<Value>) {
  const { error, run } = useRowAction(label)
  return (
    <fieldset
      role="radiogroup"
      className={classes(styles.row, styles.across, styles.choice)}
      aria-label={label}
      disabled={disabled}
    >
      <SettingsLabel {...{ label, hint, tag, live }} />
      <div className={styles.pills}>
        {choices.map(choice => (
          <label key={choice.value} className={styles.pill}>
            <input
              type="radio"
              className={styles.radio}
              name={label}
              aria-label={shortNames ? choice.label : `${label}: ${choice.label}`}
              checked={choice.value === value}
              onChange={() => void run(() => onChange(choice.value))}
              // The engine tells of no change then.
              onClick={() => void (choice.value === value && canRenew?.(value) && run(() => onChange(value)))}
            />
            {choice.label}
          </label>
        ))}
      </div>
      <RowError text={error} />
    </fieldset>
  )
}

/*
 * Draws native radio buttons whose choice belongs to the owner. A pick only calls onChange with
 * the key, and the mark moves once the owner passes that key back as value.
 */
import { useId } from 'react'
import styles from './RadioGroup.module.css'
import { Text } from './Text.tsx'

/**
 * The key has to be unique within the options: it identifies the row to React and is what value is
 * compared with.
 */
export type RadioOption<Key extends string> = { key: Key; label: string; description?: string; disabled?: boolean }

export type RadioGroupProps<Key extends string> = {
  label: string
  options: readonly RadioOption<Key>[]
  /**
   * Null leaves every button unmarked.
   */
  value: Key | null
  onChange: (key: Key) => void
}

export function RadioGroup<Key extends string>({ label, options, value, onChange }: RadioGroupProps<Key>) {
  // The browser groups radio buttons by name, so two groups with the same one would share a single
  // choice.
  const name = useId()
  return (
    <fieldset role="radiogroup" className={styles.group} aria-label={label}>
      <legend className={styles.legend}>{label}</legend>
      {options.map(option => (
        <label key={option.key} className={styles.row}>
          <input
            type="radio"
            className={styles.radio}
            name={name}
            checked={option.key === value}
            disabled={option.disabled}
            onChange={() => onChange(option.key)}
          />
          <span className={styles.texts}>
            <span>{option.label}</span>
            {option.description && <Text size="secondary" tone="muted">{option.description}</Text>}
          </span>
        </label>
      ))}
    </fieldset>
  )
}

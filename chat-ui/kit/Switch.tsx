import type { ComponentProps, ReactNode } from 'react'
import styles from './Switch.module.css'
import { Text } from './Text.tsx'

export type SwitchProps = Omit<ComponentProps<'input'>, 'onChange' | 'checked'> & {
  label: string
  description?: string
  /** Stands beside the label. */
  mark?: ReactNode
  checked: boolean
  onChange: (on: boolean) => void
}

/** A setting that takes hold at once. The whole row can be pressed. */
export function Switch({ label, description, mark, checked, onChange, ...rest }: SwitchProps) {
  return (
    <label className={styles.row}>
      <span className={styles.texts}>
        <span>{label}{mark}</span>
        {description && <Text size="secondary" tone="muted">{description}</Text>}
      </span>
      <input
        type="checkbox"
        role="switch"
        className={styles.switch}
        aria-label={label}
        aria-description={description}
        checked={checked}
        onChange={event => onChange(event.target.checked)}
        {...rest}
      />
    </label>
  )
}

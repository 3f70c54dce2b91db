import { useId, type ComponentProps, type ReactNode } from 'react'
import { Icon } from '../icons/Icon.tsx'
import type { IconName } from '../icons/glyphs.ts'
import { classes } from './classes.ts'
import styles from './TextField.module.css'

/** Unless `autoComplete` says otherwise, the engine keeps nothing of what is written in a field. */
type FieldProps = {
  /** Stands above the field. A field without one needs an `aria-label`. */
  label?: string
  hint?: string
  /** Takes the hint's place and marks the field. */
  error?: string | null
  icon?: IconName
  /** Stands at the field's end: a button that clears it, a unit. */
  trailing?: ReactNode
  onChange?: (text: string) => void
}

export type TextFieldProps = FieldProps & Omit<ComponentProps<'input'>, 'onChange' | 'children'>

export function TextField({ label, hint, error, icon, trailing, onChange, className, ...rest }: TextFieldProps) {
  const id = useId()
  return (
    <Field {...{ id, label, hint, error, icon, trailing, className }}>
      <input
        type="text"
        autoComplete="off"
        {...describe(id, hint, error)}
        onChange={event => onChange?.(event.target.value)}
        {...rest}
        id={id}
        className={styles.input}
      />
    </Field>
  )
}

export type TextAreaProps = FieldProps & Omit<ComponentProps<'textarea'>, 'onChange' | 'children'> & {
  /** Grows with its text up to so many lines, then scrolls. */
  maxLines?: number
}

export function TextArea({
  label, hint, error, icon, trailing, onChange, className, maxLines = 8, rows = 2, ...rest
}: TextAreaProps) {
  const id = useId()
  return (
    <Field {...{ id, label, hint, error, icon, trailing, className }}>
      <textarea
        autoComplete="off"
        {...describe(id, hint, error)}
        rows={rows}
        onChange={event => onChange?.(event.target.value)}
        {...rest}
        id={id}
        className={classes(styles.input, styles.area)}
        style={{ minHeight: `calc(${rows}lh + 18px)`, maxHeight: `calc(${maxLines}lh + 18px)` }}
      />
    </Field>
  )
}

function Field({ id, label, hint, error, icon, trailing, className, children }: FieldProps & {
  id: string
  className?: string
  children: ReactNode
}) {
  return (
    <div className={classes(styles.field, className)}>
      {label && (
        <label htmlFor={id} className={styles.label}>
          {label}
        </label>
      )}
      <div className={classes(styles.box, error && styles.invalid)}>
        {icon && <Icon name={icon} size={16} />}
        {children}
        {trailing}
      </div>
      {(error || hint) && (
        <p id={`${id}-note`} className={classes(styles.note, error && styles.error)} role={error ? 'alert' : undefined}>
          {error || hint}
        </p>
      )}
    </div>
  )
}

function describe(id: string, hint: string | undefined, error: string | null | undefined) {
  return { 'aria-invalid': error ? true : undefined, 'aria-describedby': error || hint ? `${id}-note` : undefined }
}

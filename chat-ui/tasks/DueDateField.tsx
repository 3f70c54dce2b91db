import type { SyntheticEvent } from 'react'
import { isValidDueDate } from '../../chat-core/api/tasks.ts'
import { TextButton, TextField } from '../kit/index.ts'

/** A day that was begun and isn't one yet. The engine's field answers nothing for it, as if it were empty. */
const UNFINISHED = '?'

export function DueDateField({ value, error, disabled, onChange }: {
  value: string
  error: string | null
  disabled: boolean
  onChange: (day: string) => void
}) {
  const read = ({ currentTarget: field }: SyntheticEvent<HTMLInputElement>) =>
    onChange(field.validity.badInput ? UNFINISHED : field.value)
  return (
    <TextField
      type="date"
      label="Frist · valgfritt"
      aria-label="Frist"
      max="9999-12-31"
      error={error}
      disabled={disabled}
      value={isValidDueDate(value) ? value : ''}
      onChange={onChange}
      // Parts of a date are no change. They count once the person goes on.
      onBlur={read}
      onKeyDown={event => event.key === 'Enter' && read(event)}
      trailing={value && isValidDueDate(value) && (
        <TextButton aria-label="Fjern frist" disabled={disabled} onPress={() => onChange('')}>
          Fjern
        </TextButton>
      )}
    />
  )
}

import { useState, type SyntheticEvent } from 'react'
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
  /** The year 2027 is 2, 20 and 202 before that. */
  const [isBeingTyped, setBeingTyped] = useState(false)
  const read = ({ currentTarget: field }: SyntheticEvent<HTMLInputElement>) => {
    setBeingTyped(false)
    onChange(field.validity.badInput ? UNFINISHED : field.value)
  }
  return (
    <TextField
      type="date"
      label="Frist · valgfritt"
      aria-label="Frist"
      max="9999-12-31"
      error={isBeingTyped ? null : error}
      disabled={disabled}
      value={value === UNFINISHED ? '' : value}
      onChange={day => {
        setBeingTyped(true)
        onChange(day)
      }}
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

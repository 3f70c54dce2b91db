import { useState } from 'react'
import { Row, TextField } from '../kit/index.ts'
import { ChoiceChip } from './controls.tsx'
import { CardEyebrow } from './pieces.tsx'

/** `picked`: null when the person writes a reason of their own. */
export type Reason = { picked: string | null; written: string }

export const firstOf = (reasons: readonly string[]): Reason => ({ picked: reasons[0] ?? null, written: '' })
export const reasonText = ({ picked, written }: Reason) => (picked ?? written).trim()

export type ReasonFieldProps = {
  reasons: readonly string[]
  value: Reason
  onChange: (reason: Reason) => void
  disabled?: boolean
  /** Names the field for a reason of one's own. */
  label?: string
}

/** Why somebody does what they do: one of the usual reasons, or their own words. */
export function ReasonField({ reasons, value, onChange, disabled, label = 'Begrunnelse' }: ReasonFieldProps) {
  const { picked, written } = value
  /** Once somebody has chosen to write. A card that only comes into sight takes no focus. */
  const [isChosen, setIsChosen] = useState(false)
  const choose = (reason: string | null) => {
    setIsChosen(true)
    onChange({ picked: reason, written: '' })
  }
  return (
    <>
      <CardEyebrow text="Begrunnelse — påkrevd" />
      <Row wrap gap="sm">
        {reasons.map(reason => (
          <ChoiceChip
            key={reason}
            title={reason}
            selected={picked === reason}
            disabled={disabled}
            onPress={() => choose(reason)}
          />
        ))}
        <ChoiceChip title="Annet" selected={picked === null} disabled={disabled} onPress={() => choose(null)} />
      </Row>
      {picked === null && (
        <TextField
          aria-label={label}
          placeholder="Skriv begrunnelsen …"
          value={written}
          readOnly={disabled}
          autoFocus={isChosen}
          onChange={text => onChange({ picked: null, written: text })}
        />
      )}
    </>
  )
}

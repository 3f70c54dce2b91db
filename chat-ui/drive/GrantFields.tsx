/*
 * Two controlled inputs, an address and a role, that describe one access to be given. They hold no
 * state: a change hands the owner a whole new value with the other half copied over, and the owner
 * decides when to submit it.
 */
import type { DriveRole } from '../../chat-core/api/driveRecords.ts'
import { driveRoleOptions } from '../../chat-core/drive/spaces.ts'
import { OptionChips, TextField } from '../kit/index.ts'

export type NewAccess = { email: string; role: DriveRole }
/**
 * Where an owner's state begins.
 */
export const noAccess: NewAccess = { email: '', role: 'reader' }

/** Who is to get access, and to do what. */
export function GrantFields({ value, onChange, autoFocus }: {
  value: NewAccess
  onChange: (value: NewAccess) => void
  autoFocus?: boolean
}) {
  return (
    <>
      <TextField
        label="E-postadresse"
        type="email"
        placeholder="navn@firma.no"
        autoFocus={autoFocus}
        autoCapitalize="off"
        autoCorrect="off"
        value={value.email}
        onChange={email => onChange({ ...value, email })}
      />
      <OptionChips options={driveRoleOptions} value={value.role} onChange={role => onChange({ ...value, role })} />
    </>
  )
}

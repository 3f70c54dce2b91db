/*
 * Asks for a name and a kind and creates a room from them. The text and the choice live here,
 * while progress and failure come from the drive store.
 */
import { useState } from 'react'
import { newRoomKinds, roomKindHints, type NewSpaceKind } from '../../chat-core/drive/spaces.ts'
import { DialogForm, OptionChips, Sheet, Text, TextField } from '../kit/index.ts'
import { useDrive, useStores } from '../stores.tsx'

export function NewRoomDialog({ onClose }: { onClose: () => void }) {
  const { drive, driveViews } = useStores()
  const busy = useDrive(state => state.busy)
  const error = useDrive(state => state.actionError)
  const [name, setName] = useState('')
  const [kind, setKind] = useState<NewSpaceKind>('personal')
  const create = async () => {
    // On failure the dialog stays open with what was typed, and actionError is shown in the form.
    // The name is trimmed here just as in the check that disables the button, so blanks alone
    // never make a room.
    if (!(await drive.getState().createSpace({ name: name.trim(), kind }))) return
    driveViews.getState().close()
    onClose()
  }
  return (
    <Sheet dialog role="dialog" title="Nytt rom" accessibilityLabel="Nytt rom i Filer" onClose={onClose}>
      <DialogForm
        confirm="Opprett"
        busy={busy}
        disabled={!name.trim()}
        error={error}
        onConfirm={() => void create()}
        onClose={onClose}
      >
        <TextField label="Navn" autoFocus autoCorrect="off" autoComplete="off" value={name} onChange={setName} />
        <OptionChips options={newRoomKinds} value={kind} onChange={setKind} />
        <Text as="p" size="meta" tone="muted">{roomKindHints[kind]}</Text>
      </DialogForm>
    </Sheet>
  )
}

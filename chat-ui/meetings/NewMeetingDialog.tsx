import { useState } from 'react'
import { DialogForm, Sheet, TextField } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { useGuardedRun } from '../useGuardedRun.ts'

export function NewMeetingDialog({ onJoin, onClose }: { onJoin: (code: string) => void; onClose: () => void }) {
  const { meetings } = useStores()
  const [title, setTitle] = useState('')
  const { busy, error, run } = useGuardedRun('')
  const close = () => {
    if (!busy) onClose()
  }
  const create = () =>
    run(async isCurrent => {
      const room = await meetings.getState().create({ title: title.trim() || 'Møte' }).catch((cause: unknown) => {
        throw new Error('Kunne ikke opprette møtet. Prøv igjen.', { cause })
      })
      if (!isCurrent()) return
      onClose()
      onJoin(room.join_code)
    })
  return (
    <Sheet dialog role="dialog" title="Nytt møte" onClose={close}>
      <DialogForm
        confirm={busy ? 'Oppretter…' : 'Start møtet'}
        disabled={busy}
        error={error}
        onConfirm={() => void create()}
        onClose={close}
      >
        <TextField aria-label="Tittel på møtet" placeholder="Hva handler møtet om?" autoFocus value={title} onChange={setTitle} />
      </DialogForm>
    </Sheet>
  )
}

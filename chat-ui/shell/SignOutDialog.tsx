/*
 * Asks before signing out and names what would be lost, with only the sentences that apply.
 */
import { useState } from 'react'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { ConfirmDialog } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { countUnsent, leaveAccount } from './signOut.ts'

export function SignOutDialog({ isWriting, onClose }: OverlayProps<'signOut'>) {
  const stores = useStores()
  // Counted once, when the dialog opens, so the text doesn't change while somebody reads it. At 0,
  // neither sentence about messages appears.
  const [unsent] = useState(() => countUnsent(stores))
  return (
    <ConfirmDialog
      title="Logge ut?"
      message={[
        unsent === 1 && '1 melding er ikke sendt ennå. Den går tapt når du logger ut.',
        unsent > 1 && `${unsent} meldinger er ikke sendt ennå. De går tapt når du logger ut.`,
        isWriting && 'Det du har begynt å skrive ellers i appen, går tapt når du logger ut.',
      ].filter(Boolean).join(' ')}
      confirmLabel="Logg ut"
      onConfirm={() => leaveAccount(stores)}
      onClose={onClose}
    />
  )
}

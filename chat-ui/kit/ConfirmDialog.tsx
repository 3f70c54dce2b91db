/*
 * Builds a yes-or-no question on a Sheet, with a heading, an optional message and two buttons.
 * DiscardDialog fills in fixed texts and passes its callbacks on to ConfirmDialog. No state is
 * kept here: the owner mounts the dialog to ask, and has to take it away in onClose.
 */
import styles from './ConfirmDialog.module.css'
import { PillButton } from './buttons.tsx'
import { Sheet } from './Sheet.tsx'
import { Text } from './Text.tsx'

export type ConfirmDialogProps = {
  title: string
  message?: string
  confirmLabel: string
  onConfirm: () => void
  onClose: () => void
}

/** Asks before a half-written text goes. */
export function DiscardDialog({ onDiscard, onClose }: { onDiscard: () => void; onClose: () => void }) {
  return (
    <ConfirmDialog
      title="Forkaste det du har skrevet?"
      message="Det er ikke lagret."
      confirmLabel="Forkast"
      onConfirm={onDiscard}
      onClose={onClose}
    />
  )
}

/** Asks before something that can't be undone. */
export function ConfirmDialog({ title, message, confirmLabel, onConfirm, onClose }: ConfirmDialogProps) {
  return (
    <Sheet dialog role="dialog" accessibilityLabel={title} onClose={onClose}>
      <Text as="h2" size="sectionTitle">{title}</Text>
      {message && <Text as="p" tone="muted" className={styles.message}>{message}</Text>}
      <div className={styles.buttons}>
        {/* Has the focus, so that a second Enter destroys nothing. */}
        <PillButton label="Avbryt" autoFocus onPress={onClose} />
        <PillButton
          label={confirmLabel}
          tone="danger"
          filled
          onPress={() => {
            // A confirmation calls both, this one first, so onClose alone doesn't mean that
            // somebody cancelled. Nothing is awaited: work that onConfirm starts may still be
            // going on when the dialog closes.
            onConfirm()
            onClose()
          }}
        />
      </div>
    </Sheet>
  )
}

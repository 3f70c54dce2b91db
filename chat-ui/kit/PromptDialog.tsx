import { useState, type ReactNode } from 'react'
import { PillButton, PrimaryPillButton } from './buttons.tsx'
import styles from './PromptDialog.module.css'
import { ErrorLine } from './notes.tsx'
import { Sheet } from './Sheet.tsx'
import { TextField } from './TextField.tsx'

export type PromptDialogProps = {
  title: string
  /** Stands above the field. */
  label: string
  confirm: string
  initial?: string
  error?: string | null
  busy?: boolean
  /** Gets the text without the blanks around it. The owner takes the dialog away when it worked. */
  onSubmit: (text: string) => void
  onClose: () => void
}

/** Asks for one line of text. */
export function PromptDialog({ title, label, confirm, initial = '', error, busy, onSubmit, onClose }: PromptDialogProps) {
  const [text, setText] = useState(initial)
  const answer = text.trim()
  return (
    <Sheet dialog role="dialog" title={title} onClose={onClose}>
      <DialogForm confirm={confirm} busy={busy} disabled={!answer} error={error} onConfirm={() => onSubmit(answer)} onClose={onClose}>
        <TextField
          label={label}
          autoFocus
          autoCorrect="off"
          autoComplete="off"
          readOnly={busy}
          value={text}
          onChange={setText}
          onFocus={event => event.target.select()}
        />
      </DialogForm>
    </Sheet>
  )
}

export type DialogFormProps = {
  confirm: string
  onConfirm: () => void
  onClose: () => void
  busy?: boolean
  disabled?: boolean
  error?: string | null
  children: ReactNode
}

/** The fields of a dialog above "Avbryt" and what it is about. Enter in a field confirms. */
export function DialogForm({ confirm, onConfirm, onClose, busy, disabled, error, children }: DialogFormProps) {
  return (
    <form
      className={styles.form}
      onSubmit={event => {
        event.preventDefault()
        if (!busy && !disabled) onConfirm()
      }}
    >
      {children}
      <ErrorLine text={error} />
      <div className={styles.buttons}>
        <PillButton label="Avbryt" onPress={onClose} />
        <PrimaryPillButton type="submit" label={confirm} busy={busy} disabled={disabled} />
      </div>
    </form>
  )
}

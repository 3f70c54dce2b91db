/*
 * Frames a question as a form: title, note, the caller's own fields, an error line and two
 * buttons. It holds no state, so the caller says when it is busy and what went wrong.
 */
import type { ReactNode } from 'react'
import { ErrorLine, Row } from '../kit/index.ts'
import { CardButton, type CardButtonProps } from './controls.tsx'
import styles from './CardStep.module.css'

export type CardStepProps = {
  title: string
  /** What it will do. */
  note?: string
  children?: ReactNode
  error?: string | null
  submit: { title: string; kind?: CardButtonProps['kind'] }
  /**
   * While true, both buttons are disabled, so a call under way can't be cancelled from here
   * either.
   */
  isBusy: boolean
  onSubmit: () => void
  cancelTitle?: string
  onCancel: () => void
}

/** What a card asks before it does something. */
export function CardStep({
  title, note, children, error, submit, isBusy, onSubmit, cancelTitle = 'Avbryt', onCancel,
}: CardStepProps) {
  return (
    <form
      className={styles.step}
      aria-label={title}
      onSubmit={event => {
        // Without this, the browser would send the form itself and load the page anew.
        event.preventDefault()
        // Keeps a second submit from starting while the first still runs.
        if (!isBusy) onSubmit()
      }}
    >
      <div className={styles.title}>{title}</div>
      {note && <p className={styles.note}>{note}</p>}
      {children}
      <ErrorLine text={error} />
      <Row wrap gap="sm">
        <CardButton type="submit" title={submit.title} kind={submit.kind ?? 'primary'} data-costly disabled={isBusy} grow />
        <CardButton title={cancelTitle} disabled={isBusy} onPress={onCancel} />
      </Row>
    </form>
  )
}

import { UndoToast } from '../kit/index.ts'
import { useMail } from '../stores.tsx'
import styles from './mail.module.css'

/** What was just done, and the way back. */
export function MailSnackbar({ hasButton }: {
  /** The list has a round button at its foot. */
  hasButton: boolean
}) {
  const notice = useMail(state => state.notice)
  return (
    <UndoToast
      text={notice?.message ?? ''}
      label="ANGRE"
      className={hasButton ? styles.above : styles.notice}
      onUndo={notice?.undo && (() => void notice.undo?.())}
    />
  )
}

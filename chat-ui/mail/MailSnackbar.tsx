import { UndoToast } from '../kit/index.ts'
import { useMail } from '../stores.tsx'
import styles from './mail.module.css'

/** What was just done, and the way back. */
export function MailSnackbar({ isNarrow }: { isNarrow: boolean }) {
  const notice = useMail(state => state.notice)
  return (
    <UndoToast
      text={notice?.message ?? ''}
      label="ANGRE"
      className={isNarrow && styles.above}
      onUndo={notice?.undo && (() => void notice.undo?.())}
    />
  )
}

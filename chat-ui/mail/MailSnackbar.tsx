import { classes, Pressable, Text } from '../kit/index.ts'
import { useMail } from '../stores.tsx'
import styles from './mail.module.css'

/** What was just done, and the way back. */
export function MailSnackbar({ isNarrow }: { isNarrow: boolean }) {
  const notice = useMail(state => state.notice)
  return (
    <div role="status" className={classes(styles.snackbarPlace, isNarrow && styles.above)}>
      {notice && (
        <div className={styles.snackbar}>
          <Text lines={2}>{notice.message}</Text>
          {notice.undo && (
            <Pressable className={styles.undo} aria-label="Angre" onPress={() => void notice.undo?.()}>ANGRE</Pressable>
          )}
        </div>
      )}
    </div>
  )
}

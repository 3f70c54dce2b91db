import { useStore } from 'zustand'
import type { Notice, NoticeStore } from '../../chat-core/notices/notices.ts'
import styles from './NoticeToast.module.css'
import { Pressable } from './Pressable.tsx'
import { Spinner } from './Spinner.tsx'
import { Text } from './Text.tsx'

/** The newest notice, near the bottom of the window. Mount it once. */
export function NoticeToast({ notices }: { notices: NoticeStore }) {
  const newest = useStore(notices, state => state.notices.at(-1))
  return (
    <div className={styles.layer}>
      {newest && (
        <Toast key={newest.key} notice={newest} onDismiss={() => notices.getState().dismiss(newest.key)} />
      )}
    </div>
  )
}

function Toast({ notice: { text, retrying }, onDismiss }: { notice: Notice; onDismiss: () => void }) {
  return (
    // The alert is around the button: an element has one role, and this one is both.
    <div role="alert" className={styles.alert}>
      <Pressable
        className={styles.toast}
        aria-label={retrying ? text : `${text}. Lukk`}
        aria-disabled={retrying || undefined}
        onPress={retrying ? undefined : onDismiss}
      >
        {retrying && <Spinner size={16} />}
        <Text lines={2} className={styles.text}>{text}</Text>{' '}
        {!retrying && <span className={styles.close}>Lukk</span>}
      </Pressable>
    </div>
  )
}

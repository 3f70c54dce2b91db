/*
 * Shows the last notice of a store and lets people dismiss it. A notice with unsent text gets a
 * separate button that copies the text, provided the owner passed onCopy. The store decides what
 * is shown: dismissing goes back to it by the notice's key, and the toast follows when the list
 * changes.
 */
import { useStore } from 'zustand'
import type { Notice, NoticeStore } from '../../chat-core/notices/notices.ts'
import styles from './NoticeToast.module.css'
import { Pressable } from './Pressable.tsx'
import { Spinner } from './Spinner.tsx'
import { Text } from './Text.tsx'

type CopyText = (text: string) => Promise<void>

/** The newest notice, near the bottom of the window. Mount it once. */
export function NoticeToast({ notices, onCopy }: { notices: NoticeStore; onCopy?: CopyText }) {
  // An empty list gives undefined, and only the empty layer is drawn. With A and B in the list B
  // shows, and A comes back if B leaves first.
  const newest = useStore(notices, state => state.notices.at(-1))
  return (
    <div className={styles.layer}>
      {newest && (
        <Toast key={newest.key} notice={newest} onCopy={onCopy} onDismiss={() => notices.getState().dismiss(newest.key)} />
      )}
    </div>
  )
}

type ToastProps = { notice: Notice; onCopy?: CopyText; onDismiss: () => void }

function Toast({ notice: { text, retrying, unsent }, onCopy, onDismiss }: ToastProps) {
  // Two buttons are needed here, so the toast itself can't be one. Copying dismisses the notice
  // only once the promise has resolved; after a failed copy the text is still there.
  if (unsent && onCopy) {
    return (
      <div role="alert" className={styles.alert}>
        <div className={styles.toast}>
          <Text className={styles.text}>{text}</Text>
          <Pressable className={styles.copy} onPress={() => void onCopy(unsent).then(onDismiss)}>Kopier det du skrev</Pressable>
          <Pressable className={styles.close} onPress={onDismiss}>Lukk</Pressable>
        </div>
      </div>
    )
  }
  // While retrying, a press does nothing because no handler is passed. Unlike disabled,
  // aria-disabled lets the button keep the focus.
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

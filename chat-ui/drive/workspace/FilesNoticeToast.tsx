import { useEffect } from 'react'
import { useStore } from 'zustand'
import { LiveText, Pressable } from '../../kit/index.ts'
import { useDrive, useStores } from '../../stores.tsx'
import styles from './overlays.module.css'

const shortMs = 4000
/** To reach the button takes a moment. */
const withUndoMs = 8000

/** What has just happened, with the way back. */
export function FilesNoticeToast() {
  const { driveWorkspace } = useStores()
  const notice = useStore(driveWorkspace, state => state.notice)
  const busy = useDrive(state => state.busy)
  const { dismissNotice } = driveWorkspace.getState()
  useEffect(() => {
    if (!notice) return
    const timer = setTimeout(dismissNotice, notice.undo ? withUndoMs : shortMs)
    return () => clearTimeout(timer)
  }, [notice, dismissNotice])
  return (
    <div className={styles.toasts}>
      <div className={notice ? styles.toast : undefined}>
        <LiveText text={notice?.text ?? ''} />
        {notice?.undo && (
          <Pressable
            className={styles.undo}
            disabled={busy}
            onPress={() => {
              notice.undo?.()
              dismissNotice()
            }}
          >
            Angre
          </Pressable>
        )}
      </div>
    </div>
  )
}

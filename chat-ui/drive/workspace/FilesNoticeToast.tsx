/*
 * Shows the workspace's notice in a toast and dismisses it after a while, later if it offers an
 * undo. A notice still running gets no timer, and a new notice clears the old one's timer.
 */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import { UndoToast } from '../../kit/index.ts'
import { useDrive, useStores } from '../../stores.tsx'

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
    if (!notice || notice.isRunning) return
    const timer = setTimeout(dismissNotice, notice.undo ? withUndoMs : shortMs)
    return () => clearTimeout(timer)
  }, [notice, dismissNotice])
  // Without an undo on the notice this is no function.
  const undo = notice?.undo && (() => {
    notice.undo?.()
    dismissNotice()
  })
  return <UndoToast text={notice?.text ?? ''} disabled={busy} onUndo={undo} />
}

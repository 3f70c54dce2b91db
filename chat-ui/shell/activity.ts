import { useEffect, useEffectEvent, useRef, useSyncExternalStore } from 'react'

/** Whether somebody looks: the window is visible and has the focus. */
export const useAppActive = () => useSyncExternalStore(onActivity, isActive)

const isActive = () => document.visibilityState === 'visible' && document.hasFocus()

function onActivity(changed: () => void): () => void {
  window.addEventListener('focus', changed)
  window.addEventListener('blur', changed)
  document.addEventListener('visibilitychange', changed)
  return () => {
    window.removeEventListener('focus', changed)
    window.removeEventListener('blur', changed)
    document.removeEventListener('visibilitychange', changed)
  }
}

/** Runs it whenever somebody comes back to the window. */
export function useComeBack(run: () => void): void {
  const isLookedAt = useAppActive()
  const comeBack = useEffectEvent(run)
  const was = useRef(isLookedAt)
  useEffect(() => {
    if (isLookedAt && !was.current) comeBack()
    was.current = isLookedAt
  }, [isLookedAt])
}

/** Runs it again and again while `running`. */
export function useInterval(running: boolean, ms: number, run: () => void): void {
  const tick = useEffectEvent(run)
  useEffect(() => {
    if (!running) return
    const timer = setInterval(() => tick(), ms)
    return () => clearInterval(timer)
  }, [running, ms])
}

import { useLayoutEffect, useRef, useSyncExternalStore } from 'react'

/**
 * The value, with changes held back from a press until its click has arrived. A list that sorts itself anew in between
 * takes the row away from under the pointer, and the press does nothing or meets another row.
 */
export function useStill<Value>(value: Value): Value {
  const last = useRef(value)
  const shown = useSyncExternalStore(watchPresses, () => (isPressed ? last.current : value))
  useLayoutEffect(() => {
    last.current = shown
  })
  return shown
}

let isPressed = false

function watchPresses(changed: () => void): () => void {
  const press = () => {
    isPressed = true
  }
  const release = () => {
    isPressed = false
    changed()
  }
  // The click follows the release at once, before any timer.
  const releaseSoon = () => setTimeout(release)
  window.addEventListener('pointerdown', press, true)
  window.addEventListener('pointerup', releaseSoon, true)
  // Something is being dragged, or the release goes to another window.
  window.addEventListener('pointercancel', release, true)
  window.addEventListener('blur', release)
  return () => {
    window.removeEventListener('pointerdown', press, true)
    window.removeEventListener('pointerup', releaseSoon, true)
    window.removeEventListener('pointercancel', release, true)
    window.removeEventListener('blur', release)
  }
}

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
/** Those that hear when a press is over: also a list that its click has brought. */
const lists = new Set<() => void>()

function watchPresses(changed: () => void): () => void {
  if (lists.size === 0) listen('addEventListener')
  lists.add(changed)
  return () => {
    lists.delete(changed)
    if (lists.size > 0) return
    listen('removeEventListener')
    isPressed = false
  }
}

function listen(how: 'addEventListener' | 'removeEventListener'): void {
  window[how]('pointerdown', press, true)
  window[how]('pointerup', releaseSoon, true)
  // Something is being dragged, or the release goes to another window.
  window[how]('pointercancel', release, true)
  window[how]('blur', release)
}

function press(): void {
  isPressed = true
}

/** The click follows the release at once, before any timer. */
const releaseSoon = () => void setTimeout(release)

function release(): void {
  isPressed = false
  for (const changed of lists) changed()
}

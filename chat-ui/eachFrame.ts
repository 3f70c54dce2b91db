import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { StoreApi } from 'zustand'
import { shallow } from 'zustand/shallow'

/**
 * Reads a store at most once a frame, for what costs much to draw: two hundred messages in a second are then drawn
 * sixty times. `read` answers a record; it counts as changed when one of its fields has. Keep it outside the component.
 */
export function useEachFrame<State, Fields extends object>(
  store: StoreApi<State>,
  read: (state: State) => Fields,
): Fields {
  const [fields, setFields] = useState(() => read(store.getState()))
  const shown = useRef(fields)
  useEffect(() => {
    let frame = 0
    const look = () => {
      const now = read(store.getState())
      // Even a change to the same makes React draw once more later.
      if (!shallow(shown.current, now)) setFields((shown.current = now))
    }
    const stop = store.subscribe(() => {
      frame ||= requestAnimationFrame(() => {
        frame = 0
        // Else the change would be painted a frame later.
        flushSync(look)
      })
    })
    look()
    return () => {
      stop()
      cancelAnimationFrame(frame)
    }
  }, [store, read])
  return fields
}

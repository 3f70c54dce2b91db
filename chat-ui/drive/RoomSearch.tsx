/*
 * Holds the text of the search field in a context, so that it outlives a change between the forms
 * of Files beneath it. Two delayed effects carry it on: one to the query of the drive store, one
 * to the search view when that is open.
 */
import { createContext, use, useEffect, useState, type ReactNode } from 'react'
import { useStore } from 'zustand'
import { useDrive, useStores } from '../stores.tsx'

const typingPauseMs = 300

const searchContext = createContext({ text: '', setText: (_text: string) => {} })

/** What stands in the search field, whichever form Files has in this window. */
export const useRoomSearch = () => use(searchContext)

/** Narrows the list while somebody types. Another room begins without it. */
export function RoomSearch({ children }: { children: ReactNode }) {
  const { drive, driveViews } = useStores()
  const spaceId = useDrive(state => state.spaceId)
  const query = useDrive(state => state.query)
  const viewQuery = useStore(driveViews, state => (state.view === 'search' ? state.query : null))
  const [typed, setTyped] = useState({ spaceId, text: '' })
  // Set while rendering, so React starts over before children or effects see the old room's text.
  if (typed.spaceId !== spaceId) setTyped({ spaceId, text: '' })
  const { text } = typed

  useEffect(() => {
    // Ends the circle: setQuery changes query, the effect runs again and finds both equal.
    if (text === query) return
    const pause = setTimeout(() => {
      drive.getState().setQuery(text)
      void drive.getState().refresh()
    }, typingPauseMs)
    return () => clearTimeout(pause)
  }, [drive, text, query])
  useEffect(() => {
    if (viewQuery === null || text === viewQuery) return
    // Typing on within 300 ms clears this timer, so "a" followed quickly by "ab" searches once,
    // for "ab".
    const pause = setTimeout(() => driveViews.getState().search(text), typingPauseMs)
    return () => clearTimeout(pause)
  }, [driveViews, text, viewQuery])

  // Made once, so its identity is stable; the room comes from the previous state and not from a
  // closure.
  const [setText] = useState(() => (next: string) => setTyped(({ spaceId: room }) => ({ spaceId: room, text: next })))
  return <searchContext.Provider value={{ text, setText }}>{children}</searchContext.Provider>
}

import { useEffect } from 'react'
import { useStore } from 'zustand'
import { useStores } from '../stores.tsx'

/** How the person writes and what the assistant may do. Asks again when the last try to read it failed. */
export function usePreferences() {
  const { preferences } = useStores()
  useEffect(() => {
    if (!preferences.getState().loaded) void preferences.getState().load()
  }, [preferences])
  return useStore(preferences)
}

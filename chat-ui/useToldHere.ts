import { useEffect } from 'react'
import { useStores } from './stores.tsx'

/**
 * What comes of something that was started at this place is said here. While nobody draws it, or something lies over it,
 * a notice tells it instead.
 */
export function useToldHere(place: string, isVisible = true): void {
  const { notices } = useStores()
  useEffect(() => (isVisible ? notices.getState().watch(place) : undefined), [notices, place, isVisible])
}

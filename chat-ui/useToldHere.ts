import { useEffect } from 'react'
import { useStore } from 'zustand'
import { isMeetingShown } from '../chat-core/meetings/meetingsStore.ts'
import { useStores } from './stores.tsx'

/**
 * What comes of something that was started at this place is said here. While nobody draws it, or something lies over it,
 * a notice tells it instead.
 */
export function useToldHere(place: string, isVisible = true): void {
  const { notices } = useStores()
  useEffect(() => (isVisible ? notices.getState().watch(place) : undefined), [notices, place, isVisible])
}

/**
 * Like `useToldHere`, at a place that also shows what was told while it was away: the notice goes when it opens, or when
 * the meeting ends that covered it.
 */
export function useReadHere(place: string, isVisible = true): void {
  const { meetings, notices } = useStores()
  const isSeen = !useStore(meetings, isMeetingShown) && isVisible
  useToldHere(place, isSeen)
  useEffect(() => {
    if (isSeen) notices.getState().dismiss(place)
  }, [notices, place, isSeen])
}

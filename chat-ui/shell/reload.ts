import { useEffect, useEffectEvent } from 'react'
import { askAgain } from '../../chat-core/flights.ts'
import { useChat, useStores } from '../stores.tsx'
import { useAppActive } from './activity.ts'

/**
 * Says what "Last inn på nytt" in the title bar fetches while the calling screen is shown. A rejection stands beside the
 * button, so its text is for the person.
 */
export function useReload(fetchAnew: () => unknown): void {
  const { shell } = useStores()
  const latest = useEffectEvent(fetchAnew)
  useEffect(() => shell.getState().onReload(() => latest()), [shell])
}

/**
 * Fetches again by itself what the calling screen couldn't get: when the server can be reached again, when somebody comes
 * back to the window, and now and then, since nobody notices a short outage. `hasFailed` reads that from the store, so
 * what is here stays as it is.
 */
export function useRecovery(hasFailed: () => boolean, fetchAgain: () => unknown): void {
  const { chat } = useStores()
  const isOffline = useChat(state => state.offline)
  const isLookedAt = useAppActive()
  const isMissing = useEffectEvent(hasFailed)
  const fetchNow = useEffectEvent(fetchAgain)
  useEffect(() => {
    if (isOffline || !isLookedAt) return
    return askAgain(async () => {
      if (!isMissing() || chat.getState().client.gate.isRateLimited()) return 'soon'
      await fetchNow()
      return isMissing() ? 'later' : 'soon'
    })
  }, [chat, isOffline, isLookedAt])
}

import { useEffect, useEffectEvent } from 'react'
import { useStores } from '../stores.tsx'

/**
 * Says what "Last inn på nytt" in the title bar fetches while the calling screen is shown. A rejection stands beside the
 * button, so its text is for the person.
 */
export function useReload(fetchAnew: () => unknown): void {
  const { shell } = useStores()
  const latest = useEffectEvent(fetchAnew)
  useEffect(() => shell.getState().onReload(() => latest()), [shell])
}

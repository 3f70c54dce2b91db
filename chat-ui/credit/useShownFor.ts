import { useEffect, useEffectEvent } from 'react'

/** Who only scrolls past reads nothing, and every read draws its card anew. */
const GLANCE_MS = 150

/** Calls `look` once a card has been in sight for a moment, and again for another `subject`. */
export function useShownFor(subject: string, look: () => void): void {
  const latest = useEffectEvent(look)
  useEffect(() => {
    const timer = setTimeout(() => latest(), GLANCE_MS)
    return () => clearTimeout(timer)
  }, [subject])
}

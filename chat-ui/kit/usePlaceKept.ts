import { useLayoutEffect, useState, type RefObject } from 'react'

/** How each list was left, with its place in pixels. */
const places = new Map<string, { what: string; top: number }>()

/**
 * Whoever comes back to a section finds its list where they left it, as long as it shows the same: `what` says so. Answers
 * whether it was left like this.
 */
export function usePlaceKept(scroller: RefObject<HTMLElement | null>, list: string, what: string): boolean {
  const [left] = useState(() => {
    const place = places.get(list)
    return place?.what === what ? place : null
  })
  useLayoutEffect(() => {
    if (left) scroller.current?.scrollTo(0, left.top)
  }, [scroller, left])
  useLayoutEffect(() => {
    const element = scroller.current
    if (!element) return
    // Read while it scrolls: out of the page it stands nowhere.
    const note = () => places.set(list, { what, top: element.scrollTop })
    note()
    element.addEventListener('scroll', note, { passive: true })
    return () => element.removeEventListener('scroll', note)
  }, [scroller, list, what])
  return left !== null
}

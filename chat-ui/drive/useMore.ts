import { useCallback, useEffect, type RefObject } from 'react'
import { shownList } from '../../chat-core/drive/workspace.ts'
import { useStores, type Stores } from '../stores.tsx'

/**
 * Fetches the next page when less than this much of the view is left below. Answers what to call on scrolling; it looks
 * again by itself when a page has come.
 */
export function useMore(
  scroller: RefObject<HTMLElement | null>,
  nearEnd: number,
  /** Which list it is. Stays the same. */
  listOf: (stores: Stores) => ReturnType<typeof shownList> = shownList,
): () => void {
  const stores = useStores()
  const ask = useCallback(() => {
    const { cursor, loading, loadMore, ...list } = listOf(stores)
    const isWaiting = loading || ('loadingMore' in list && list.loadingMore)
    if (!scroller.current || !cursor || isWaiting) return
    const { scrollHeight, scrollTop, clientHeight } = scroller.current
    if (scrollHeight - scrollTop - clientHeight < nearEnd * clientHeight) void loadMore()
  }, [stores, scroller, nearEnd, listOf])
  useEffect(() => {
    let frame = 0
    // Once the new rows stand in the page.
    const askSoon = () => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(ask)
    }
    const stops = [
      stores.drive.subscribe(({ loading, loadingMore }, before) => {
        if (!loading && !loadingMore && (before.loading || before.loadingMore)) askSoon()
      }),
      stores.driveViews.subscribe(({ loading }, before) => {
        if (!loading && before.loading) askSoon()
      }),
    ]
    ask()
    return () => {
      cancelAnimationFrame(frame)
      for (const stop of stops) stop()
    }
  }, [stores, ask])
  return ask
}

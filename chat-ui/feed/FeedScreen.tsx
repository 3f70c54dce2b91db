/*
 * Puts the news on the screen: the list below, the composer over it and an open post on top.
 * FeedScreen waits for the saved selection, then mounts OpenFeed anew for each adoption. OpenFeed
 * shows the feed for the followed companies, opens a post that was asked for, and ties reload and
 * recovery to the store.
 */
import { useEffect, useLayoutEffect, useMemo, type ReactNode } from 'react'
import { useStore } from 'zustand'
import { newsPlaces, placeKey } from '../../chat-core/feed/posts.ts'
import { followedCompanies } from '../../chat-core/feed/selection.ts'
import { openFeedPost } from '../../chat-core/feed/thread.ts'
import { postDraft } from '../../chat-core/feed/writing.ts'
import { ListScreen, Middle, Over, Spinner } from '../kit/index.ts'
import { useRecovery, useReload } from '../shell/reload.ts'
import { useChat, useFeed, useStores } from '../stores.tsx'
import { useToldHere } from '../useToldHere.ts'
import styles from './feed.module.css'
import { FeedList } from './FeedList.tsx'
import { PostComposer } from './PostComposer.tsx'
import { PostThread } from './PostThread.tsx'

/** The news of the companies that the person follows. `commentField` is where they write below a post. */
export function FeedScreen({ commentField }: { commentField: ReactNode }) {
  const { newsSelection } = useStores()
  const adoption = useChat(state => state.adoption)
  const isKnown = useStore(newsSelection, state => state.loaded)
  // The void matters: React would take a returned promise for a cleanup function.
  useEffect(() => void newsSelection.getState().load(), [newsSelection, adoption])
  // Until the selection is loaded, the followed companies can't be worked out from it, so the feed
  // isn't mounted yet.
  if (!isKnown) return <Middle><Spinner size={28} label="Henter Zuriruruz" /></Middle>
  return <OpenFeed key={adoption} commentField={commentField} />
}

function OpenFeed({ commentField }: { commentField: ReactNode }) {
  const { feed, feedRequests } = useStores()
  const followed = useFollowedCompanies()
  const request = useStore(feedRequests)
  // A string compares by value, so a new state with the same thread open causes no redraw. It also
  // serves as the key that gives each post its own PostThread. Null when openFeedPost finds no
  // post for the thread.
  const thread = useFeed(state => (state.thread && openFeedPost(state) ? placeKey(state.thread) : null))
  const isWriting = useFeed(state => postDraft(state) !== null)
  // As text, this changes only when the set of companies does, so the effects below don't run
  // again for a new array or another order.
  const companies = followed.toSorted().join()
  // Before the first paint, which would tell of an empty wall.
  useLayoutEffect(() => feed.getState().show(), [feed, companies])
  // Layout effects run before this kind, so the feed has been shown for these companies when the
  // request is handled.
  useEffect(() => void feed.getState().openRequested(), [feed, request, companies])
  useReload(() => {
    const { loadComments, refresh } = feed.getState()
    // Without an open thread the second entry is null, which Promise.all takes as already done.
    return Promise.all([refresh(), thread && loadComments()])
  })
  useRecovery(() => feed.getState().isIncomplete, () => feed.getState().retry())
  const isCovered = thread !== null || isWriting
  // The list counts as the place only while nothing covers it; the composer names its own place.
  useToldHere(newsPlaces.list, !isCovered)
  return (
    <ListScreen className={styles.page} list={<FeedList followed={followed} />} isCovered={isCovered}>
      {isWriting && (
        <Over className={styles.page} aria-label="Nytt innlegg" inert={thread !== null}>
          <PostComposer followed={followed} />
        </Over>
      )}
      {thread && (
        <Over key={thread} className={styles.page} aria-label="Innlegg">
          <PostThread hasCompany={followed.length > 1}>{commentField}</PostThread>
        </Over>
      )}
    </ListScreen>
  )
}

function useFollowedCompanies(): string[] {
  const { newsSelection } = useStores()
  const selection = useStore(newsSelection, state => state.selection)
  const companies = useChat(state => state.companies)
  const company = useChat(state => state.company)
  return useMemo(() => followedCompanies({ companies, company }, selection), [companies, company, selection])
}

import { createStore, type StoreApi } from 'zustand/vanilla'
import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import type { ShellStore } from '../shell/shell.ts'
import type { FeedPostLink } from './links.ts'

/** What somebody outside the feed wants to see there. The feed takes it as soon as it can show it. */
export type FeedOpenRequestState = {
  pending: FeedPostLink | null
  /** The feed itself is all that is wanted. */
  wallOnly: boolean
  /** Without a link the feed opens as it is. */
  request(link: FeedPostLink | null): void
  take(): FeedPostLink | null
  reset(): void
}

export type FeedOpenRequestStore = StoreApi<FeedOpenRequestState>

const nothing = { pending: null, wallOnly: false }

export function createFeedOpenRequestStore(chat: ChatStore): FeedOpenRequestStore {
  const store = createStore<FeedOpenRequestState>((set, get) => ({
    ...nothing,
    request: link => set({ pending: link, wallOnly: link === null }),
    take() {
      const { pending, wallOnly } = get()
      if (pending || wallOnly) set(nothing)
      return pending
    },
    reset: () => set(nothing),
  }))
  onAccountChange(chat, () => store.getState().reset())
  return store
}

/** Whoever asks for a post is led to the feed, once: a post that can't be shown yet keeps nobody there. */
export function leadToFeed({ feedRequests, shell }: { feedRequests: FeedOpenRequestStore; shell: ShellStore }): void {
  feedRequests.subscribe(({ pending, wallOnly }, before) => {
    if ((pending && pending !== before.pending) || wallOnly) shell.getState().setTab('news')
  })
}

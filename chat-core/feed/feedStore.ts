import { createStore } from 'zustand/vanilla'
import { accountId } from '../../common/account.ts'
import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatState, ChatStore } from '../chat/state.ts'
import { createFeedList } from './list.ts'
import type { FeedCore, FeedFields, FeedState, FeedStore } from './state.ts'
import { createFeedThread } from './thread.ts'
import { createFeedWriting } from './writing.ts'

const nothing: Omit<FeedFields, 'account' | 'writing'> = {
  posts: [], loading: false, error: null, cursors: null, tags: [], vocabulary: [], busy: false, thread: null,
}

type World = Pick<FeedCore, 'feedRequests' | 'feedUnread' | 'newsSelection'>

/** The news of all followed companies as one list, the open post, and what the person writes. */
export function createFeedStore(chat: ChatStore, world: World): FeedStore {
  const store = createStore<FeedState>((set, get) => {
    const core: FeedCore = { chat, get, set, ...world }
    return {
      ...nothing,
      account: openAccount(chat.getState()),
      writing: {},
      ...createFeedList(core),
      ...createFeedThread(core),
      ...createFeedWriting(core),
    }
  })
  onAccountChange(chat, () => store.setState({ ...nothing, account: openAccount(chat.getState()) }))
  // Nothing that somebody wrote stays behind when they sign out.
  chat.subscribe(({ accounts }, before) => {
    if (accounts === before.accounts) return
    const { writing } = store.getState()
    const ids = accounts.map(accountId)
    const kept = Object.entries(writing).filter(([id]) => ids.includes(id))
    if (kept.length < Object.keys(writing).length) store.setState({ writing: Object.fromEntries(kept) })
  })
  return store
}

const openAccount = ({ session }: ChatState) => (session ? accountId(session) : '')

import { createStore } from 'zustand/vanilla'
import { accountId } from '../../common/account.ts'
import { onAccountChange } from '../chat/accountChange.ts'
import { keepHalfWritten } from '../chat/halfWritten.ts'
import type { ChatState, ChatStore } from '../chat/state.ts'
import type { ChatCache } from '../storage/chatCache.ts'
import { toKeep } from './keeping.ts'
import { createFeedList } from './list.ts'
import type { FeedCore, FeedFields, FeedState, FeedStore, Writing } from './state.ts'
import { createFeedThread, noWriting } from './thread.ts'
import { createFeedWriting } from './writing.ts'

const nothing: Omit<FeedFields, 'account' | 'writing'> = {
  posts: [], loading: false, error: null, isIncomplete: false, cursors: null, tags: [], vocabulary: [], busy: false, thread: null,
}

type World = Pick<FeedCore, 'feedRequests' | 'feedUnread' | 'newsSelection' | 'notices'> & { cache: Pick<ChatCache, 'chatCacheFor'> }

/** The news of all followed companies as one list, the open post, and what the person writes. */
export function createFeedStore(chat: ChatStore, { cache, ...world }: World): FeedStore {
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
  keepHalfWritten<Writing>(chat, { cache }, {
    name: 'news',
    store,
    read: account => toKeep(store.getState().writing[account] ?? noWriting),
    restore: (account, writing) => store.setState({ writing: { ...store.getState().writing, [account]: writing } }),
  })
  return store
}

const openAccount = ({ session }: ChatState) => (session ? accountId(session) : '')

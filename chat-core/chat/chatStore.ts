import { createStore } from 'zustand/vanilla'
import { createAccounts } from './accounts.ts'
import { createDrafts } from './drafts.ts'
import { createEvents } from './events.ts'
import { createLists } from './lists.ts'
import { createOutbox } from './outbox.ts'
import type { ChatFields, ChatState, ChatStore } from './state.ts'
import { createThread } from './thread.ts'
import { createThreadMessages } from './threadMessages.ts'
import { followKeys } from './unlocking.ts'
import { createCore, type ChatWorld, type SetChat } from './world.ts'

export type { ChatState, ChatStore, DraftStore, Thread } from './state.ts'
export type { ChatWorld } from './world.ts'

/** Makes the store of one page. Everything that it needs from outside comes in `world`. */
export function createChatStore(world: ChatWorld = {}): ChatStore {
  return createStore<ChatState>()((replace, get, store) => {
    const set: SetChat = change => {
      const state = get()
      const next = typeof change === 'function' ? change(state) : change
      const hasNews = Object.entries(next).some(([field, value]) => !Object.is(value, state[field as keyof ChatState]))
      if (hasNews) replace(next)
    }
    const core = createCore(world, get)
    const drafts = createDrafts(set, get, core)
    const lists = createLists(set, get, core, { drafts })
    const messages = createThreadMessages(set, get, core)
    const outbox = createOutbox(set, get, core, { lists, messages })
    const events = createEvents(set, get, core, { lists, messages, outbox })
    const thread = createThread(set, get, core, { lists, drafts, messages, events })
    const accounts = createAccounts(set, get, core, { lists, thread, outbox, events, drafts })
    let stopFollowingKeys: (() => void) | null = null
    store.subscribe((state, before) => {
      const mayTell = state.conversations !== before.conversations && state.pending.some(entry => entry.unsure)
      if (state.pending !== before.pending || mayTell) outbox.save()
    })
    return {
      ...signedOut,
      client: core.clientFor(null),
      drafts: drafts.store,
      ...drafts.actions,
      ...lists.actions,
      ...thread.actions,
      ...outbox.actions,
      ...events.actions,
      ...accounts.actions,
      attach(storage) {
        stopFollowingKeys ??= followKeys(set, core, { drafts, outbox })
        return accounts.actions.attach(storage)
      },
      close() {
        stopFollowingKeys?.()
        stopFollowingKeys = null
        accounts.close()
      },
    }
  })
}

const signedOut: Omit<ChatFields, 'client'> = {
  status: 'starting',
  storage: null,
  session: null,
  adoption: 0,
  conversationRevision: 0,
  accounts: [],
  activeAccount: 0,
  accountUnread: [],
  adding: false,
  lapsed: null,
  me: '',
  company: '',
  companies: [],
  companiesKnown: false,
  connected: false,
  conversations: [],
  unreadTotal: 0,
  directory: [],
  activeId: null,
  openRequests: 0,
  thread: null,
  pending: [],
  error: null,
  replyTo: null,
  stale: true,
  offline: false,
}

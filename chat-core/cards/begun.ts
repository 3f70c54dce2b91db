import { createStore, type StoreApi } from 'zustand/vanilla'
import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'

/** By card and step. */
export type BegunStore = StoreApi<Readonly<Record<string, unknown>>>

/**
 * What people have begun in the cards of the open conversation, such as an open question or half a reason. In a long
 * thread a card goes as soon as it is out of sight, and finds it here when it comes back.
 */
export function createBegun(chat: ChatStore): BegunStore {
  const store: BegunStore = createStore(() => ({}))
  const forget = () => store.setState({}, true)
  onAccountChange(chat, forget)
  chat.subscribe(({ activeId }, before) => {
    if (activeId !== before.activeId) forget()
  })
  return store
}

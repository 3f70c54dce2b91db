/** Whose data is on the screen: tests for after a wait, and calls when that changes. */
import type { ChatState, ChatStore } from './state.ts'
import type { GetChat } from './world.ts'

/** Answers a test for after a wait: is the account that was open now still open? */
export function sameAccount(get: () => Pick<ChatState, 'adoption'>): () => boolean {
  const { adoption } = get()
  return () => get().adoption === adoption
}

/** The same for what belongs to the chosen company of the account. */
export function sameCompany(get: GetChat): () => boolean {
  const { company } = get()
  const isSameAccount = sameAccount(get)
  return () => isSameAccount() && get().company === company
}

/** The same for what was started in the open conversation and is meant for it. */
export function sameConversation(get: GetChat): () => boolean {
  const { activeId } = get()
  const isSameAccount = sameAccount(get)
  return () => isSameAccount() && get().activeId === activeId
}

type Account = Pick<ChatState, 'adoption' | 'session'>
type AccountOwner = { subscribe(listener: (state: Account, before: Account) => void): () => void }

/**
 * Calls back when another account opens and when the last one is gone, with the chat store already changed. Whatever
 * a store keeps of the account before must go then.
 */
export function onAccountChange(chat: AccountOwner, changed: () => void): () => void {
  return chat.subscribe((state, before) => {
    if (isOtherAccount(state, before)) changed()
  })
}

/**
 * Calls back like `onAccountChange`, and when another company is chosen. `company` is empty while there is none to ask
 * for: an account may open before its companies are known.
 */
export function onCompanyChange(chat: ChatStore, changed: (company: string) => void): () => void {
  return chat.subscribe((state, before) => {
    if (state.company !== before.company || isOtherAccount(state, before)) changed(state.company)
  })
}

// Ending the store counts as an adoption too, and changes nothing else.
const isOtherAccount = (state: Account, before: Account) =>
  state.adoption !== before.adoption && state.session !== before.session

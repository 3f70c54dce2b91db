/** Whose data is on the screen: tests for after a wait, and calls when that changes. */
import { accountId } from '../../common/account.ts'
import type { Session } from '../api/types.ts'
import type { ChatState, ChatStore } from './state.ts'
import type { GetChat } from './world.ts'

type AccountList = {
  getState(): Pick<ChatState, 'accounts' | 'session' | 'switchAccount'>
  subscribe(listener: () => void): () => void
}

/**
 * Opens the account to which something belongs that the person chose. It doesn't wait for the account's lists: shown that
 * late, what they chose would take them away from whatever they do by then.
 */
export function openAccount(chat: AccountList, { baseUrl, me }: Session): Promise<void> {
  const isIt = (one: Session | null) => one !== null && accountId(one) === accountId({ baseUrl, me })
  return new Promise((resolve, reject) => {
    const unsubscribe = chat.subscribe(() => isIt(chat.getState().session) && resolve())
    const { accounts, switchAccount } = chat.getState()
    switchAccount(accounts.findIndex(isIt)).then(resolve, reject).finally(unsubscribe)
  })
}

/**
 * The list of conversations says which company a new account opens. What lasts as long as the company is chosen, such as
 * a login elsewhere, would be lost if it began before.
 */
export const hasItsCompany = ({ companies, company, stale }: Pick<ChatState, 'companies' | 'company' | 'stale'>): boolean =>
  company !== '' || (companies.length === 0 && !stale)

/** Nobody reads in the next account's window what was sent by somebody who has signed out. */
export const isSignedIn = (chat: { getState(): Pick<ChatState, 'accounts'> }, account: string): boolean =>
  chat.getState().accounts.some(session => accountId(session) === account)

/** Answers a test for after a wait: is the account that was open now still open? */
export function sameAccount(get: () => Pick<ChatState, 'adoption'>): () => boolean {
  const { adoption } = get()
  return () => get().adoption === adoption
}

/** The same for what belongs to the chosen company of the account. */
export function sameCompany(get: () => Pick<ChatState, 'adoption' | 'company'>): () => boolean {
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

export type Loads = {
  /**
   * Answers what `fetch` brings. Answers undefined, also in place of a failure, when nobody waits for it any more: a newer
   * load has begun, or something else is open.
   */
  newest<Answer>(fetch: (isWanted: () => boolean) => Promise<Answer>): Promise<Answer | undefined>
  /** The person has changed something in it. What was asked for before may not know that, and is asked for again. */
  outdate(): void
  /** Nobody waits any more. */
  drop(): void
}

/** For a list, or anything else that is shown as it was loaded last. `same` is one of the tests above: `() => sameAccount(get)`. */
export function createLoads(same: () => () => boolean): Loads {
  let turns = 0
  let changes = 0
  return {
    async newest(fetch) {
      const turn = ++turns
      const isSame = same()
      const isWanted = () => turn === turns && isSame()
      for (;;) {
        const known = changes
        try {
          const answer = await fetch(isWanted)
          if (!isWanted()) return undefined
          if (known === changes) return answer
        } catch (error) {
          if (!isWanted()) return undefined
          throw error
        }
      }
    },
    outdate: () => void changes++,
    drop: () => void turns++,
  }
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

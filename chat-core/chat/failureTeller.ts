import { accountId } from '../../common/account.ts'
import type { NoticeStore } from '../notices/notices.ts'
import type { ChatState } from './state.ts'

/**
 * Call it when something begins that the person may leave before it fails. What an earlier try had to say goes; `key` tells
 * apart what can be tried at one `place`.
 * Answers how to tell that this one has failed: in another account nobody hears of it, and at `place` itself the screen
 * says it. `about` names it for somebody who is busy with something else by then.
 */
export function failureTeller(
  chat: { getState(): Pick<ChatState, 'session'> },
  notices: NoticeStore,
  place: string,
  key = place,
): (about: string, text: string) => void {
  const openAccount = () => {
    const { session } = chat.getState()
    return session && accountId(session)
  }
  const account = openAccount()
  notices.getState().dismiss(key)
  return (about, text) => {
    // Whoever has looked into another account and come back still wants to know.
    if (openAccount() === account) notices.getState().tell({ place, key, about, text, tone: 'error' })
  }
}

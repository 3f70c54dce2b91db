import type { ConversationRef } from '../api/types.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ComposerStore } from '../chat/composer.ts'
import type { ChatStore } from '../chat/state.ts'
import type { NoticeStore } from '../notices/notices.ts'
import type { ShellStore } from './shell.ts'

type Place = { chat: ChatStore; composer: ComposerStore; shell: ShellStore }

/**
 * Answers a test for after a wait: is the person still where they are now? Whoever has opened something else or begun to
 * write would have the rest of their sentence land in what opens late.
 */
export function samePlace({ chat, composer, shell }: Place): () => boolean {
  const isSameAccount = sameAccount(chat.getState)
  const placeNow = () => {
    const { activeId, drafts, openRequests } = chat.getState()
    const { query, tab } = shell.getState()
    return [tab, query, openRequests, activeId && drafts.getState().texts[activeId], composer.getState().editText]
  }
  const place = placeNow()
  return () => isSameAccount() && placeNow().every((value, index) => value === place[index])
}

/**
 * For what makes a conversation and then opens it: call it before the wait. Whoever has gone on stays there, and a notice
 * tells them that it is done.
 */
export function leadUnlessGone({ notices, ...place }: Place & { notices: NoticeStore }) {
  const isThere = samePlace(place)
  return async (ref: ConversationRef, done: string): Promise<void> => {
    if (isThere()) await place.chat.getState().openConversation(ref)
    else notices.getState().show({ key: `done ${ref}`, text: done, tone: 'info', retrying: false })
  }
}

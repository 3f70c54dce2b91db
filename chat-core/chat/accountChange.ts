import type { ChatStore } from './state.ts'
import type { GetChat } from './world.ts'

/** Answers a test for after a wait: is the account that was open now still open? */
export function sameAccount(get: GetChat): () => boolean {
  const { adoption } = get()
  return () => get().adoption === adoption
}

/**
 * Calls back when another account opens and when the last one is gone, with the chat store already changed. Whatever
 * a store keeps of the account before must go then.
 */
export function onAccountChange(chat: ChatStore, changed: () => void): () => void {
  return chat.subscribe(({ adoption, session }, before) => {
    // Ending the store counts as an adoption too, and changes nothing else.
    if (adoption !== before.adoption && session !== before.session) changed()
  })
}

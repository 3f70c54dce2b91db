import type { Drafts } from './drafts.ts'
import type { Outbox } from './outbox.ts'
import { withSecureRows, type ChatCore, type SetChat } from './world.ts'

/**
 * Reads everything again when the device's keys come, go or change: messages, previews and unsent texts that were
 * locked may open now. Answers how to stop.
 */
export function followKeys(set: SetChat, core: ChatCore, { drafts, outbox }: { drafts: Drafts; outbox: Outbox }) {
  return core.secure.onKeysChanged(() => {
    const keys = core.keys()
    set(({ session, pending, conversations, thread }) => {
      const messages = thread ? keys.decryptMessages(thread.conversationId, thread.messages) : []
      return {
        pending: core.cache.openSealed(session, pending),
        conversations: withSecureRows(keys, conversations),
        ...(thread && messages !== thread.messages && { thread: { ...thread, messages } }),
      }
    })
    // Also without a change here: the stored texts are sealed anew under the new keys.
    drafts.unlock()
    outbox.save()
    void outbox.actions.flushOutbox()
  })
}

import { ZeltoHttpError } from '../api/client.ts'
import { getConversation } from '../api/teamChat.ts'
import type { Conversation, ConversationRef } from '../api/types.ts'
import { moveUnsent } from '../notices/failures.ts'
import { sameAccount } from './accountChange.ts'
import type { Drafts } from './drafts.ts'
import { conversationTitle } from './titles.ts'
import { unsentPlace } from './unsent.ts'
import { followMove, type ChatCore, type GetChat, type SetChat } from './world.ts'

/** One notice a conversation, or the next one would take the words of the last. */
const REMOVED = 'removed:'

type World = {
  drafts: Drafts
  /** Fetches the full row of a conversation. Fails with the server's failure. */
  fetchRow(ref: ConversationRef): Promise<void>
}

/** Conversations that have left the lists, until it is known where to. */
export function createMissingRows(set: SetChat, get: GetChat, core: ChatCore, { drafts, fetchRow }: World) {
  const { notices } = core
  const missing = new Map<ConversationRef, Conversation>()

  /** What the person has written there and nobody got. */
  function unsentIn(row: Conversation): string {
    const messages = get().pending.filter(entry => entry.conversationId === row.conversation_id)
    return [...messages.map(entry => entry.body), drafts.textIn(row)].join('\n').trim()
  }

  /**
   * A conversation that is open or has unsent words is no longer listed: it has moved to another company, or the person
   * is out of it. Only the server knows.
   */
  async function lookFor(row: Conversation): Promise<void> {
    const { conversation_id: ref } = row
    const isSameAccount = sameAccount(get)
    const isOpen = () => get().activeId === ref
    try {
      // One that is there all the same comes back with its list, unless somebody looks at it now.
      await (isOpen() ? fetchRow(ref) : getConversation(get().client, ref))
    } catch (error) {
      // Another list may have brought it back, or have asked as well.
      if (!isSameAccount() || !missing.has(ref)) return
      const moved = followMove(core.keys(), ref, error)
      if (moved) return takeAlong(ref, moved)
      // Whoever couldn't answer is asked again after the next list.
      if (!(error instanceof ZeltoHttpError && [403, 404].includes(error.status))) return
      // Nobody sees any more that these messages were refused.
      const unsent = unsentIn(row)
      if (!isOpen() && !unsent) return
      missing.delete(ref)
      if (isOpen()) {
        get().closeConversation()
        set({ error: null })
      }
      const text = `Du er ikke lenger med i «${conversationTitle(row, get().me)}».`
      const notice = { key: REMOVED + ref, text, tone: 'info', retrying: false, unsent } as const
      // This one has what wasn't sent.
      notices.getState().dismiss(unsentPlace(ref))
      notices.getState().show(notice, unsent ? 0 : 10_000)
    }
  }

  /** What was written in a conversation follows it to its new ref, and so does whoever looks at it. */
  function takeAlong(ref: ConversationRef, moved: ConversationRef): void {
    set(({ pending }) => ({
      pending: pending.map(entry => (entry.conversationId === ref ? { ...entry, conversationId: moved } : entry)),
    }))
    moveUnsent(notices, unsentPlace(ref), unsentPlace(moved))
    if (get().activeId === ref) return void get().openConversation(moved, { movedFrom: ref })
    missing.delete(ref)
    drafts.move(ref, moved)
  }

  return {
    note(before: readonly Conversation[], now: readonly Conversation[]): void {
      const listed = new Set(now.map(row => row.conversation_id))
      for (const row of before) if (!listed.has(row.conversation_id)) missing.set(row.conversation_id, row)
      for (const ref of missing.keys()) if (listed.has(ref)) missing.delete(ref)
    },

    /** Asks where those are that somebody looks at or has written in. */
    follow(): void {
      for (const row of missing.values()) {
        if (row.conversation_id === get().activeId || unsentIn(row)) void lookFor(row)
      }
    },

    /** Another account opens. */
    reset(): void {
      missing.clear()
      const { notices: shown, dismiss } = notices.getState()
      for (const { key } of shown) if (key.startsWith(REMOVED)) dismiss(key)
    },
  }
}

import { createStore } from 'zustand/vanilla'
import { putDraft } from '../api/teamChat.ts'
import type { Conversation, ConversationRef } from '../api/types.ts'
import { isSecureConversation } from '../secure/conversations.ts'
import { changeRow, findRow } from './rows.ts'
import type { DraftActions, DraftStore } from './state.ts'
import { sameAccount, type ChatCore, type GetChat, type SetChat } from './world.ts'

const SAVE_PAUSE_MS = 800

/** Texts that are being written. Until the server has confirmed one, no answer of the server may take its place. */
export function createDrafts(set: SetChat, get: GetChat, { clock }: ChatCore) {
  const store: DraftStore = createStore(() => ({ texts: {} }))
  /** Written here and not confirmed yet; the value is the timer of the next save. */
  const unsaved = new Map<ConversationRef, unknown>()
  const savedAt = new Map<ConversationRef, number>()

  const setText = (ref: ConversationRef, text: string) => {
    if (store.getState().texts[ref] !== text) store.setState(({ texts }) => ({ texts: { ...texts, [ref]: text } }))
  }

  /** The list shows the draft of the row. */
  function showOnRow(ref: ConversationRef | null): void {
    if (!ref || !unsaved.has(ref)) return
    const text = store.getState().texts[ref]?.trim() ?? ''
    if ((findRow(get().conversations, ref)?.draft?.text ?? '') === text) return
    set(state => ({ conversations: changeRow(state.conversations, ref, () => ({ draft: text ? { text } : null })) }))
  }

  async function save(ref: ConversationRef): Promise<void> {
    showOnRow(ref)
    const { client, conversations } = get()
    const row = findRow(conversations, ref)
    // A partial row doesn't tell whether the server may see the text.
    if (!row || row.partial || isSecureConversation(row)) return
    const text = store.getState().texts[ref] ?? ''
    const isCurrent = sameAccount(get)
    try {
      await putDraft(client, ref, text.trim())
    } catch {
      // The text stays here and goes along with the next change.
      return
    }
    if (!isCurrent() || store.getState().texts[ref] !== text) return
    unsaved.delete(ref)
    savedAt.set(ref, clock.now())
  }

  const actions: DraftActions = {
    saveDraft(ref, text) {
      setText(ref, text)
      clock.clearTimeout(unsaved.get(ref))
      unsaved.set(ref, clock.setTimeout(() => void save(ref), SAVE_PAUSE_MS))
      // After a send nothing may claim that there is still a draft.
      if (!text.trim()) showOnRow(ref)
    },
    cancelDraftSave(ref) {
      showOnRow(ref)
      clock.clearTimeout(unsaved.get(ref))
      unsaved.delete(ref)
    },
  }

  return {
    actions,
    store,
    showOnRow,

    /** Puts the stored draft into the field of a conversation that opens. */
    open(ref: ConversationRef): void {
      if (!unsaved.has(ref)) setText(ref, findRow(get().conversations, ref)?.draft?.text ?? '')
    },

    /** Keeps the draft of this device in a row that the server was asked for at `askedAt`. */
    keepIn(answer: Conversation, askedAt: number): Conversation {
      const ref = answer.conversation_id
      const isOurs = isSecureConversation(answer) || unsaved.has(ref) || (savedAt.get(ref) ?? -Infinity) >= askedAt
      return isOurs ? { ...answer, draft: findRow(get().conversations, ref)?.draft ?? null } : answer
    },

    /** Another account opens: what isn't saved yet must not reach it. */
    reset(): void {
      for (const timer of unsaved.values()) clock.clearTimeout(timer)
      unsaved.clear()
      savedAt.clear()
      store.setState({ texts: {} })
    },
  }
}

export type Drafts = ReturnType<typeof createDrafts>

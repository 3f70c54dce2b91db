import { createStore, type StoreApi } from 'zustand/vanilla'
import type { ConversationRef, Message } from '../api/types.ts'
import type { ChatStore } from './state.ts'

/** Asks the message list to scroll to a message. A second jump to the same one has another `nonce`. */
export type Jump = { conversationId: ConversationRef; messageSeq: number; nonce: number }

/** What the person does around the composer. The text itself is in `ChatStore`'s `drafts`. */
export type ComposerState = {
  jump: Jump | null
  /** The message that is being edited. */
  editing: Message | null
  /** Files are being dragged over the window. */
  dragging: boolean
  clearJump(): void
  setEditing(message: Message | null): void
  setDragging(dragging: boolean): void
}
export type ComposerStore = StoreApi<ComposerState>

export function createComposerStore(chat: ChatStore): ComposerStore {
  return createStore<ComposerState>()((set, get) => ({
    jump: null,
    editing: null,
    dragging: false,
    clearJump: () => set({ jump: null }),
    setEditing(editing) {
      set({ editing })
      // One field can't be an edit and an answer at once.
      if (editing) chat.getState().setReplyTo(null)
    },
    setDragging(dragging) {
      if (dragging !== get().dragging) set({ dragging })
    },
  }))
}

import { createStore, type StoreApi } from 'zustand/vanilla'
import type { ConversationRef, Message } from '../api/types.ts'
import type { ChatStore } from '../chat/state.ts'
import type { Point } from './shell.ts'

/** What lies over the open conversation. `ThreadOverlays` draws each kind. */
export type ThreadOverlay =
  /** What can be done with a message; `at` is where the pointer asked for it. */
  | { kind: 'menu'; message: Message; at: Point | null }
  | { kind: 'emoji'; message: Message }
  | { kind: 'reactions'; message: Message }
  | { kind: 'seenBy'; message: Message }
  /** What was wrong with an answer of the assistant. */
  | { kind: 'feedback'; message: Message }
  | { kind: 'image'; image: ImageTarget }
  | { kind: 'delete'; seqs: readonly number[] }
  | { kind: 'forward'; messages: readonly Message[] }
  /** What can be sent besides a text. */
  | { kind: 'attach' }
  | { kind: 'contact' }
  | { kind: 'document' }
  | { kind: 'place' }
  /** Looks for a text in this conversation. */
  | { kind: 'search' }

export type ImageTarget = {
  conversationId: ConversationRef
  messageSeq: number
  index: number
  /** What is known of a picture whose message may not be loaded. It is then shown alone. */
  shared?: { name: string; sender_email: string; created_at: string }
}

export type ThreadOverlayState = {
  overlay: ThreadOverlay | null
  /** The chosen messages, in the order of choosing. While there are any, a press on a message chooses it too. */
  selected: readonly number[]
  /** The message that the list has just jumped to. */
  highlighted: number | null
  show(overlay: ThreadOverlay): void
  close(): void
  toggleSelected(seq: number): void
  clearSelection(): void
  highlight(seq: number, forMs: number): void
}
export type ThreadOverlayStore = StoreApi<ThreadOverlayState>

export function createThreadOverlayStore(chat: ChatStore): ThreadOverlayStore {
  let fading: ReturnType<typeof setTimeout> | undefined
  const store = createStore<ThreadOverlayState>()(set => ({
    overlay: null,
    selected: [],
    highlighted: null,
    show: overlay => set({ overlay }),
    close: () => set({ overlay: null }),
    toggleSelected: seq =>
      set(({ selected }) => ({
        selected: selected.includes(seq) ? selected.filter(one => one !== seq) : [...selected, seq],
      })),
    clearSelection: () => set({ selected: [] }),
    highlight(seq, forMs) {
      set({ highlighted: seq })
      clearTimeout(fading)
      fading = setTimeout(() => set({ highlighted: null }), forMs)
    },
  }))
  // All of it is about messages of the conversation that was open.
  chat.subscribe((state, before) => {
    if (state.activeId !== before.activeId || state.adoption !== before.adoption) {
      store.setState({ overlay: null, selected: [], highlighted: null })
    }
  })
  return store
}

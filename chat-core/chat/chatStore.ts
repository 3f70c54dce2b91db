import type { ChatStore } from './state.ts'
import type { ChatWorld } from './world.ts'

export type { ChatState, ChatStore, DraftStore, Thread } from './state.ts'
export type { ChatWorld } from './world.ts'

/** Makes the store of one page. Everything that it needs from outside comes in `world`. */
export function createChatStore(_world: ChatWorld = {}): ChatStore {
  throw new Error('Not built yet')
}

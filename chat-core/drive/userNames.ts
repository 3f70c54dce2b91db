import { createStore, type StoreApi } from 'zustand/vanilla'
import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'

type UserName = readonly [userId: string | null | undefined, label: string | null | undefined]

/** Files name people by ids. What they are called is learnt from whatever names both. */
export type DriveUserNamesState = {
  names: ReadonlyMap<string, string>
  learn(pairs: readonly UserName[]): void
}
export type DriveUserNames = StoreApi<DriveUserNamesState>

export function createDriveUserNames(chat: ChatStore): DriveUserNames {
  const store = createStore<DriveUserNamesState>()((set, get) => ({
    names: new Map(),
    learn(pairs) {
      const { names } = get()
      const news = pairs.filter(([id, label]) => id && label && names.get(id) !== label) as [string, string][]
      if (news.length > 0) set({ names: new Map([...names, ...news]) })
    },
  }))
  onAccountChange(chat, () => store.setState({ names: new Map() }))
  return store
}

export const driveUserLabel = (names: ReadonlyMap<string, string>, userId: string | null | undefined) =>
  names.get(userId ?? '') ?? 'Ukjent bruker'

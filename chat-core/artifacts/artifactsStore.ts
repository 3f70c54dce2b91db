import { createStore } from 'zustand/vanilla'
import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import type { ChatCache } from '../storage/chatCache.ts'
import { createListing } from './listing.ts'
import { createOpening } from './opening.ts'
import { emptyArtifacts, type ArtifactsState, type ArtifactsStore } from './state.ts'
import { sanitizeViewPreferences, saveViewPreferences, togglePinned } from './viewPreferences.ts'

/** The pages that the person can reach in all their companies. Starts anew when another account opens. */
export function createArtifactsStore(chat: ChatStore, { cache }: { cache: ChatCache }): ArtifactsStore {
  let preferenceChanges = 0
  const artifacts = createStore<ArtifactsState>()((set, get, store) => ({
    ...emptyArtifacts,
    ...createListing({ chat, cache, store, preferenceChanges: () => preferenceChanges }),
    ...createOpening({ chat, store }),

    setPreferences(change) {
      preferenceChanges += 1
      const preferences = sanitizeViewPreferences({ ...get().preferences, ...change })
      set({ preferences })
      void saveViewPreferences(cache, chat.getState().session, preferences)
    },
    selectFolder: folderId => set({ folderId }),
    share: sharing => set({ sharing }),
    togglePin: fileId => get().setPreferences({ pinned: togglePinned(get().preferences.pinned, fileId) }),
  }))
  onAccountChange(chat, () => artifacts.setState(emptyArtifacts))
  return artifacts
}

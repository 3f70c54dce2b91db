import { createStore, type StoreApi } from 'zustand/vanilla'

export type MediaPrefsState = {
  /** Images load by themselves; else each waits for a press. */
  autoImages: boolean
  setAutoImages(autoImages: boolean): void
}
export type MediaPrefsStore = StoreApi<MediaPrefsState>

export function createMediaPrefsStore(): MediaPrefsStore {
  return createStore<MediaPrefsState>()(set => ({
    autoImages: true,
    setAutoImages: autoImages => set({ autoImages }),
  }))
}

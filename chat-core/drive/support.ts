import { createStore, type StoreApi } from 'zustand/vanilla'
import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'

/** Parts of Files that not every server has. Null until somebody has asked. */
export type DriveSupport = {
  /** It tells when something in a room has changed. */
  changes: boolean | null
  comments: boolean | null
}
export type DriveSupportStore = StoreApi<DriveSupport>

const unknown: DriveSupport = { changes: null, comments: null }

export function createDriveSupportStore(chat: ChatStore): DriveSupportStore {
  const store = createStore<DriveSupport>()(() => unknown)
  onAccountChange(chat, () => store.setState(unknown))
  return store
}

/** Every answer tells it again, and only news are a change. */
export function setSupport(store: DriveSupportStore, part: keyof DriveSupport, value: boolean): void {
  if (store.getState()[part] !== value) store.setState({ [part]: value })
}

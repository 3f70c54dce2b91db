import { useStore } from 'zustand'
import { currentFolderId } from '../../chat-core/drive/state.ts'
import { useDrive, useStores } from '../stores.tsx'

/** Names the list that Files shows: its place, what is searched for, and in which order it stands. */
export function useListedPlace(): string {
  const { driveSort, driveViews } = useStores()
  const inRoom = useDrive(state => [state.spaceId, currentFolderId(state), state.trashed, state.query].join())
  const acrossRooms = useStore(driveViews, ({ query, view }) => view && `${view} ${query}`)
  const order = useStore(driveSort, ({ dir, filters, sort }) => JSON.stringify([sort, dir, filters]))
  return `${acrossRooms ?? inRoom} ${order}`
}

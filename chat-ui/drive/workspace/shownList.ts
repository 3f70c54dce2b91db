import { useStore, type StoreApi } from 'zustand'
import type { DriveFile } from '../../../chat-core/api/driveRecords.ts'
import { isSelected } from '../../../chat-core/drive/selection.ts'
import type { DriveView, DriveViewsState } from '../../../chat-core/drive/views.ts'
import { useStores } from '../../stores.tsx'

type ShownList = Pick<DriveViewsState, 'files' | 'folders' | 'cursor' | 'loading' | 'loaded' | 'error'>
type Listing = Pick<StoreApi<ShownList>, 'getState' | 'getInitialState' | 'subscribe'>

/** The view across rooms that is open; null in a room. */
export const useView = (): DriveView | null => useStore(useStores().driveViews, state => state.view)

/** Reads the list that the workspace shows: that of the room, or one across rooms. */
export function useShownList<Value>(read: (list: ShownList) => Value): Value {
  const { drive, driveViews } = useStores()
  const listing: Listing = useView() ? driveViews : drive
  return useStore(listing, read)
}

const noFiles: readonly DriveFile[] = []

/** The listed documents that are chosen. */
export function useSelectedFiles(): readonly DriveFile[] {
  const { driveSelection } = useStores()
  const files = useShownList(list => list.files)
  const selected = useStore(driveSelection, state => state.selected)
  return selected.length > 0 ? files.filter(file => isSelected({ selected }, file.file_id)) : noFiles
}

import { createStore } from 'zustand/vanilla'
import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import type { NoticeStore } from '../notices/notices.ts'
import { createBatchUpload } from './batchUpload.ts'
import { createListActions } from './listActions.ts'
import { createOpenFile } from './openFile.ts'
import type { DriveSortStore } from './sorting.ts'
import { createSpaceActions } from './spaceActions.ts'
import { emptyDrive, type DriveState, type DriveStore } from './state.ts'

/** The person's files, from all companies. Starts anew when another account opens. */
export function createDriveStore(
  chat: ChatStore,
  { driveSort, notices }: { driveSort: DriveSortStore; notices: NoticeStore },
): DriveStore {
  const drive = createStore<DriveState>()((set, _get, store) => {
    const world = { chat, drive: store, driveSort, notices }
    const listing = createListActions(world)
    return {
      ...emptyDrive,
      dismissError: () => set({ actionError: null }),
      ...createSpaceActions(world, listing),
      ...listing.actions,
      ...createBatchUpload(world),
      ...createOpenFile(world),
    }
  })
  driveSort.subscribe(() => void drive.getState().refresh())
  onAccountChange(chat, () => drive.setState(emptyDrive))
  return drive
}

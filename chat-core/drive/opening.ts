import { searchDrive } from '../api/drive.ts'
import type { DriveFile } from '../api/driveRecords.ts'
import type { ChatStore } from '../chat/state.ts'
import type { ShellStore } from '../shell/shell.ts'
import type { DriveStore } from './state.ts'

/** Shows a document in Files, wherever in the app somebody asks for it. */
export function openDriveFile({ drive, shell }: { drive: DriveStore; shell: ShellStore }, fileId: string): void {
  shell.getState().setTab('drive')
  void drive.getState().openFile(fileId)
}

const MOST_HITS = 5

/** The documents that fit best, from all rooms. Rejects with the server's failure. */
export async function findDriveFiles(chat: ChatStore, text: string, signal: AbortSignal): Promise<DriveFile[]> {
  const { files } = await searchDrive(chat.getState().client, text, { limit: MOST_HITS, signal })
  return files.slice(0, MOST_HITS)
}

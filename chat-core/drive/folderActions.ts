import {
  getFolder, postFolderRestore, postFolderTrash, updateFolderParent, type FolderStatusAnswer,
} from '../api/drive.ts'
import type { ApiClient } from '../api/client.ts'
import { driveErrorText } from '../api/driveErrors.ts'
import type { DriveFolder, DriveFolderDetail } from '../api/driveRecords.ts'
import { sameAccount } from '../chat/accountChange.ts'
import { changeRecord } from './changeRecord.ts'
import { runChange } from './changes.ts'
import type { ViewsWorld } from './views.ts'

export type FolderActions = {
  /** How much lies below a folder. */
  folderDetail(folderId: string): Promise<DriveFolderDetail | null>
  /** With everything below it. Answers null when it failed or was refused. */
  trashFolder(folder: DriveFolder): Promise<FolderStatusAnswer | null>
  restoreFolder(folder: DriveFolder): Promise<FolderStatusAnswer | null>
  /** Null is the room's root. */
  moveFolder(folder: DriveFolder, targetId: string | null): Promise<boolean>
}

export function createFolderActions({ chat, drive }: ViewsWorld): FolderActions {
  const unlist = ({ folder_id: id }: DriveFolder) =>
    drive.setState(({ folders }) => ({ folders: folders.filter(folder => folder.folder_id !== id) }))

  return {
    async folderDetail(folderId) {
      const isCurrent = sameAccount(chat.getState)
      try {
        return await getFolder(chat.getState().client, folderId)
      } catch (error) {
        if (isCurrent()) drive.setState({ actionError: driveErrorText(error, 'Kunne ikke lese mappen.') })
        return null
      }
    },

    async trashFolder(folder) {
      let result: FolderStatusAnswer | null = null
      await runChange({ chat, drive }, {
        failed: `Kunne ikke legge mappen ${folder.name} i papirkurven.`,
        send: client => change(client, folder, postFolderTrash, ({ status }) => status === 'trashed'),
        apply(answer) {
          result = answer
          if (!drive.getState().trashed) unlist(folder)
        },
      })
      return result
    },

    async restoreFolder(folder) {
      let result: FolderStatusAnswer | null = null
      await runChange({ chat, drive }, {
        failed: `Kunne ikke gjenopprette mappen ${folder.name}.`,
        send: client => change(client, folder, postFolderRestore, ({ status }) => status === 'active'),
        apply(answer) {
          result = answer
          if (drive.getState().trashed) unlist(folder)
          else void drive.getState().renew()
        },
      })
      return result
    },

    async moveFolder(folder, targetId) {
      if (targetId === (folder.parent_folder_id ?? null) || targetId === folder.folder_id) return false
      return runChange({ chat, drive }, {
        failed: `Kunne ikke flytte mappen ${folder.name}.`,
        send: client => change(
          client,
          folder,
          async (_client, id, revision) => {
            await updateFolderParent(client, id, { revision, parent_folder_id: targetId })
            return {}
          },
          moved => (moved.parent_folder_id ?? null) === targetId,
        ),
        apply: () => unlist(folder),
      })
    },
  }
}

/** The answer counts the documents below, and so does the folder's own record when the answer got lost. */
async function change(
  client: ApiClient,
  folder: DriveFolder,
  send: (client: ApiClient, id: string, revision: number) => Promise<FolderStatusAnswer>,
  isDone: (folder: DriveFolder) => boolean,
): Promise<FolderStatusAnswer> {
  const { folder_id: id } = folder
  let count: number | undefined
  const changed = await changeRecord(folder, {
    async send({ revision }) {
      const { folder: answered = folder, file_count } = await send(client, id, revision)
      count = file_count
      return answered
    },
    async read() {
      const { folder: now, file_count } = await getFolder(client, id)
      count = file_count
      return now
    },
    isDone,
  })
  return { folder: changed, file_count: count }
}

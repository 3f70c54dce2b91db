import { uploadDriveFile } from '../api/drive.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { clearSessionExpiredErrors, driveErrorText } from '../api/driveErrors.ts'
import type { PickedFile } from '../api/types.ts'
import { sameAccount } from '../chat/accountChange.ts'
import { newUuid } from '../uuid.ts'
import { listUploaded } from './records.ts'
import { currentFolderId, type DriveFields, type DriveWorld, type ListActions } from './state.ts'

/** Uploads one file after the other, and ends at the first that fails. */
export function createBatchUpload({ chat, drive }: DriveWorld): Pick<ListActions, 'uploadFiles'> {
  const { getState: get, setState: set } = drive
  /**
   * The keys of files that may have arrived although no answer came. Whoever picks such a file again gets the document
   * that is there, not a second one.
   */
  const unanswered = new Map<string, string>()

  return {
    async uploadFiles(files) {
      const { spaceId, upload } = get()
      if (!spaceId || files.length === 0 || upload) return 0
      const folderId = currentFolderId(get())
      const isCurrent = sameAccount(chat.getState)
      set({ actionError: null })
      let done = 0
      for (const file of files) {
        set({ upload: { name: file.name, sent: 0, total: file.size ?? 0, done, count: files.length } })
        const attempt = [chat.getState().adoption, spaceId, folderId, signatureOf(file)].join('|')
        const key = unanswered.get(attempt) ?? newUuid()
        unanswered.delete(attempt)
        try {
          const { client } = chat.getState()
          const onProgress = (sent: number, total: number) => isCurrent() && set(withProgress(sent, total))
          const arrived = await uploadDriveFile(client, spaceId, file, { folderId, key, onProgress })
          if (!isCurrent()) return done
          done += 1
          set(clearSessionExpiredErrors(get()))
          listUploaded(drive, { spaceId, folderId }, arrived)
        } catch (error) {
          if (!isCurrent()) return done
          if (error instanceof ZeltoHttpError && error.isTransient) unanswered.set(attempt, key)
          set({ actionError: driveErrorText(error, `Kunne ikke laste opp ${file.name}.`) })
          break
        }
      }
      set({ upload: null })
      return done
    },
  }
}

export const withProgress = (sent: number, total: number) => ({ upload }: DriveFields) =>
  ({ upload: upload && { ...upload, sent, total } })

/** A file that is picked twice is two objects, which say the same. */
export function signatureOf({ blob, name, size }: PickedFile): string {
  return [name, size, blob instanceof File ? blob.lastModified : ''].join('|')
}

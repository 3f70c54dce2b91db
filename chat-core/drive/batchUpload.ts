import { accountId } from '../../common/account.ts'
import { uploadDriveFile } from '../api/drive.ts'
import { isUnanswered, ZeltoHttpError, type ApiClient } from '../api/client.ts'
import { clearSessionExpiredErrors, driveErrorText } from '../api/driveErrors.ts'
import type { DriveFile } from '../api/driveRecords.ts'
import type { PickedFile } from '../api/types.ts'
import { isSignedIn, sameAccount } from '../chat/accountChange.ts'
import { tellUnsent, type FailurePlace } from '../notices/failures.ts'
import { newUuid } from '../uuid.ts'
import { findUploaded } from './arrivals.ts'
import { listUploaded } from './records.ts'
import { currentFolderId, type DriveFields, type DriveWorld, type ListActions } from './state.ts'

/** Files, which says wherever one is there how the last change ended. */
export const lastChange: FailurePlace = { place: 'drive-change', about: 'Filer', done: 'lastet opp' }

/** Uploads one file after the other, and ends at the first that fails. */
export function createBatchUpload({ chat, drive, notices }: DriveWorld): Pick<ListActions, 'uploadFiles'> {
  const { getState: get, setState: set } = drive
  /**
   * The keys of files that may have arrived although no answer came. Whoever picks such a file again gets the document
   * that is there, not a second one.
   */
  const unanswered = new Map<string, string>()

  return {
    async uploadFiles(files) {
      const { spaceId, upload } = get()
      const { session } = chat.getState()
      if (!session || !spaceId || files.length === 0 || upload) return 0
      const folderId = currentFolderId(get())
      const isCurrent = sameAccount(chat.getState)
      set({ actionError: null })
      notices.getState().dismiss(lastChange.place)
      let done = 0
      const made = new Set<string>()
      for (const file of files) {
        set({ upload: { name: file.name, sent: 0, total: file.size ?? 0, done, count: files.length } })
        const attempt = [chat.getState().adoption, spaceId, folderId, signatureOf(file)].join('|')
        const key = unanswered.get(attempt) ?? newUuid()
        unanswered.delete(attempt)
        const { client } = chat.getState()
        const onProgress = (sent: number, total: number) => isCurrent() && set(withProgress(sent, total))
        try {
          const arrived = await send(client, { spaceId, folderId }, file, { key, made, onProgress })
          made.add(arrived.file_id)
          done += 1
          if (!isCurrent()) break
          set(clearSessionExpiredErrors(get()))
          listUploaded(drive, { spaceId, folderId }, arrived)
        } catch (error) {
          if (!isCurrent()) break
          if (error instanceof ZeltoHttpError && error.isTransient) unanswered.set(attempt, key)
          set({ actionError: driveErrorText(error, `Kunne ikke laste opp ${file.name}.`) })
          break
        }
      }
      if (isCurrent()) set({ upload: null })
      const unsent = isSignedIn(chat, accountId(session)) ? files.slice(done) : []
      for (const { name } of unsent) tellUnsent(notices, lastChange, { id: newUuid(), name })
      return done
    },
  }
}

/** Where only the answer got lost, the folder has the file. */
async function send(
  client: ApiClient,
  target: { spaceId: string; folderId: string | null },
  file: PickedFile,
  { made, ...options }: { key: string; made: ReadonlySet<string>; onProgress: (sent: number, total: number) => void },
): Promise<DriveFile> {
  const since = Date.now()
  try {
    return await uploadDriveFile(client, target.spaceId, file, { folderId: target.folderId, ...options })
  } catch (error) {
    const sent = { ...target, fileId: null, name: file.name, size: file.size ?? 0, since }
    const arrived = isUnanswered(error) && (await findUploaded(client, sent, one => made.has(one.file_id)).catch(() => undefined))
    if (arrived) return arrived
    throw error
  }
}

export const withProgress = (sent: number, total: number) => ({ upload }: DriveFields) =>
  ({ upload: upload && { ...upload, sent, total } })

/** A file that is picked twice is two objects, which say the same. */
export function signatureOf({ blob, name, size }: PickedFile): string {
  return [name, size, blob instanceof File ? blob.lastModified : ''].join('|')
}

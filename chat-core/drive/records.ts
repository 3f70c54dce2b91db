/** A document may stand in the folder's list, in a list across rooms, and be open, all at once. */
import type { DriveFile } from '../api/driveRecords.ts'
import { currentFolderId, replaceFile, withoutFile, type DriveStore } from './state.ts'
import type { DriveViewsStore } from './views.ts'

export type DriveLists = { drive: DriveStore; driveViews: DriveViewsStore }

/** The newest record of each document that is shown, since the server refuses an older `revision`. */
export function newestRecords({ drive, driveViews }: DriveLists): ReadonlyMap<string, DriveFile> {
  const { files, active } = drive.getState()
  const newest = new Map<string, DriveFile>()
  for (const file of [...files, ...driveViews.getState().files, ...(active ? [active] : [])]) {
    const known = newest.get(file.file_id)
    if (!known || known.revision < file.revision) newest.set(file.file_id, file)
  }
  return newest
}

/** The same for one document. */
export function findDriveFile({ drive, driveViews }: DriveLists, fileId: string): DriveFile | null {
  const isIt = (file: DriveFile | null) => file?.file_id === fileId
  const { files, active } = drive.getState()
  const known = [files.find(isIt), driveViews.getState().files.find(isIt), isIt(active) ? active : null]
  return known.reduce<DriveFile | null>((best, file) => (file && file.revision > (best?.revision ?? -1) ? file : best), null)
}

/** Puts the record wherever the document is shown; it is added nowhere. */
export function patchDriveFile({ drive, driveViews }: DriveLists, file: DriveFile): void {
  const { files, active } = drive.getState()
  drive.setState({
    files: replaceFile(files, file),
    ...(active?.file_id === file.file_id && { active: file }),
  })
  driveViews.setState(views => ({ files: replaceFile(views.files, file) }))
}

/** Takes documents out of both lists, with one change of each. */
export function unlistDriveFiles({ drive, driveViews }: DriveLists, fileIds: readonly string[]): void {
  const gone = new Set(fileIds)
  const rest = ({ files }: { files: readonly DriveFile[] }) => ({ files: files.filter(file => !gone.has(file.file_id)) })
  drive.setState(rest)
  driveViews.setState(rest)
}

/** Puts a new document on top of the list, when that still shows the folder that it went into. */
export function listUploaded(
  drive: DriveStore,
  { spaceId, folderId }: { spaceId: string; folderId: string | null },
  file: DriveFile,
): void {
  const { files, path, spaceId: shown, trashed } = drive.getState()
  if (shown !== spaceId || currentFolderId({ path }) !== folderId || trashed) return
  drive.setState({ files: [file, ...withoutFile(files, file.file_id)] })
}

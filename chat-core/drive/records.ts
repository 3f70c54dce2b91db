/** A document may stand in the folder's list, in a list across rooms, and be open, all at once. */
import type { DriveFile } from '../api/driveRecords.ts'
import { replaceFile, type DriveStore } from './state.ts'
import type { DriveViewsStore } from './views.ts'

export type DriveLists = { drive: DriveStore; driveViews: DriveViewsStore }

/** The newest record of the document, since an older `revision` would be refused. */
export function findDriveFile({ drive, driveViews }: DriveLists, fileId: string): DriveFile | null {
  const { files, active } = drive.getState()
  const known = [...files, ...driveViews.getState().files, ...(active ? [active] : [])]
    .filter(file => file.file_id === fileId)
  return known.reduce<DriveFile | null>((newest, file) => (newest && newest.revision >= file.revision ? newest : file), null)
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

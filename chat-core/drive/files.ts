/** What lists and cards say about a file or folder. */
import { withoutDirectionMarks } from '../../common/fileNames.ts'
import type { DriveFile, DriveFolder } from '../api/driveRecords.ts'
import { formatListTime } from '../text/dates.ts'
import { fileTypeLabel, formatFileSize } from '../text/fileTypes.ts'

export const driveFileName = ({ title, filename }: Pick<DriveFile, 'title' | 'filename'>) =>
  withoutDirectionMarks(title || filename)

/** Kind, size, version and age, as far as they are known. */
export function driveFileSubtitle(file: DriveFile, now?: Date): string {
  const { mime_type: type, filename, byte_size: size, version_no: version, updated_at: updated } = file
  return [
    fileTypeLabel(type, filename),
    formatFileSize(size),
    version && version > 1 ? `v${version}` : '',
    formatListTime(updated, now),
  ].filter(Boolean).join(' · ')
}

const finished = new Set(['ready', 'done', 'indexed', 'complete', 'none', ''])

/** The server still reads the file; it can be opened all the same. */
export const isDriveFileProcessing = ({ processing_status: status }: Pick<DriveFile, 'processing_status'>) =>
  !finished.has((status ?? '').toLowerCase())

/** Locked: opened on the web alone, with the person's passkey. */
export const isE2eeDriveItem = ({ encryption }: Pick<DriveFolder, 'encryption'>) => encryption === 'e2ee'

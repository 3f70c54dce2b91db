import type { DriveFile } from '../api/driveRecords.ts'
import type { ArtifactDocument } from './document/types.ts'

const pageTypes = new Set(['text/html', 'application/xhtml+xml'])

/** Whether a document is a page that opens as an artifact. */
export function isArtifactFile({ status, mime_type, filename }: Pick<DriveFile, 'status' | 'mime_type' | 'filename'>): boolean {
  if (status === 'trashed') return false
  const type = (mime_type ?? '').split(';')[0]!.trim().toLowerCase()
  return pageTypes.has(type) || /\.(htm|html|xhtml)$/i.test((filename ?? '').trim())
}

/** A page that was renamed in Files keeps that name. One that was uploaded there is called as its file, which is no title. */
export const withTitleOf = ({ title }: Pick<DriveFile, 'title'>, document: ArtifactDocument): ArtifactDocument =>
  title && !/\.(htm|html|xhtml)$/i.test(title) ? { ...document, title } : document

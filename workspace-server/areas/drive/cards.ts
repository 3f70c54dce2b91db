/** Documents in conversations: a message holds a card, and the document stays in its room. */
import type { Core } from '../../core/core.ts'
import type { Attachment } from '../../core/messages.ts'
import { accessOf } from './access.ts'
import type { FileRow } from './tables.ts'

export type DocumentCard = Pick<Attachment, 'name' | 'content_type' | 'size_bytes'>

/** The documents that were shared in a conversation and that this person may read, by their ids. */
export function documentsFor(core: Core, me: string, conversationId: string): ReadonlyMap<string, DocumentCard> {
  const files = core.db.all<FileRow>(
    `SELECT * FROM drive_files WHERE id IN (SELECT file_id FROM shared_documents WHERE conversation_id = ?)`,
    conversationId,
  )
  if (!files.length) return new Map()
  const access = accessOf(me, core)
  return new Map(
    files
      .filter(file => access.ofFile(file).includes('read'))
      .map(file => [file.id, { name: file.title, content_type: file.mime_type, size_bytes: file.byte_size }]),
  )
}

export function cardOf(file: FileRow): Attachment {
  return {
    kind: 'drive',
    name: file.title,
    content_type: 'application/x-zelto-drive',
    size_bytes: file.byte_size,
    drive_file_id: file.id,
  }
}

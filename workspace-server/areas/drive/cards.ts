/** Documents in conversations: a message holds a card, and the document stays in its room. */
import type { App, Core } from '../../core/core.ts'
import type { Attachment } from '../../core/messages.ts'
import { readBody, text } from '../../core/request.ts'
import { accessOf, fileOf, refusal, requireLive, requireRight } from './access.ts'
import { note } from './changes.ts'
import { setGrant } from './grants.ts'
import type { FileRow } from './tables.ts'

export function cardRoutes(app: App, core: Core) {
  const { conversations, db, messages } = core

  app.post('/api/drive/files/:file/share-to-chat', async c => {
    const { row: file, access } = fileOf(c, core, 'read')
    requireLive(file)
    const body = await readBody(c)
    const giveAccess = body.grant_mode === 'participants'
    if (giveAccess) requireRight(access.ofFile(file), 'share')
    const seat = conversations.seat(c.var.me, c.req.query('company') ?? '', text(body.conversation_id))
    const { id, company } = seat.conversation
    if (conversations.isSecure(seat.conversation) || !conversations.mayPost(seat)) {
      throw refusal(403, 'Denne samtalen kan ikke motta dokumenter.')
    }
    const message = db.transaction(() => {
      for (const principal of giveAccess ? conversations.memberEmails(id) : []) {
        if (accessOf(principal, core).ofFile(file).includes('read')) continue
        setGrant(core, file.id, c.var.me, { principalType: 'user', principal, role: 'reader' })
      }
      note(core, file.id, c.var.me, 'file.share_to_chat')
      return messages.post(c.var.me, company, id, { attachments: [cardOf(file)] })
    })
    return c.json({ message_seq: message.message_seq, conversation_id: id })
  })

  /** Only conversations in which the person is. Asked for each file of a list, so it is one read. */
  app.get('/api/drive/files/:file/shared-in', c => {
    const { row: file } = fileOf(c, core, 'read')
    const shares = db.all(
      `SELECT s.conversation_id, who.name AS shared_by_label, max(m.created_at) AS shared_at, coalesce(c.title, (
         SELECT group_concat(p.name, ', ') FROM members o JOIN people p ON p.email = o.email
         WHERE o.conversation_id = c.id AND o.email <> me.email AND o.left_at IS NULL
       )) AS title
       FROM shared_documents s
       JOIN members me ON me.conversation_id = s.conversation_id AND me.email = ? AND me.left_at IS NULL
       JOIN conversations c ON c.id = s.conversation_id
       JOIN messages m ON m.conversation_id = s.conversation_id AND m.seq = s.seq
       JOIN people who ON who.email = m.sender
       WHERE s.file_id = ? GROUP BY s.conversation_id ORDER BY shared_at DESC`,
      c.var.me,
      file.id,
    )
    return c.json({ conversations: shares })
  })
}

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

/** Says nothing of the document: whoever may read it asks for it, and the others don't learn its title. */
export const cardOf = (file: FileRow): Attachment => ({
  kind: 'drive',
  name: 'Dokument',
  content_type: 'application/x-zelto-drive',
  size_bytes: 0,
  drive_file_id: file.id,
})

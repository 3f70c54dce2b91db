/*
 * Lists, adds, edits and deletes the comments on a file, each route first asking `fileOf` what the
 * caller may do there. A comment is then looked up by its id and its file together, and what goes
 * out is shaped by `record` for the person who asks. Adding and deleting also `touch` the room in
 * the same transaction, so that those who watch it hear of the change.
 */
import type { App, Core } from '../../core/core.ts'
import { pageSize, readBody, text, whole, type Body } from '../../core/request.ts'
import { fileOf, refusal } from './access.ts'
import { touch } from './changes.ts'

/**
 * Counted in UTF-16 units after trimming: 4000 pass, 4001 are refused.
 */
const LONGEST = 4000

type CommentRow = {
  id: number
  file_id: string
  author: string
  body: string
  created_at: string
  edited_at: string | null
}

/** What people say about a file. It changes nothing about the file itself, so its revision stays. */
export function commentRoutes(app: App, core: Core) {
  const { clock, db, people } = core

  // The answer depends on who asks: `mine` compares the author with the caller. An author who
  // isn't among the people any more gets a null label, and the comment is still shown.
  const record = (me: string, { id, author, body, created_at, edited_at }: CommentRow) => ({
    comment_id: String(id),
    body,
    author_label: people.find(author)?.name ?? null,
    created_at,
    edited: edited_at !== null,
    mine: author === me,
  })
  const commentOf = (fileId: string, id: string) => {
    const comment = db.get<CommentRow>('SELECT * FROM drive_comments WHERE id = ? AND file_id = ?', whole(id), fileId)
    if (!comment) throw refusal(404, 'Kommentaren finnes ikke.')
    return comment
  }

  app.get('/api/drive/files/:file/comments', c => {
    const { row: file } = fileOf(c, core, 'read', 403)
    const limit = pageSize(c)
    // Reads one row more than the page holds, to learn whether there is a next page. With a limit
    // of 2 and comments 4, 7 and 9, the page is 4 and 7 and the cursor is "7"; the next call
    // starts after it, at 9.
    const rows = db.all<CommentRow>(
      'SELECT * FROM drive_comments WHERE file_id = ? AND id > ? ORDER BY id LIMIT ?',
      file.id,
      whole(c.req.query('cursor')) ?? 0,
      limit + 1,
    )
    const page = rows.slice(0, limit)
    return c.json({
      comments: page.map(row => record(c.var.me, row)),
      next_cursor: rows.length > limit ? String(page.at(-1)!.id) : null,
    })
  })

  app.post('/api/drive/files/:file/comments', async c => {
    const { row: file } = fileOf(c, core, 'comment')
    const body = commentText(await readBody(c))
    const id = db.transaction(() => {
      touch(core, file.space_id)
      return db.get<{ id: number }>(
        'INSERT INTO drive_comments (file_id, author, body, created_at) VALUES (?, ?, ?, ?) RETURNING id',
        file.id,
        c.var.me,
        body,
        clock.iso(),
      )!.id
    })
    return c.json({ comment: record(c.var.me, commentOf(file.id, String(id))) })
  })

  app.patch('/api/drive/files/:file/comments/:comment', async c => {
    const { row: file } = fileOf(c, core, 'comment')
    const comment = commentOf(file.id, c.req.param('comment'))
    // Holds for managers too: they may delete what others wrote, but not put words in their
    // mouths.
    if (comment.author !== c.var.me) throw refusal(403, 'Du kan bare endre dine egne kommentarer.')
    const body = commentText(await readBody(c))
    db.run('UPDATE drive_comments SET body = ?, edited_at = ? WHERE id = ?', body, clock.iso(), comment.id)
    return c.json({ comment: record(c.var.me, commentOf(file.id, String(comment.id))) })
  })

  app.delete('/api/drive/files/:file/comments/:comment', c => {
    const { row: file, access } = fileOf(c, core, 'read')
    const comment = commentOf(file.id, c.req.param('comment'))
    // Reading is enough to get this far, so people can take back their own comments after losing
    // the right to write new ones. For those of others it takes the right to share.
    if (comment.author !== c.var.me && !access.ofFile(file).includes('share')) {
      throw refusal(403, 'Du kan bare slette dine egne kommentarer.')
    }
    db.transaction(() => {
      db.run('DELETE FROM drive_comments WHERE id = ?', comment.id)
      touch(core, file.space_id)
    })
    return c.json({})
  })
}

function commentText(body: Body): string {
  const comment = text(body.body).trim()
  if (!comment || comment.length > LONGEST) throw refusal(400, `Skriv en kommentar på høyst ${LONGEST} tegn.`)
  return comment
}

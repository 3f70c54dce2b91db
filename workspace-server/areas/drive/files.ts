/*
 * Serves single files over HTTP: upload, rename, move, trash, versions, favourites, activity and
 * content. A handler first gets the row through fileOf or spaceOf with the right it needs, then
 * checks revision and state, and leaves the writing to the helpers in changes.ts. Uploads go
 * through receiveFile, which has the bytes on disk before the row is made. Handlers that change a
 * file answer with its record, so the caller has the new state at once.
 */
import type { App, Core } from '../../core/core.ts'
import { optionalText, pageSize, readBody, text, whole } from '../../core/request.ts'
import { accessOf, fileOf, placeIn, refusal, requireLive, requireRevision, spaceOf } from './access.ts'
import { addFile, addVersion, change, makeCurrent, note, rename, versionOf } from './changes.ts'
import { livePlace } from './folders.ts'
import { receiveFile } from './form.ts'
import { fileRecord, userId, versionRecord } from './records.ts'
import type { FileRow, VersionRow } from './tables.ts'

const LONGEST_TITLE = 250

type ActivityRow = { id: number; action: string; actor: string; name: string | null; at: string; detail: string | null }

/** One file: its record, its versions and its bytes. */
export function fileRoutes(app: App, core: Core) {
  const { bodies, db } = core
  // Works out the person's access anew, for handlers that hold a changed row and no access that
  // goes with it.
  const record = (me: string, file: FileRow) => ({ file: fileRecord(core, accessOf(me, core), file) })

  // The right to write is checked before the body is received. The callback runs when the bytes
  // are on disk, and if it throws, for instance over the folder, receiveFile removes them again. A
  // title that is too long is cut to 250 characters here, while a rename refuses it.
  app.post('/api/drive/spaces/:space/files', async c => {
    const space = spaceOf(c, core, 'write').row
    const key = c.req.header('idempotency-key')
    const file = await receiveFile(c, core, (version, fields) =>
      addFile(core, {
        ...version,
        author: c.var.me,
        spaceId: space.id,
        place: placeIn(core, space.id, fields.folder_id),
        title: fields.title?.slice(0, LONGEST_TITLE),
        key,
      }),
    )
    return c.json(record(c.var.me, file))
  })

  app.get('/api/drive/files/:file', c => {
    const { row: file, access } = fileOf(c, core, 'read')
    return c.json({ file: fileRecord(core, access, file) })
  })

  // One call does one thing: when a title is sent it is a rename and folder_id is not looked at,
  // otherwise it is a move.
  app.patch('/api/drive/files/:file', async c => {
    const { row: file } = fileOf(c, core, 'write')
    const body = await readBody(c)
    requireRevision(file, body)
    requireLive(file)
    if (body.title !== undefined) {
      const title = text(body.title).trim()
      if (!title || title.length > LONGEST_TITLE) {
        throw refusal(400, `Dokumentet trenger et navn på høyst ${LONGEST_TITLE} tegn.`)
      }
      return c.json(record(c.var.me, rename(core, file, c.var.me, title)))
    }
    const place = placeIn(core, file.space_id, optionalText(body.folder_id))
    return c.json(record(c.var.me, change(core, file, c.var.me, 'file.move', { place })))
  })

  // A file trashed by itself carries its own id in trashed_with, one that went with a folder
  // carries the id of that folder. The room's trash list tells them apart by this. A file already
  // in the trash is answered as it is, so its mark is not overwritten.
  app.post('/api/drive/files/:file/trash', async c => {
    const { row: file } = fileOf(c, core, 'delete')
    requireRevision(file, await readBody(c))
    if (file.trashed_with) return c.json(record(c.var.me, file))
    return c.json(record(c.var.me, change(core, file, c.var.me, 'file.trash', { trashed_with: file.id })))
  })

  app.post('/api/drive/files/:file/restore', async c => {
    const { row: file } = fileOf(c, core, 'delete')
    requireRevision(file, await readBody(c))
    if (!file.trashed_with) return c.json(record(c.var.me, file))
    // Both columns change together: a file that went with a folder still in the trash would
    // otherwise be live in a place nobody can open, so livePlace sends it to the room's root.
    const columns = { trashed_with: '', place: livePlace(core, file) }
    return c.json(record(c.var.me, change(core, file, c.var.me, 'file.restore', columns)))
  })

  app.get('/api/drive/files/:file/versions', c => {
    const { row: file } = fileOf(c, core, 'read')
    const versions = db.all<VersionRow>('SELECT * FROM drive_versions WHERE file_id = ? ORDER BY number DESC', file.id)
    return c.json({ versions: versions.map(version => versionRecord(core, version)) })
  })

  app.post('/api/drive/files/:file/versions', async c => {
    // Turns away those without the right before any bytes are received. The same check comes again
    // in the callback, on a fresh row. The revision comes from the form's fields, since the body
    // is no JSON.
    fileOf(c, core, 'write')
    const file = await receiveFile(c, core, (version, fields) => {
      // The upload may have taken minutes.
      const { row } = fileOf(c, core, 'write')
      requireRevision(row, fields)
      requireLive(row)
      return addVersion(core, row, c.var.me, version)
    })
    return c.json(record(c.var.me, file))
  })

  app.post('/api/drive/files/:file/versions/:version/promote', async c => {
    const { row: file } = fileOf(c, core, 'write')
    const { id } = versionOf(core, file, c.req.param('version'))
    requireRevision(file, await readBody(c))
    requireLive(file)
    return c.json(record(c.var.me, makeCurrent(core, file, c.var.me, id, 'file.version_promote')))
  })

  // A favourite belongs to the person, so the right to read is enough. Both statements take email
  // and file id in the same order. Repeating a call changes no row, and then nothing is noted in
  // the activity.
  for (const [method, on] of [['POST', true], ['DELETE', false]] as const) {
    app.on(method, '/api/drive/files/:file/favorite', c => {
      const { row: file, access } = fileOf(c, core, 'read')
      const changed = db.run(
        on
          ? 'INSERT OR IGNORE INTO drive_favorites (email, file_id) VALUES (?, ?)'
          : 'DELETE FROM drive_favorites WHERE email = ? AND file_id = ?',
        c.var.me,
        file.id,
      )
      if (changed) note(core, file.id, c.var.me, on ? 'file.favorite' : 'file.unfavorite')
      return c.json({ file: fileRecord(core, access, file) })
    })
  }

  // Pages backwards by id: the cursor is the last id shown, and the next page holds smaller ones.
  // A full page always gets a cursor, so with exactly as many events as the limit one more call
  // returns an empty page and null. The left join keeps events whose actor is not among the
  // people, with a null label.
  app.get('/api/drive/files/:file/activity', c => {
    const { row: file } = fileOf(c, core, 'read')
    const limit = pageSize(c)
    const rows = db.all<ActivityRow>(
      `SELECT a.*, p.name FROM drive_activity a LEFT JOIN people p ON p.email = a.actor
       WHERE a.file_id = ? AND a.id < ? ORDER BY a.id DESC LIMIT ?`,
      file.id,
      whole(c.req.query('cursor')) ?? Number.MAX_SAFE_INTEGER,
      limit,
    )
    return c.json({
      events: rows.map(row => ({
        audit_id: String(row.id),
        action: row.action,
        actor_user_id: userId(row.actor),
        actor_label: row.name,
        occurred_at: row.at,
        detail: row.detail,
      })),
      next_cursor: rows.length === limit ? String(rows.at(-1)!.id) : null,
    })
  })

  app.get('/api/drive/files/:file/content', c => {
    const { row: file } = fileOf(c, core, 'read')
    // An empty version_id counts as none, hence || and not ??.
    const version = versionOf(core, file, c.req.query('version_id') || file.version_id)
    const download = c.req.query('download') === '1'
    note(core, file.id, c.var.me, download ? 'file.download' : 'file.content')
    return new Response(bodies.read(version.body), {
      headers: {
        'Content-Type': version.mime_type,
        'Content-Length': String(version.byte_size),
        'Content-Disposition': `${download ? 'attachment' : 'inline'}; filename*=UTF-8''${encodeURIComponent(version.filename)}`,
        // Somebody's upload must never run beside the workspace's cookies.
        'Content-Security-Policy': 'sandbox',
        'X-Content-Type-Options': 'nosniff',
        'Cache-Control': 'private, no-store',
      },
    })
  })
}

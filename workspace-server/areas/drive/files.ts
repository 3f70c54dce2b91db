import type { App, Core } from '../../core/core.ts'
import { optionalText, readBody, text } from '../../core/request.ts'
import { accessOf, fileOf, placeIn, refusal, requireLive, requireRevision, spaceOf } from './access.ts'
import { addFile, addVersion, change, makeCurrent, note, rename } from './changes.ts'
import { livePlace } from './folders.ts'
import { receiveFile } from './form.ts'
import { fileRecord, versionRecord } from './records.ts'
import type { FileRow, VersionRow } from './tables.ts'

const LONGEST_TITLE = 250

/** One file: its record, its versions and its bytes. */
export function fileRoutes(app: App, core: Core) {
  const { bodies, db } = core
  const record = (me: string, file: FileRow) => ({ file: fileRecord(core, accessOf(me, core), file) })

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
    const columns = { trashed_with: '', place: livePlace(core, file) }
    return c.json(record(c.var.me, change(core, file, c.var.me, 'file.restore', columns)))
  })

  app.get('/api/drive/files/:file/versions', c => {
    const { row: file } = fileOf(c, core, 'read')
    const versions = db.all<VersionRow>('SELECT * FROM drive_versions WHERE file_id = ? ORDER BY number DESC', file.id)
    return c.json({ versions: versions.map(version => versionRecord(core, version)) })
  })

  app.post('/api/drive/files/:file/versions', async c => {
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

  const versionOf = (file: FileRow, id: string) => {
    const version = db.get<VersionRow>('SELECT * FROM drive_versions WHERE id = ? AND file_id = ?', id, file.id)
    if (!version) throw refusal(404, 'Versjonen finnes ikke.')
    return version
  }

  app.post('/api/drive/files/:file/versions/:version/promote', async c => {
    const { row: file } = fileOf(c, core, 'write')
    const { id } = versionOf(file, c.req.param('version'))
    requireRevision(file, await readBody(c))
    requireLive(file)
    return c.json(record(c.var.me, makeCurrent(core, file, c.var.me, id, 'file.version_promote')))
  })

  app.get('/api/drive/files/:file/content', c => {
    const { row: file } = fileOf(c, core, 'read')
    const version = versionOf(file, c.req.query('version_id') || file.version_id)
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

/*
 * Takes a file in parts over several requests and turns it into a drive file when all its bytes
 * are in. A client opens an upload under an idempotency key, sends ranges, asks how far it got
 * after a cut, and then completes it. The row holds what was promised, while `bodies` holds what
 * has arrived under the same id. Once `file_id` is set the upload counts as complete, whatever its
 * age.
 */
import type { App, Call, Core } from '../../core/core.ts'
import { optionalText, readBody, text, whole } from '../../core/request.ts'
import { accessOf, placeIn, refusal, spaceOf } from './access.ts'
import { addFile, fileOfKey, findFile, newId } from './changes.ts'
import { livePlace } from './folders.ts'
import { MOST_BYTES, mimeTypeOf } from './form.ts'
import { fileRecord } from './records.ts'

const CHUNK_BYTES = 4 * 1024 * 1024
/**
 * Counted from when the upload was opened, not from its latest part.
 */
const LIFE_MS = 24 * 3_600_000

type UploadRow = {
  id: string
  email: string
  key: string
  space_id: string
  place: string
  filename: string
  mime_type: string
  byte_size: number
  created_at: string
  /** What it became. */
  file_id: string | null
}

/** Uploads that go on where they were cut. An upload's id becomes that of the file's first version. */
export function uploadRoutes(app: App, core: Core) {
  const { bodies, clock, db } = core

  // A finished upload is recognised first, so it can't expire. The times are compared as text,
  // which works because ISO times of one format sort in order of time.
  const status = (upload: UploadRow) => {
    if (upload.file_id) return 'complete'
    return upload.created_at < clock.iso(clock.now() - LIFE_MS) ? 'expired' : 'open'
  }
  // What has been received is measured from the stored bytes and not kept in the row, so the
  // answer is still right after a part was cut off midway.
  const state = (upload: UploadRow) => ({
    upload_id: upload.id,
    status: status(upload),
    chunk_size: CHUNK_BYTES,
    received: upload.file_id ? upload.byte_size : bodies.size(upload.id),
  })
  const remove = (upload: UploadRow) => {
    // The bytes of a finished one are the file's.
    db.run('DELETE FROM drive_uploads WHERE id = ?', upload.id)
    if (!upload.file_id) bodies.remove(upload.id)
  }
  /** Nobody but whoever began it. */
  const uploadOf = (c: Call) => {
    // Someone else's upload gives the same 404 as one that does not exist.
    const upload = db.get<UploadRow>(
      'SELECT * FROM drive_uploads WHERE id = ? AND email = ?',
      c.req.param('upload'),
      c.var.me,
    )
    if (!upload) throw refusal(404, 'Opplastingen finnes ikke.')
    return upload
  }
  /** The client then asks what is here, and goes on from there. */
  const notYet = () => refusal(503, 'Noe av filen mangler.')

  app.post('/api/drive/spaces/:space/uploads', async c => {
    const space = spaceOf(c, core, 'write', 403).row
    const body = await readBody(c)
    const size = whole(body.byte_size)
    const key = c.req.header('idempotency-key')
    // The size is compared with undefined, so that 0 is not mistaken for a missing one.
    if (size === undefined || !text(body.filename) || !key) throw refusal(400, 'Ugyldig opplasting.')
    if (size > MOST_BYTES) throw refusal(413, 'Filen er for stor.')
    const place = placeIn(core, space.id, optionalText(body.folder_id))
    // Old uploads, whoever began them, are cleared whenever a new one is opened. It has to happen
    // before the insert: an expired row under the same key would make the insert do nothing, and
    // the client would get the expired upload back.
    for (const upload of db.all<UploadRow>('SELECT * FROM drive_uploads')) {
      if (status(upload) === 'expired') remove(upload)
    }
    // The file may have come by the other road under this key.
    const done = fileOfKey(core, c.var.me, key)
    // A person and key can have one row only, so a repeated request inserts nothing and the select
    // below finds the first upload, with its id and progress. If the key already has a file, a new
    // row is complete from the start.
    db.run(
      `INSERT OR IGNORE INTO drive_uploads (id, email, key, space_id, place, filename, mime_type, byte_size, created_at,
         file_id) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      newId(),
      c.var.me,
      key,
      space.id,
      place,
      text(body.filename),
      mimeTypeOf(body.mime_type),
      size,
      clock.iso(),
      done?.id,
    )
    const upload = db.get<UploadRow>('SELECT * FROM drive_uploads WHERE email = ? AND key = ?', c.var.me, key)!
    return c.json(state(upload))
  })

  app.get('/api/drive/uploads/:upload', c => c.json(state(uploadOf(c))))

  app.put('/api/drive/uploads/:upload', async c => {
    const upload = uploadOf(c)
    // For example, `bytes 0-4194303/10000000` gives 0, 4194303 and 10000000. Without a matching
    // header all three are undefined, and the total becomes NaN, which equals no size.
    const [, from, to, total] = /^bytes (\d+)-(\d+)\/(\d+)$/.exec(c.req.header('content-range') ?? '') ?? []
    const start = whole(from)
    // The end of a range is inclusive, so a file of 10 bytes ends at 9. Writing the test as a
    // negation refuses NaN too.
    if (start === undefined || Number(total) !== upload.byte_size || !(Number(to) < upload.byte_size)) {
      throw refusal(400, 'Delen passer ikke til filen.')
    }
    // A part that comes again after completion is not written, but still gets the full count as
    // its answer.
    if (!upload.file_id) {
      const { body } = c.req.raw
      // A part may begin at or before the end of what is stored, never after it, or there would be
      // a hole. With 100 bytes here, 60 and 100 are accepted and 101 is not.
      if (!body || status(upload) === 'expired' || start > bodies.size(upload.id)) throw notYet()
      // What came before a cut counts, so the client can go on there.
      await bodies.write(upload.id, body as AsyncIterable<Uint8Array>, start).catch(() => {
        throw notYet()
      })
    }
    return c.json({ received: state(upload).received })
  })

  app.post('/api/drive/uploads/:upload/complete', c => {
    const upload = uploadOf(c)
    const file = db.transaction(() => {
      // Completing twice gives the same file, so a client that lost the first answer can ask
      // again.
      if (upload.file_id) return findFile(core, upload.file_id)
      if (status(upload) === 'expired' || bodies.size(upload.id) !== upload.byte_size) throw notYet()
      const added = addFile(core, {
        id: upload.id,
        filename: upload.filename,
        mimeType: upload.mime_type,
        size: upload.byte_size,
        author: c.var.me,
        spaceId: upload.space_id,
        place: livePlace(core, upload),
        key: upload.key,
      })
      db.run('UPDATE drive_uploads SET file_id = ? WHERE id = ?', added.id, upload.id)
      return added
    })
    return c.json({ file: fileRecord(core, accessOf(c.var.me, core), file) })
  })

  app.delete('/api/drive/uploads/:upload', c => {
    remove(uploadOf(c))
    return c.json({})
  })
}

/*
 * Receives files sent in conversations, lists them, copies them to documents and serves their
 * bytes. An upload goes to the file store and is recorded as JSON on a message, and later requests
 * point to it by the message's number and its place in that list. Downloads are redirected to an
 * address from the file store, which `serveFile` checks by itself, without knowing the
 * conversation. Shared documents stand in the same JSON, but are described through their cards.
 */
import { randomBytes } from 'node:crypto'
import { Refusal } from '../core/answers.ts'
import type { Area, Call, Core } from '../core/core.ts'
import { FILES_ORIGIN } from '../core/files.ts'
import type { Attachment } from '../core/messages.ts'
import { DIRECT } from '../core/people.ts'
import { optionalText, pageSize, pathSeq, readBody, seatOf, text, whole } from '../core/request.ts'
import { createDocumentStore } from './documents/store.ts'
import { documentsFor, type DocumentCard } from './drive/cards.ts'

const BASE = '/api/team-chat/conversations/:id'
const MOST_BYTES = 25 * 1024 * 1024

/**
 * `text/csv` counts as a sheet, because `doc` takes just plain, markdown and rtf among the text
 * types. What no test here accepts is listed as `other`, so a new entry also makes that group
 * smaller.
 */
const TYPES: Record<string, (contentType: string) => boolean> = {
  pdf: type => type === 'application/pdf',
  image: type => type.startsWith('image/'),
  doc: type => /word|opendocument\.text|^text\/(plain|markdown|rtf)/.test(type),
  sheet: type => /sheet|excel|csv/.test(type),
}

type WithFiles = { seq: number; sender: string; name: string; created_at: string; attachments: string }

/** Files that are sent in conversations, and what was shared there of the documents. */
export const attachmentsArea: Area = {
  routes(app, core) {
    const { conversations, db, files, messages } = core
    const documents = createDocumentStore(core)

    app.post(`${BASE}/attachments`, async c => {
      const { conversation } = seatOf(c, core)
      conversations.refuseSecure(conversation)
      // Turns away a large request by its declared length, before the body is read. The extra
      // 100,000 bytes leave room for the form around the file, so a file of exactly 25 MB gets
      // through. Without the header the comparison is false, and the real size is tested further
      // down.
      if (Number(c.req.header('content-length')) > MOST_BYTES + 100_000) throw tooLarge()
      const { file } = await c.req.parseBody()
      if (!(file instanceof File) || !file.size) throw new Refusal(400, 'Filen er tom.')
      if (file.size > MOST_BYTES) throw tooLarge()
      const bytes = new Uint8Array(await file.arrayBuffer())

      // The bytes are read before this, since the callback is synchronous and cannot await.
      // Looking up the token, storing the file and posting belong together: a repeated upload with
      // a known `client_token` gets the first message back and stores no second file.
      const message = db.transaction(() => {
        const clientToken = optionalText(c.req.query('client_token'))
        const known = messages.sent(c.var.me, clientToken)
        if (known) return known
        const contentType = file.type || 'application/octet-stream'
        // `file` is the key under which the store keeps the bytes. A duration that is missing,
        // zero or not a number becomes null.
        const attachment: Attachment = {
          name: file.name,
          content_type: contentType,
          size_bytes: file.size,
          kind: c.req.query('kind'),
          duration_s: Number(c.req.query('duration_s')) || null,
          width: whole(c.req.query('width')),
          height: whole(c.req.query('height')),
          file: files.store(bytes, file.name, contentType),
        }
        return messages.post(c.var.me, conversation.company, conversation.id, {
          body: text(c.req.query('body')),
          attachments: [attachment],
          clientToken,
        })
      })
      return c.json({ message })
    })

    app.get(`${BASE}/messages/:seq/attachments/:index`, c => {
      const { file, name } = attachmentOf(c, core)
      // The address expires, so the redirect is a temporary one: the next request must come here
      // again for a new address.
      return c.redirect(files.address(file, name), 302)
    })

    app.post(`${BASE}/messages/:seq/attachments/:index/to-documents`, async c => {
      const { file, name, content_type: type } = attachmentOf(c, core)
      const company = text((await readBody(c)).client)
      // The company is chosen in the body and may be another than the conversation's, so the seat
      // alone is not enough.
      core.people.requireCompany(c.var.me, company)
      if (company === DIRECT) throw new Refusal(400, 'Velg et firma.')
      const body = randomBytes(12).toString('hex')
      // The bytes are put under a new key before the document that refers to it is added.
      core.bodies.put(body, files.read(file)!.bytes)
      return c.json({ duplicate: await documents.add(company, body, { name, type, source: 'chat' }) })
    })

    app.get(`${BASE}/files`, c => {
      const { conversation } = seatOf(c, core)
      const wanted = optionalText(c.req.query('type'))
      const limit = pageSize(c)
      // The cursor is an exclusive upper bound on message numbers. Without one, the list starts at
      // the newest message.
      const before = whole(c.req.query('cursor')) ?? Number.MAX_SAFE_INTEGER
      const rows = db.all<WithFiles>(
        `SELECT m.seq, m.sender, p.name, m.created_at, m.attachments FROM messages m JOIN people p ON p.email = m.sender
         WHERE m.conversation_id = ? AND m.seq < ? AND m.attachments IS NOT NULL ORDER BY m.seq DESC`,
        conversation.id,
        before,
      )
      const documents = documentsFor(core, c.var.me, conversation.id)
      const items = rows
        .flatMap(row => fileItems(row, documents))
        .filter(item => !wanted || isType(item.content_type, wanted))
      // A message's files stay on one page, since the cursor names a message.
      const last = items[limit - 1]?.message_seq
      const page = last === undefined ? items : items.filter(item => item.message_seq >= last)
      return c.json({ items: page, next_cursor: page.length < items.length ? String(last) : null })
    })
  },
}

/** What the conversation's list of files shows for one message. A document is named as it is today. */
function fileItems(row: WithFiles, documents: ReadonlyMap<string, DocumentCard>) {
  // `file` is taken out so that the store's key does not leave with the list. `index` counts
  // within the whole message, before the filter on type, and therefore fits the attachment routes.
  return (JSON.parse(row.attachments) as Attachment[]).map(({ drive_file_id, file: _file, ...sent }, index) => {
    // A document that has no card for this person falls back on what was saved when it was sent,
    // and `available` is then false.
    const { name, content_type, size_bytes } = (drive_file_id && documents.get(drive_file_id)) || sent
    const kind = drive_file_id
      ? { kind: 'drive', drive_file_id, available: documents.has(drive_file_id) }
      : { kind: 'attachment', attachment: { index } }
    return {
      ...kind,
      message_seq: row.seq,
      name,
      content_type,
      size_bytes,
      sender_email: row.sender,
      sender_label: row.name,
      created_at: row.created_at,
    }
  })
}

function isType(contentType: string, wanted: string): boolean {
  if (wanted === 'other') return !Object.values(TYPES).some(test => test(contentType))
  return TYPES[wanted]?.(contentType) ?? false
}

/** A file of the message itself. The bytes of a shared document are not the message's to give away. */
function attachmentOf(c: Call, core: Core): Attachment & { file: string } {
  const row = core.messages.stored(seatOf(c, core).conversation, pathSeq(c))
  const list = JSON.parse(row.attachments ?? '[]') as Attachment[]
  // A missing or unreadable index becomes -1, which finds nothing. It ends in the same 404 as an
  // entry without a file of its own.
  const attachment = list[whole(c.req.param('index')) ?? -1]
  if (!attachment?.file) throw new Refusal(404, 'Filen finnes ikke.')
  return { ...attachment, file: attachment.file }
}

function tooLarge(): Refusal {
  return new Refusal(413, 'Filen er for stor (maks 25 MB)')
}

/** The second origin: whoever holds a valid address may read the file, without any cookie. */
export function serveFile(request: Request, { files, people }: Core): Response {
  const url = new URL(request.url)
  const [, first = '', avatar = ''] = url.pathname.split('/')
  // Profile pictures stand in every list, so their addresses stay the same.
  const isAvatar = first === 'avatars' && people.isAvatar(avatar)
  const id = isAvatar ? avatar : first
  const { expires = '', signature = '' } = Object.fromEntries(url.searchParams)
  // A profile picture skips the test of expiry and signature. An address that fails the test and a
  // file that is not found give the same 403.
  const file = (isAvatar || files.isValid(id, Number(expires), signature)) && files.read(id)
  if (!file) return new Response('Adressen er utløpt.', { status: 403 })

  const headers = new Headers({
    'Content-Type': file.content_type,
    'Content-Disposition': `inline; filename*=UTF-8''${encodeURIComponent(file.name)}`,
    'Accept-Ranges': 'bytes',
    // Somebody's upload must never run as a page of this origin.
    'Content-Security-Policy':
      "sandbox; default-src 'none'; style-src 'unsafe-inline'; img-src 'self'; media-src 'self'",
    'X-Content-Type-Options': 'nosniff',
  })
  const size = file.bytes.byteLength
  // Takes one range that has a start. Others, such as `bytes=-500` or a list of ranges, do not
  // match and get the whole file.
  const range = /^bytes=(\d+)-(\d*)$/.exec(request.headers.get('range') ?? '')
  if (!range) return new Response(file.bytes, { headers })
  const start = Number(range[1])
  // The end is inclusive and held within the file. Of 1000 bytes, `bytes=900-` gives 900 to 999
  // and `bytes=0-4999` gives 0 to 999, while a start at 1000 is answered with 416.
  const end = Math.min(range[2] ? Number(range[2]) : size - 1, size - 1)
  if (start > end) return new Response(null, { status: 416, headers: { 'Content-Range': `bytes */${size}` } })
  headers.set('Content-Range', `bytes ${start}-${end}/${size}`)
  // `subarray` leaves out its end, hence the added 1.
  return new Response(file.bytes.subarray(start, end + 1), { status: 206, headers })
}

export function isFileAddress(url: string): boolean {
  // The slash is part of the test, so a longer host name that begins with the same text does not
  // pass.
  return url.startsWith(`${FILES_ORIGIN}/`)
}

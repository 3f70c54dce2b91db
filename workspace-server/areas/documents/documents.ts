/*
 * Serves a company's document inbox: a searchable list in tabs, one document with its actions, its
 * history, uploads and the original file. Requests pass through `companyOf`, which checks access
 * and brings the documents up to date before anything is read. Changes to a document go through
 * commands set up by `handle`, which checks that the document is as the caller last saw it,
 * changes it and notes an event. What a document shows and allows follows from its status, by way
 * of `tabOf`, `rowOf` and `actionsOf`.
 */
import { Refusal } from '../../core/answers.ts'
import { CommandEnded, type Command } from '../../core/commands.ts'
import type { Area, Call } from '../../core/core.ts'
import { DIRECT } from '../../core/people.ts'
import { optionalText, pageSize, text, whole } from '../../core/request.ts'
import { receiveFile } from '../drive/form.ts'
import { drawPaper, type Paper } from './papers.ts'
import { sampleDocuments } from './sample.ts'
import { createDocumentStore, DOCUMENT_TABLES, foundIn, type Found, type StoredDocument } from './store.ts'

const BASE = '/api/document-inbox'
/**
 * 100 MiB, or 104,857,600 bytes; a file of exactly this size is still accepted.
 */
const MOST_BYTES = 100 * 1024 * 1024

/**
 * A status without an entry, such as 'in_dispute' in the sample, gets null as its label.
 */
const LABELS: Readonly<Record<string, string>> = {
  unread: 'Venter på lesing',
  reading: 'Leses',
  awaiting_confirmation: 'Venter på bekreftelse',
  needs_review: 'Klar til gjennomgang',
  quarantined: 'I karantene',
  read_failed: 'Kunne ikke leses',
  completed: 'Ferdig',
  archived: 'Arkivert',
}
const DONE = ['completed', 'archived']
/**
 * The order matters: `slice(0, 2)` is used below to pick 'unread' and 'reading', the two in which
 * nothing has been read yet. A new status of that kind must go among the first two, and those
 * slices be widened.
 */
const UNDER_WAY = ['unread', 'reading', 'awaiting_confirmation']
/**
 * A status in neither list lands in 'needs_you', so an unknown one is put before a person instead
 * of vanishing.
 */
const tabOf = (status: string) =>
  DONE.includes(status) ? 'done' : UNDER_WAY.includes(status) ? 'in_progress' : 'needs_you'

/** Papers that came to a company, and what became of them. */
export const documentsArea: Area = {
  tables: DOCUMENT_TABLES,

  routes(app, core) {
    const { bodies, clock, commands, db, people, webPages } = core
    const documents = createDocumentStore(core)

    /** The company that a call names, once it is clear that the caller works there. */
    const companyOf = (c: Call) => {
      // Access is checked before anything else is told. `settle` comes last but before any query,
      // because statuses move with the clock and would otherwise be out of date.
      const company = text(c.req.query('company'))
      people.requireCompany(c.var.me, company)
      if (company === DIRECT) throw new Refusal(404, 'Velg et firma.')
      documents.settle()
      return company
    }

    app.get(`${BASE}/workbench`, c => {
      const company = companyOf(c)
      const tab = c.req.query('tab') ?? 'needs_you'
      const [limit, offset] = [pageSize(c, 30), whole(c.req.query('offset')) ?? 0]
      const q = text(c.req.query('q')).trim().toLocaleLowerCase('nb')
      const all = db.all<StoredDocument>(
        'SELECT * FROM inbox_documents WHERE company = ? AND in_inbox = 1 ORDER BY received_at DESC, document_id',
        company,
      )
      const counts = { needs_you: 0, in_progress: 0, done: 0, all: all.length }
      // Counted before the tab and the search narrow the rows, so the numbers on the tabs stay put
      // while somebody searches.
      for (const { status } of all) counts[tabOf(status)] += 1
      const rows = all.filter(row =>
        (tab === 'all' || tabOf(row.status) === tab)
        && `${row.title}\n${row.filename}\n${row.sender_email}`.toLocaleLowerCase('nb').includes(q))
      // With 65 matches, limit 30 and offset 30 this gives rows 30 to 59, and `has_more` is true
      // as 65 > 60; at offset 60 it is false.
      const page = rows.slice(offset, offset + limit)
      return c.json({ rows: page.map(rowOf), counts, has_more: rows.length > offset + limit, offset, limit })
    })

    app.get(`${BASE}/workbench/:id`, c => {
      const document = documents.find(companyOf(c), c.req.param('id'))
      // What was found may be stored before the reading is over, as in the sample, so the answer
      // below leaves `ai` empty until then.
      const { ai, outcome, reason, registered } = foundIn(document)
      return c.json({
        document: rowOf(document),
        registered: registered ?? null,
        actions: actionsOf(document),
        ai: UNDER_WAY.slice(0, 2).includes(document.status) ? {} : (ai ?? {}),
        outcome: outcome ?? null,
        processing: { reason: reason ?? null },
      })
    })

    app.get(`${BASE}/workbench/:id/history`, c => {
      // Events are fetched by document id alone; looking the document up under the caller's
      // company first ties them to that company.
      const { document_id } = documents.find(companyOf(c), c.req.param('id'))
      return c.json({ events: documents.events(document_id) })
    })

    app.get(`${BASE}/address`, c => {
      const company = companyOf(c)
      const isOpen = company === 'solbakken'
      return c.json({ address: `bilag@${company}.example`, delivery: isOpen ? 'active' : 'unconfigured', status: 'active' })
    })

    app.post(`${BASE}/documents`, async c => {
      const company = companyOf(c)
      const file = await receiveFile(c, core, found => found)
      const { filename, id, size } = file
      const type = typeOf(filename, file.mimeType)
      // The file is already stored when it can be judged, so a refusal has to remove it again. The
      // type is tested first: an empty .docx gets 415, not 400.
      if (!size || size > MOST_BYTES || !type) {
        bodies.remove(id)
        if (!type) throw new Refusal(415, 'Filtypen støttes ikke.')
        throw size ? new Refusal(413, 'Filen er for stor.') : new Refusal(400, 'Filen er tom.')
      }
      return c.json({ duplicate: await documents.add(company, id, { name: filename, type, source: 'desk' }) })
    })

    app.get('/api/documents/:id/content', async c => {
      const document = documents.find(companyOf(c), c.req.param('id'))
      const { body, filename, mime_type, paper } = document
      const how = c.req.query('download') === '1' ? 'attachment' : 'inline'
      // The type rests on what the sender stated or on the name's ending, so browsers are told not
      // to guess another and to open the file sandboxed. The encoded `filename*` carries letters
      // such as æ and ø, which a plain header value may not.
      const headers = {
        'Content-Type': mime_type,
        'Content-Disposition': `${how}; filename*=UTF-8''${encodeURIComponent(filename)}`,
        'Content-Security-Policy': 'sandbox',
        'X-Content-Type-Options': 'nosniff',
      }
      if (body) return new Response(bodies.read(body), { headers: { ...headers, 'Content-Length': String(bodies.size(body)) } })
      // A document without stored bytes must have a paper to draw. The header still takes its type
      // from the row, so the row's type has to match the kind of paper.
      const { bytes } = await drawPaper(JSON.parse(paper!) as Paper)
      return new Response(bytes, { headers: { ...headers, 'Content-Length': String(bytes.length) } })
    })

    /** Each action is made for a document as the person saw it. */
    const handle = (
      name: string,
      act: (document: StoredDocument, me: string, note: string | undefined) => { status: string; found?: Found; reading_since?: number },
    ) =>
      commands.handle(`document_inbox.${name}`, {
        isShared: true,
        work(me: string, { company, payload }: Command) {
          documents.settle()
          const document = documents.find(company, text(payload.document_id))
          const expected = optionalText(payload.expected_updated_at)
          // The stamps are compared as text, which follows time as long as both are ISO strings of
          // one format. A caller who sends no stamp skips that comparison, but a finished document
          // is refused either way.
          if ((expected && expected < document.updated_at) || DONE.includes(document.status)) {
            throw new CommandEnded('conflict', 'Dokumentet er endret.')
          }
          const reason = optionalText(payload.note)
          // `act` throws `CommandEnded` before `change` is reached, so a refused action neither
          // alters the document nor leaves an event.
          documents.change(document, act(document, me, reason))
          // Events have their own words for two of the actions; 'retry' keeps its name.
          const kind = { mark_reviewed: 'reviewed', archive: 'archived' }[name] ?? name
          documents.note(document.document_id, { kind, actor: people.find(me)?.name, reason })
        },
      })
    // Spreads the earlier findings, so that the row and summary survive next to the outcome.
    const ended = (document: StoredDocument, me: string, status: string) => {
      const outcome = { status, actor: people.find(me)?.name ?? me, at: clock.iso() }
      return { status, found: { ...foundIn(document), outcome } }
    }
    handle('mark_reviewed', (document, me) => {
      // Refuses documents still unread or being read, and also quarantined ones.
      if (!actionsOf(document).can_mark_reviewed) throw new CommandEnded('failed', 'Dokumentet må leses først.')
      return ended(document, me, 'completed')
    })
    handle('archive', (document, me, note) => {
      if (!note?.trim()) throw new CommandEnded('failed', 'Skriv en begrunnelse.')
      return ended(document, me, 'archived')
    })
    // Puts the document back at the start, with its reading time counted from now.
    handle('retry', () => ({ status: 'unread', reading_since: clock.now() }))

    webPages.add('/s/dokument-innboks', 'Dokumentinnboks', undefined, 'Her rettes det som ble lest av dokumentene.')
  },

  sample: sampleDocuments,
}

/**
 * Spreading `false` adds nothing, so a document being read has no `total_amount` or supplier. The
 * processing fields come after the spread, so a read field of the same name cannot replace them.
 */
function rowOf(document: StoredDocument) {
  const { document_id, title, filename, mime_type, source, sender_email, received_at, updated_at, status } = document
  const { reason, row } = foundIn(document)
  const isRead = !UNDER_WAY.slice(0, 2).includes(status)
  return {
    document_id, title, filename, mime_type, source, sender_email, received_at, created_at: received_at, updated_at,
    ...(isRead && row),
    processing_status: status,
    processing_label: LABELS[status] ?? null,
    reason: reason ?? null,
  }
}

/**
 * For example, 'needs_review' can be reviewed, archived and retried, 'quarantined' only archived
 * or retried, and 'reading' none of these. Correcting needs a total that was read, so a plain
 * letter cannot be corrected, while a completed invoice can.
 */
function actionsOf({ status, found }: StoredDocument) {
  const isOpen = !DONE.includes(status)
  const isRead = isOpen && !UNDER_WAY.slice(0, 2).includes(status)
  return {
    can_correct: !UNDER_WAY.slice(0, 2).includes(status) && status !== 'quarantined' && Boolean((JSON.parse(found) as Found).row?.total_amount),
    can_mark_reviewed: isRead && status !== 'quarantined',
    can_archive: isRead,
    can_retry: isRead,
    completion_reason: status === 'quarantined' ? 'Avsenderen er ukjent, så dokumentet kan bare arkiveres.' : null,
    retry_reason: isOpen && !isRead ? 'Dokumentet leses allerede.' : null,
  }
}

const TYPES: Readonly<Record<string, string>> = {
  pdf: 'application/pdf', png: 'image/png', jpg: 'image/jpeg', jpeg: 'image/jpeg', webp: 'image/webp',
}

/** The type as it was sent, or by the name's ending; undefined for a file that nobody could read. */
function typeOf(name: string, sent: string): string | undefined {
  if (Object.values(TYPES).includes(sent)) return sent
  // Only the vague octet-stream lets the name decide: "Bilag.PDF" becomes application/pdf, while a
  // .pdf sent as application/msword stays undefined.
  return sent === 'application/octet-stream' ? TYPES[name.split('.').at(-1)!.toLowerCase()] : undefined
}

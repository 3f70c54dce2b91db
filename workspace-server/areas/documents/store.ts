import { createHash, randomBytes } from 'node:crypto'
import { Refusal } from '../../core/answers.ts'
import type { Core } from '../../core/core.ts'

export const DOCUMENT_TABLES = `
CREATE TABLE IF NOT EXISTS inbox_documents (
  document_id TEXT PRIMARY KEY, company TEXT NOT NULL, in_inbox INTEGER NOT NULL, title TEXT, filename TEXT NOT NULL,
  mime_type TEXT NOT NULL, source TEXT NOT NULL, sender_email TEXT, received_at TEXT NOT NULL, updated_at TEXT NOT NULL,
  status TEXT NOT NULL, read_as TEXT NOT NULL, reading_since INTEGER, found TEXT NOT NULL, paper TEXT, body TEXT, hash TEXT
);
CREATE INDEX IF NOT EXISTS inbox_documents_by_company ON inbox_documents (company, received_at);
CREATE UNIQUE INDEX IF NOT EXISTS inbox_documents_by_hash ON inbox_documents (company, hash);
CREATE TABLE IF NOT EXISTS inbox_events (document_id TEXT NOT NULL, at TEXT NOT NULL, event TEXT NOT NULL);
CREATE INDEX IF NOT EXISTS inbox_events_by_document ON inbox_events (document_id, at);
`

/** What was read from a document, and what people made of it. */
export type Found = {
  /** Columns of the list, as they are on the wire. */
  row?: Readonly<Record<string, unknown>>
  ai?: { summary?: string; error?: string; text?: string }
  reason?: string
  registered?: Readonly<Record<string, unknown>>
  outcome?: { status: string; actor: string; at: string }
}

export type StoredDocument = {
  document_id: string
  company: string
  /** Originals of vouchers may be stored without ever having been in the inbox. */
  in_inbox: number
  title: string | null
  filename: string
  mime_type: string
  source: string
  sender_email: string | null
  received_at: string
  updated_at: string
  status: string
  /** What it becomes once it was read. */
  read_as: string
  reading_since: number | null
  found: string
  /** Drawn when it is opened. Whatever came from outside has a `body` in place of it. */
  paper: string | null
  body: string | null
  hash: string | null
}

export type DocumentEvent = { kind: string; actor?: string; reason?: string } & Readonly<Record<string, unknown>>

/** Each step of reading ends so long after it began. */
const STEPS = [['unread', 2500], ['reading', 9000]] as const

type NewFile = { name: string; type: string; source: 'chat' | 'desk' }

export function createDocumentStore({ bodies, clock, db }: Pick<Core, 'bodies' | 'clock' | 'db'>) {
  const find = (company: string, id: string) =>
    db.get<StoredDocument>('SELECT * FROM inbox_documents WHERE document_id = ? AND company = ?', id, company)

  return {
    /** Nothing reads here; documents go on by the clock, whenever somebody looks. */
    settle() {
      const now = clock.now()
      const [[, begins], [, ends]] = STEPS
      db.run(
        `UPDATE inbox_documents SET status = read_as, reading_since = NULL, updated_at = ? WHERE reading_since <= ?`,
        clock.iso(),
        now - ends,
      )
      db.run(
        `UPDATE inbox_documents SET status = 'reading', updated_at = ? WHERE status = 'unread' AND reading_since <= ?`,
        clock.iso(),
        now - begins,
      )
    },

    find(company: string, id: string): StoredDocument {
      const row = find(company, id)
      if (!row) throw new Refusal(404, 'Dokumentet finnes ikke i innboksen.')
      return row
    },

    /** Takes a file that lies in `bodies`. Answers whether the company had the same one before. */
    async add(company: string, body: string, { name, type, source }: NewFile): Promise<boolean> {
      const digest = createHash('sha256')
      for await (const part of bodies.read(body)) digest.update(part)
      const at = clock.iso()
      const isNew = db.run(
        `INSERT OR IGNORE INTO inbox_documents (document_id, company, in_inbox, title, filename, mime_type, source,
           received_at, updated_at, status, read_as, reading_since, found, body, hash)
         VALUES (?, ?, 1, ?, ?, ?, ?, ?, ?, 'unread', 'needs_review', ?, '{}', ?, ?)`,
        randomBytes(12).toString('hex'), company, name, name, type, source, at, at, clock.now(), body,
        digest.digest('hex'),
      )
      if (!isNew) bodies.remove(body)
      return !isNew
    },

    change(document: StoredDocument, changes: Partial<Pick<StoredDocument, 'status' | 'reading_since'>> & { found?: Found }) {
      const { status = document.status, reading_since = null, found } = changes
      db.run(
        'UPDATE inbox_documents SET status = ?, reading_since = ?, found = ?, updated_at = ? WHERE document_id = ?',
        status,
        reading_since,
        found ? JSON.stringify(found) : document.found,
        clock.iso(),
        document.document_id,
      )
    },

    note(id: string, event: DocumentEvent, at = clock.iso()) {
      db.run('INSERT INTO inbox_events (document_id, at, event) VALUES (?, ?, ?)', id, at, JSON.stringify(event))
    },
    events: (id: string) =>
      db
        .all<{ at: string; event: string }>('SELECT at, event FROM inbox_events WHERE document_id = ? ORDER BY at DESC', id)
        .map(({ at, event }) => ({ ...(JSON.parse(event) as DocumentEvent), at })),
  }
}

export const foundIn = ({ found }: StoredDocument) => JSON.parse(found) as Found

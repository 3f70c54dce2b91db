import { randomUUID } from 'node:crypto'
import type { Core } from '../../core/core.ts'

export const MAIL_TABLES = `
CREATE TABLE IF NOT EXISTS mailboxes (
  owner TEXT NOT NULL, id TEXT NOT NULL, address TEXT NOT NULL, name TEXT NOT NULL, color TEXT NOT NULL,
  is_primary INTEGER NOT NULL, PRIMARY KEY (owner, id)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS mail_threads (
  id INTEGER PRIMARY KEY, owner TEXT NOT NULL, mailbox TEXT NOT NULL, starred INTEGER NOT NULL DEFAULT 0,
  folder TEXT NOT NULL DEFAULT ''
);
CREATE TABLE IF NOT EXISTS mails (
  id INTEGER PRIMARY KEY, thread INTEGER NOT NULL, letter TEXT NOT NULL, direction TEXT NOT NULL,
  from_name TEXT NOT NULL, from_email TEXT NOT NULL, to_addresses TEXT NOT NULL, cc_addresses TEXT NOT NULL,
  bcc_addresses TEXT NOT NULL, subject TEXT NOT NULL, body_text TEXT NOT NULL, body_html TEXT NOT NULL,
  received_at TEXT NOT NULL, read_at TEXT, attachments TEXT NOT NULL, words TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS mails_of_thread ON mails (thread, received_at);
`

export type Mailbox = {
  owner: string
  id: string
  address: string
  name: string
  color: string
  is_primary: number
}

export type MailFile = { filename: string; content_type: string; size_bytes: number; file: string }

export type Letter = {
  from: { name: string; email: string }
  to: string[]
  cc?: string[]
  bcc?: string[]
  subject: string
  text?: string
  html?: string
  files?: MailFile[]
  /** Milliseconds since the epoch; now when it is left out. */
  at?: number
  /** The letter itself, of which the sender and each recipient have a copy. */
  letter?: string
}

/** Everybody's copies of the mail that they have sent and received, each in a thread of its own mailbox. */
export function createMailboxes({ clock, db }: Pick<Core, 'clock' | 'db'>) {
  const of = (owner: string) =>
    db.all<Mailbox>('SELECT * FROM mailboxes WHERE owner = ? ORDER BY is_primary DESC, id', owner)

  function store(mailbox: Mailbox, direction: 'inbound' | 'outbound', mail: Letter, thread = 0, read = false): number {
    const at = clock.iso(mail.at)
    if (!thread) {
      db.run('INSERT INTO mail_threads (owner, mailbox) VALUES (?, ?)', mailbox.owner, mailbox.id)
      thread = lastId()
    } else if (direction === 'inbound') {
      // An answer brings back what was put away.
      db.run("UPDATE mail_threads SET folder = '' WHERE id = ?", thread)
    }
    const { from, to, cc = [], bcc = [], subject, text = '', html = '', files = [], letter = randomUUID() } = mail
    db.run(
      `INSERT INTO mails (thread, letter, direction, from_name, from_email, to_addresses, cc_addresses, bcc_addresses,
         subject, body_text, body_html, received_at, read_at, attachments, words)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      thread,
      letter,
      direction,
      from.name,
      from.email,
      JSON.stringify(to),
      JSON.stringify(cc),
      // Nobody else sees them.
      JSON.stringify(direction === 'outbound' ? bcc : []),
      subject,
      text,
      html,
      at,
      read || direction === 'outbound' ? at : null,
      JSON.stringify(files),
      [subject, from.name, from.email, ...to, text || html.replaceAll(/<[^>]*>/g, ' ')].join('\n').toLowerCase(),
    )
    return thread
  }

  const lastId = () => db.get<{ id: number }>('SELECT last_insert_rowid() AS id')!.id

  const ownThread = ({ owner, id }: Mailbox, thread?: number) =>
    db.get<{ id: number }>('SELECT id FROM mail_threads WHERE id = ? AND owner = ? AND mailbox = ?', thread, owner, id)?.id

  /** Where a mailbox keeps its copy of a letter. */
  const threadWith = ({ owner, id }: Mailbox, letter?: string) =>
    db.get<{ id: number }>(
      `SELECT t.id FROM mail_threads t JOIN mails m ON m.thread = t.id
       WHERE m.letter = ? AND t.owner = ? AND t.mailbox = ? LIMIT 1`,
      letter,
      owner,
      id,
    )?.id

  return {
    of,
    store,
    open(mailbox: Omit<Mailbox, 'is_primary'> & { is_primary?: boolean }): Mailbox {
      const { owner, id, address, name, color, is_primary = false } = mailbox
      db.run('INSERT INTO mailboxes VALUES (?, ?, ?, ?, ?, ?)', owner, id, address, name, color, is_primary)
      return { owner, id, address, name, color, is_primary: Number(is_primary) }
    },
    /**
     * Sends from a mailbox. Those of the recipients who have one here get the letter; `answers` is what it replies to.
     * `thread` counts only if it lies in that mailbox.
     */
    send(mailbox: Mailbox, mail: Letter, { thread, answers }: { thread?: number; answers?: string }): void {
      const sent = { ...mail, letter: randomUUID() }
      store(mailbox, 'outbound', sent, ownThread(mailbox, thread) ?? threadWith(mailbox, answers))
      const addresses = new Set([...mail.to, ...(mail.cc ?? []), ...(mail.bcc ?? [])].map(address => address.toLowerCase()))
      for (const address of addresses) {
        for (const recipient of db.all<Mailbox>('SELECT * FROM mailboxes WHERE address = ?', address)) {
          store(recipient, 'inbound', sent, threadWith(recipient, answers))
        }
      }
    },
  }
}

/*
 * Keeps a table of mail threads per owner and lists the caller's own, newest first. The sample
 * data gives Ingrid two of them, which the route then reads back.
 */
import type { Area } from '../core/core.ts'
import { pageSize } from '../core/request.ts'

/**
 * What the client gets of a thread; owner and unread mark stay in the table.
 */
type Thread = {
  connection_id: string
  thread_id: string
  last_received_at: string
  from_name: string
  from_email: string
  subject: string
}

/** Mail from outside, as far as clients tell of it: which threads somebody hasn't read. */
export const mailArea: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS mail_threads (
      owner TEXT NOT NULL, connection_id TEXT NOT NULL, thread_id TEXT NOT NULL, last_received_at TEXT NOT NULL,
      from_name TEXT NOT NULL, from_email TEXT NOT NULL, subject TEXT NOT NULL, unread INTEGER NOT NULL DEFAULT 1,
      PRIMARY KEY (owner, connection_id, thread_id)
    ) WITHOUT ROWID;`,

  sample({ clock, db }, { email }) {
    const letters = [
      ['t1', 'Mølla på Toten', 'ordre@molla.example', 'Leveringen av rugmel kommer torsdag'],
      ['t2', 'Hotell Fjellstua', 'frokost@fjellstua.example', 'Rundstykker til 40 gjester?'],
    ] as const
    for (const [id, name, address, subject] of letters) {
      // `unread` is left to its default of 1, so both threads show up as unread. A second run for
      // the same owner would break the primary key.
      db.run(
        `INSERT INTO mail_threads (owner, connection_id, thread_id, last_received_at, from_name, from_email, subject)
         VALUES (?, 'primary', ?, ?, ?, ?, ?)`,
        email('Ingrid'),
        id,
        clock.iso(),
        name,
        address,
        subject,
      )
    }
  },

  routes(app, { db }) {
    app.get('/api/inbox/threads', c => {
      // With `unread_only=true` the bound value is 0 and the unread test decides. Otherwise it is
      // 1, which makes the bracket true for read threads too.
      const threads = db.all<Thread>(
        `SELECT connection_id, thread_id, last_received_at, from_name, from_email, subject FROM mail_threads
         WHERE owner = ? AND (unread = 1 OR ?) ORDER BY last_received_at DESC LIMIT ?`,
        c.var.me,
        c.req.query('unread_only') === 'true' ? 0 : 1,
        pageSize(c),
      )
      return c.json({ threads })
    })
  },
}

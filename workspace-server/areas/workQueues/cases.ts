/*
 * Serves a company's shared mail threads and the chats handed over by its bot, for reading only.
 * Each route takes the company from the query through companyOf, which refuses callers who don't
 * belong to it before rows go out. Lists are cut into pages and stripped of columns the client
 * doesn't get, while a thread's messages have a route of their own. The word search at the end is
 * exported and serves the ticket list too.
 */
import { Refusal } from '../../core/answers.ts'
import type { Area, Call } from '../../core/core.ts'
import { pageSize, text, whole } from '../../core/request.ts'
import { sampleCases } from './sampleCases.ts'

type Thread = {
  thread_id: string
  company: string
  connection_id: string
  subject: string
  snippet: string
  from_name: string
  from_email: string
  unread_count: number
  last_received_at: string
  assignee: string | null
  queue: string | null
  /**
   * JSON text with the whole exchange, left out of the list and parsed when one thread is opened.
   */
  messages: string
}
type Handoff = {
  case_id: string
  company: string
  category: string
  /**
   * Stored as an INTEGER, so a row holds 0 or 1 here until shown turns it into a real boolean.
   */
  escalate: boolean
  escalate_reason: string
  subject: string
  updated_at: string
  gemini_draft_html: string | null
  draft_preview: string | null
}

/** The mailboxes that a company's people share, and the chats that its bot has handed over to them. */
export const casesArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS case_mailboxes (company TEXT NOT NULL, connection_id TEXT PRIMARY KEY, connected_email TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS case_threads (
  thread_id TEXT PRIMARY KEY, company TEXT NOT NULL, connection_id TEXT NOT NULL, subject TEXT NOT NULL,
  snippet TEXT NOT NULL, from_name TEXT NOT NULL, from_email TEXT NOT NULL, unread_count INTEGER NOT NULL,
  last_received_at TEXT NOT NULL, assignee TEXT, queue TEXT, messages TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS case_handoffs (
  case_id TEXT PRIMARY KEY, company TEXT NOT NULL, category TEXT NOT NULL, escalate INTEGER NOT NULL,
  escalate_reason TEXT NOT NULL, subject TEXT NOT NULL, updated_at TEXT NOT NULL, gemini_draft_html TEXT, draft_preview TEXT
);
`,

  routes(app, { db, people }) {
    // Reads and checks in one step, so its result can go straight into a query.
    const companyOf = (c: Call) => {
      const company = text(c.req.query('company'))
      people.requireCompany(c.var.me, company)
      return company
    }

    app.get('/api/company-inbox/accounts', c =>
      c.json({
        accounts: db.all('SELECT connection_id, connected_email FROM case_mailboxes WHERE company = ?', companyOf(c)),
      }))

    app.get('/api/company-inbox/threads', c => {
      const company = companyOf(c)
      const { account, assignee, q, queue } = c.req.query()
      // SQL picks the company and the order, and the rest is filtered in memory. A missing filter
      // lets everything through, and an assignee other than me has no effect.
      const found = db
        .all<Thread>('SELECT * FROM case_threads WHERE company = ? ORDER BY last_received_at DESC', company)
        .filter(thread =>
          (!account || thread.connection_id === account)
          && (assignee !== 'me' || thread.assignee === c.var.me)
          && (!queue || thread.queue === queue)
          && holds(q, thread.subject, thread.from_name, thread.from_email, thread.snippet))
      // Counts rows after filtering: offset 30 with a page of 30 gives the 31st to the 60th match,
      // and an offset past the end gives an empty list.
      const offset = whole(c.req.query('offset')) ?? 0
      return c.json({
        threads: found
          .slice(offset, offset + pageSize(c, 30))
          .map(({ company: _company, assignee: _assignee, queue: _queue, messages: _messages, ...shown }) => shown),
        assignee_truncated: false,
        view_truncated: false,
      })
    })

    app.get('/api/company-inbox/threads/:id/messages', c => {
      const thread = db.get<Thread>('SELECT * FROM case_threads WHERE thread_id = ?', c.req.param('id'))
      // companyOf runs even when no thread was found, so an outsider is refused before the 404. An
      // unknown id gives undefined, which differs from the company and ends here too.
      if (thread?.company !== companyOf(c)) throw new Refusal(404, 'Saken finnes ikke.')
      return c.json({ messages: JSON.parse(thread.messages) as unknown })
    })

    const shown = ({ company: _company, escalate, ...handoff }: Handoff) => ({ ...handoff, escalate: Boolean(escalate) })
    app.get('/api/cs/bot-handoffs', c => {
      const sql = 'SELECT * FROM case_handoffs WHERE company = ? ORDER BY updated_at DESC LIMIT ?'
      return c.json({ cases: db.all<Handoff>(sql, companyOf(c), pageSize(c, 60)).map(shown) })
    })
    app.get('/api/cs/bot-handoffs/:id', c => {
      const handoff = db.get<Handoff>('SELECT * FROM case_handoffs WHERE case_id = ?', c.req.param('id'))
      if (handoff?.company !== companyOf(c)) throw new Refusal(404, 'Samtalen finnes ikke.')
      return c.json({ case: shown(handoff) })
    })
  },

  sample: sampleCases,
}

/** Whether every word of a search stands somewhere in these texts. */
export function holds(search: string | undefined, ...texts: string[]): boolean {
  // The space between texts keeps the end of one and the start of the next from forming a word
  // together.
  const all = texts.join(' ').toLowerCase()
  // An empty or missing search splits into one empty word, which stands in every text, so it
  // matches everything. Words may be parts of longer ones and come from different texts.
  return (search ?? '').toLowerCase().split(/\s+/).every(word => all.includes(word))
}

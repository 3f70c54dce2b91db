/*
 * Finds messages that contain the query, in conversations where the caller is still a member, and
 * answers with a snippet of each. The query is lowercased here and the bodies in SQL by `FOLDED`,
 * so both sides must fold alike to meet.
 */
import type { Area } from '../core/core.ts'
import { optionalText, pageSize } from '../core/request.ts'

/** SQLite folds the case of A to Z alone. */
const FOLDED = `replace(replace(replace(lower(m.body), 'Æ', 'æ'), 'Ø', 'ø'), 'Å', 'å')`
const BEFORE = 60
const SNIPPET = 160

type Hit = { conversation_id: string; message_seq: number; sender_email: string; created_at: string; body: string }

/** Search in the messages of one company; those of secure conversations can't be read here. */
export const searchArea: Area = {
  routes(app, { db, people }) {
    app.get('/api/team-chat/search', c => {
      const company = c.req.query('company') ?? ''
      const query = (c.req.query('q') ?? '').trim().toLowerCase()
      const only = optionalText(c.req.query('conversation_id'))
      // Within one conversation the company check is skipped, since the query below demands
      // membership anyway; a guest from elsewhere can thus search there.
      if (!only) people.requireCompany(c.var.me, company)
      if (query.length < 2) return c.json({ results: [] })
      // `instr` takes the query literally, so `%` and `_` are ordinary characters, unlike with
      // LIKE.
      const hits = db.all<Hit>(
        `SELECT m.conversation_id, m.seq AS message_seq, m.sender AS sender_email, m.created_at, m.body
         FROM members mine JOIN conversations c ON c.id = mine.conversation_id JOIN messages m ON m.conversation_id = c.id
         WHERE mine.email = ? AND mine.left_at IS NULL AND c.company = ? AND (? IS NULL OR c.id = ?)
           AND m.deleted = 0 AND instr(${FOLDED}, ?) ORDER BY m.created_at DESC LIMIT ?`,
        c.var.me,
        company,
        only,
        only,
        query,
        pageSize(c, 40, 100),
      )
      return c.json({ results: hits.map(({ body, ...hit }) => ({ ...hit, snippet: snippetOf(body, query) })) })
    })
  },
}

/** A card is written as JSON, which nobody reads. */
const CARD = /^```(?:zelto-card|zeltocard|kort)[ \t]*\n[^]*?(?:^```[ \t]*$|$(?![^]))/gim

function snippetOf(body: string, query: string): string {
  const words = body.replaceAll(CARD, 'Kort')
  // A match at 100 starts the snippet at 40, with an ellipsis; one at 20 starts it at 0, without.
  // If the match was inside a card, `indexOf` gives -1 and the snippet is the beginning of the
  // message.
  const start = Math.max(words.toLowerCase().indexOf(query) - BEFORE, 0)
  return `${start ? '…' : ''}${words.slice(start, start + SNIPPET)}`
}

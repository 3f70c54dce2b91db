/** Calls that the assistant wants to make. They wait for the person, and run with that person's rights. */
import { randomBytes } from 'node:crypto'
import { Refusal } from '../../core/answers.ts'
import type { App, Call, Core } from '../../core/core.ts'
import { readBody, text } from '../../core/request.ts'

/**
 * `body` is the JSON text that is sent when the operation runs, and `used` goes from 0 to 1 once.
 */
export const OPERATION_TABLES = `
CREATE TABLE IF NOT EXISTS assistant_operations (
  id TEXT PRIMARY KEY, owner TEXT NOT NULL, method TEXT NOT NULL, path TEXT NOT NULL, body TEXT NOT NULL,
  note TEXT NOT NULL, created_at INTEGER NOT NULL, used INTEGER NOT NULL DEFAULT 0
);
`

/**
 * Ten minutes, counted from `created_at`. An operation exactly that old is already refused.
 */
const LIFE_MS = 10 * 60_000

type Operation = { id: string; method: string; path: string; body: string; note: string; created_at: number }
export type Offer = {
  operation: string
  reason: string
  method: 'POST' | 'PUT'
  path: string
  body: Record<string, unknown>
  /** Tells the person what came of it. */
  note: string
}

/** Answers the operation as an answer shows it. */
export function offerOperation({ clock, db }: Core, owner: string, offer: Offer) {
  const { body, method, note, operation, path, reason } = offer
  const id = randomBytes(16).toString('hex')
  db.run(
    'INSERT INTO assistant_operations (id, owner, method, path, body, note, created_at) VALUES (?, ?, ?, ?, ?, ?, ?)',
    id, owner, method, path, JSON.stringify(body), note, clock.now(),
  )
  // The note is left out, as it comes with the result of the run. `cli` reads «zelto post
  // /api/reminders» for the example.
  return { id, operation, method, path, reason, body, cli: `zelto ${method.toLowerCase()} ${path}` }
}

export function operationRoutes(app: App, { clock, conversations, db, messages }: Core): void {
  // What the example operation calls: a line in a group, by somebody who is in it.
  app.post('/api/reminders', async c => {
    const { client_token: clientToken, company, group, text: body } = await readBody(c)
    // Searches the caller's own conversations, so a group they are outside of and one that does
    // not exist get the same refusal.
    const row = conversations.rows(c.var.me, { company: text(company) }).find(one => one.title === group)
    if (!row || row.mode === 'secure') throw new Refusal(403, `Du er ikke med i «${text(group)}».`)
    messages.post(c.var.me, row.company_slug, row.conversation_id, { body: text(body), clientToken: text(clientToken) })
    return c.json({})
  })

  /** Each serves once. */
  const take = (c: Call): Operation => {
    // An unknown id, another owner, a used operation and an expired one all end in the same 404.
    const operation = db.get<Operation>(
      'SELECT * FROM assistant_operations WHERE id = ? AND owner = ? AND used = 0 AND created_at > ?',
      c.req.param('id'), c.var.me, clock.now() - LIFE_MS,
    )
    if (!operation) throw new Refusal(404, 'Forslaget er utløpt eller allerede brukt.')
    // Marked before the call is made, so a second press finds nothing. A call that fails has used
    // up the operation too.
    db.run('UPDATE assistant_operations SET used = 1 WHERE id = ?', operation.id)
    return operation
  }

  app.post('/backend/api/assistant/operations/:id/run', async c => {
    const { body, method, note, path } = take(c)
    const headers = { 'Content-Type': 'application/json', Cookie: c.req.header('cookie') ?? '' }
    // Goes through the app with the person's own cookie, so the route called makes its usual
    // checks. The outer answer is 200 even when the inner one is refused: a 403 shows up in
    // `status`, with its body in `result`.
    const answer = await app.request(new URL(path, c.req.url).href, { method, headers, body })
    const result: unknown = await answer.json().catch(() => null)
    return c.json({ status: answer.status, ok: answer.ok, result: answer.ok ? null : result, note })
  })

  app.post('/backend/api/assistant/operations/:id/reject', c => {
    // Uses up the operation, so it cannot be run after the refusal.
    take(c)
    return c.json({ status: 200, ok: true, result: null, note: 'Avvist.' })
  })
}

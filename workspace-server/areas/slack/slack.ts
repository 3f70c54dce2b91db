/*
 * Serves a read-only view of Slack from local tables, with a stand-alone consent page for
 * connecting an account. The client asks for a link, the person opens it and presses the button,
 * and the account row then counts as connected. Reading conversations and messages needs such a
 * connection, while the status answers without one. Membership is checked per conversation, so
 * people see only those they belong to.
 */
import { randomBytes } from 'node:crypto'
import { html } from 'hono/html'
import { Refusal } from '../../core/answers.ts'
import type { Area, Call, Core } from '../../core/core.ts'
import { pageSize } from '../../core/request.ts'
import { page } from '../signInPage.ts'
import { sampleSlack } from './sample.ts'

/**
 * SQLite has no boolean type, so connected is 0 or 1 here and becomes a boolean only in the status
 * answer.
 */
type Account = { email: string; team_id: string; team_name: string; connected: number }
/**
 * The message column holds JSON; number is the row's key and gives the order.
 */
type Message = { number: number; message: string }

/**
 * The same team_id as in the sample rows, so connecting again replaces a lost sample account
 * instead of adding a second one.
 */
const TEAM = { team_id: 'T100', team_name: 'Solbakken' }

/** What somebody's colleagues write in Slack. It belongs to the person, whatever company is chosen. */
export const slackArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS slack_accounts (
  email TEXT NOT NULL, team_id TEXT NOT NULL, team_name TEXT NOT NULL, connected INTEGER NOT NULL, PRIMARY KEY (email, team_id)
);
CREATE TABLE IF NOT EXISTS slack_requests (token TEXT PRIMARY KEY, email TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS slack_conversations (
  id TEXT PRIMARY KEY, kind TEXT NOT NULL, title TEXT NOT NULL, topic TEXT, members TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS slack_messages (number INTEGER PRIMARY KEY, conversation_id TEXT NOT NULL, message TEXT NOT NULL);
`,

  routes(app, { db }) {
    const accountsOf = (email: string) =>
      db.all<Account>('SELECT * FROM slack_accounts WHERE email = ? ORDER BY team_name', email)

    /** Not 401 for a lost connection: that would begin to repair the person's own login. */
    function requireConnection(c: Call): void {
      // One connected account is enough. Otherwise the code tells a lost connection, where rows
      // exist, from an account that was never connected.
      const accounts = accountsOf(c.var.me)
      if (accounts.some(({ connected }) => connected)) return
      throw accounts.length > 0
        ? new Refusal(409, 'Slack-tilkoblingen er borte.', { code: 'needs_reconnect' })
        : new Refusal(409, 'Ingen Slack-konto er koblet til.', { code: 'not_connected' })
    }
    // The members are a JSON array in a text column, so the filter runs here and not in SQL.
    // Addresses must match exactly, including case. The list of members is dropped before anything
    // is returned.
    const conversationsOf = (email: string) =>
      db
        .all<{ id: string; kind: string; title: string; topic: string | null; members: string }>(
          'SELECT * FROM slack_conversations ORDER BY rowid',
        )
        .filter(({ members }) => (JSON.parse(members) as string[]).includes(email))
        .map(({ members: _members, ...shown }) => shown)

    app.get('/api/slack/status', c => {
      const accounts = accountsOf(c.var.me).map(({ team_id, team_name, connected }) => (
        { team_id, team_name, connected: Boolean(connected) }))
      // The ids travel as one JSON array that json_each unfolds, so a single parameter serves any
      // number of conversations. With none it is "[]" and the count is 0.
      const ids = JSON.stringify(conversationsOf(c.var.me).map(({ id }) => id))
      const sql = 'SELECT count(*) AS count FROM slack_messages WHERE conversation_id IN (SELECT value FROM json_each(?))'
      // change_counter is the number of messages in the person's conversations, so it rises by one
      // with each new message there.
      return c.json({
        configured: true,
        connected: accounts.some(({ connected }) => connected),
        accounts,
        change_counter: db.get<{ count: number }>(sql, ids)!.count,
      })
    })

    app.get('/api/slack/oauth/url', c => {
      const token = randomBytes(18).toString('base64url')
      // Remembers whom the link was made for. The consent pages take the person from this row, not
      // from the request.
      db.run('INSERT INTO slack_requests (token, email) VALUES (?, ?)', token, c.var.me)
      // Built on the address of the request, so the link leads to the same host that the client
      // called.
      return c.json({ url: new URL(`/slack/tilgang/${token}`, c.req.url).href })
    })
    const [path, title] = ['/slack/tilgang/:token', 'Tilgang til Slack']
    // Undefined once the token is used or if it never existed; both pages then answer 404.
    const emailOf = (c: Call) =>
      db.get<{ email: string }>('SELECT email FROM slack_requests WHERE token = ?', c.req.param('token'))?.email
    app.get(path, c => {
      if (!emailOf(c)) return page(c, html`<h1>${title}</h1><p>Lenken er brukt. Begynn på nytt i Zelto Chat.</p>`, 404, title)
      // The form names no action, so it posts to the address it was opened at, token included.
      return page(c, html`<h1>${title}</h1>
        <p>Zelto Chat vil lese meldingene dine i Slack. Den kan ikke skrive noe der.</p>
        <form method="post"><button>Tillat</button></form>`, 200, title)
    })
    app.post(path, c => {
      const email = emailOf(c)
      if (!email) return page(c, html`<h1>${title}</h1><p>Lenken er brukt. Begynn på nytt i Zelto Chat.</p>`, 404, title)
      // Using up the link and connecting the account happen together; a failure between them would
      // otherwise cost the person the link without a connection.
      db.transaction(() => {
        // Removes all open links of this person, not just this one, so older ones stop working
        // too.
        db.run('DELETE FROM slack_requests WHERE email = ?', email)
        // The key is email and team_id, so an account whose connection was lost is overwritten
        // with connected = 1 instead of causing a conflict.
        db.run('INSERT OR REPLACE INTO slack_accounts VALUES (?, ?, ?, 1)', email, TEAM.team_id, TEAM.team_name)
      })
      return page(c, html`<h1>Slack er koblet til</h1><p>Gå tilbake til Zelto Chat.</p>`, 200, title)
    })

    app.delete('/api/slack/disconnect', c => {
      const team = c.req.query('team_id')
      // When the parameter is NULL, the column is compared with itself, and all of the person's
      // accounts go.
      db.run('DELETE FROM slack_accounts WHERE email = ? AND team_id = ifnull(?, team_id)', c.var.me, team)
      return c.json({ ok: true })
    })

    app.get('/api/slack/conversations', c => {
      requireConnection(c)
      return c.json({ conversations: conversationsOf(c.var.me) })
    })
    app.get('/api/slack/conversations/:id/messages', c => {
      requireConnection(c)
      const id = c.req.param('id')
      // A conversation that doesn't exist and one the person isn't in get the same answer.
      if (!conversationsOf(c.var.me).some(one => one.id === id)) throw new Refusal(404, 'Samtalen finnes ikke i Slack.')
      // Sorting downwards makes the limit keep the newest rows; they are turned round afterwards.
      // With messages 1 to 5 and a limit of 2, the query gives 5, 4 and the client gets 4, 5.
      const newest = db.all<Message>(
        'SELECT number, message FROM slack_messages WHERE conversation_id = ? ORDER BY number DESC LIMIT ?',
        id,
        pageSize(c, 200),
      )
      const messages = newest.toReversed().map(({ number, message }) => {
        // The email serves only to set is_me and is left out of the answer. Messages without one
        // compare undefined with the reader and count as somebody else's.
        const { email, ...shown } = JSON.parse(message) as { email?: string }
        return { id: `m${number}`, is_me: email === c.var.me, ...shown }
      })
      return c.json({ messages })
    })
  },

  sample: sampleSlack,
}

/** A colleague writes in Slack. Answers whether there is such a conversation. */
export function postInSlack({ clock, db }: Core, id: string, author: string, text: string): boolean {
  // Checked first so that no message is stored for an unknown conversation.
  if (!db.get('SELECT 1 FROM slack_conversations WHERE id = ?', id)) return false
  // Has the same fields as the sample messages but no email, so it appears to every reader as
  // written by another.
  const message = { author, text, files: [], sent_at: clock.iso(), edited: false, reply_count: 0 }
  db.run('INSERT INTO slack_messages (conversation_id, message) VALUES (?, ?)', id, JSON.stringify(message))
  return true
}

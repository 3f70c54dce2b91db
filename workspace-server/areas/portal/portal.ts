/** The workspace's side of the partner's portal: it vouches for those whom the partner knows as customers. */
import { Refusal } from '../../core/answers.ts'
import type { Area, Core } from '../../core/core.ts'
import { readBody, text } from '../../core/request.ts'
import { hashOf, newSecret } from '../../core/secrets.ts'

/** Whose messages and parcels a login sees. */
export const CUSTOMER = 'Solbakken Bakeri'
/**
 * How long a code can be exchanged: 300 000 milliseconds.
 */
const CODE_MS = 5 * 60_000

export const portalArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS portal_people (email TEXT PRIMARY KEY, is_customer INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS portal_codes (
  code_hash TEXT PRIMARY KEY, challenge TEXT NOT NULL, email TEXT NOT NULL, ends INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS portal_sessions (token_hash TEXT PRIMARY KEY, email TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS portal_messages (id INTEGER PRIMARY KEY, author TEXT NOT NULL, body TEXT NOT NULL);
`,
  routes(app, core) {
    app.post('/api/klientportal/auth/desktop/grant', async c => {
      const challenge = text((await readBody(c)).challenge)
      // A SHA-256 digest in base64url without padding has 43 characters. The exchange computes
      // such a digest from the verifier, so a challenge of another form could never match.
      if (!/^[\w-]{43}$/.test(challenge)) throw new Refusal(400, 'Utfordringen mangler.')
      const person = core.db.get<{ is_customer: number }>('SELECT * FROM portal_people WHERE email = ?', c.var.me)
      // No row means that the account isn't linked, which is a 404. A row with `is_customer` 0 is
      // a linked account without access, which is a 403. Of the samples, Marte gets a code and
      // Ingrid the 403.
      if (!person) throw new Refusal(404, 'Kontoen er ikke koblet til portalen.')
      if (!person.is_customer) return c.json({ error: 'no_access' }, 403)
      return c.json({ code: newPortalCode(core, challenge, c.var.me) })
    })
  },
  sample({ db }, { email }) {
    const add = (name: string, isCustomer: boolean) =>
      db.run('INSERT INTO portal_people (email, is_customer) VALUES (?, ?)', email(name), isCustomer)
    add('Marte', true)
    add('Ingrid', false)
    db.run('INSERT INTO portal_messages (author, body) VALUES (?, ?)', 'Marivent', 'Hei! Hva kan vi hjelpe med?')
  },
}

/** A code for one use, good only with the secret behind `challenge`. */
export function newPortalCode({ db, clock }: Core, challenge: string, email: string): string {
  const code = newSecret()
  const sql = 'INSERT INTO portal_codes (code_hash, challenge, email, ends) VALUES (?, ?, ?, ?)'
  // The table gets only the hash, so the code itself exists just in the return value and can't be
  // read back later.
  db.run(sql, hashOf(code), challenge, email, clock.now() + CODE_MS)
  return code
}

/** Signs somebody out of the portal alone. */
export function endPortalSessions({ db }: Core, email: string): void {
  // Ends the person's sessions in all browsers. Their cookies stay, but no longer lead to a row.
  db.run('DELETE FROM portal_sessions WHERE email = ?', email)
}

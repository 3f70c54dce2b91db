import type { Clock } from './clock.ts'
import type { Database } from './database.ts'
import type { Events } from './events.ts'
import { hashOf, newSecret } from './secrets.ts'

export const SESSION_TABLES = `
CREATE TABLE IF NOT EXISTS sessions (
  token_hash TEXT PRIMARY KEY, email TEXT NOT NULL, started_at INTEGER NOT NULL, renewed_at INTEGER NOT NULL,
  revoked INTEGER NOT NULL DEFAULT 0
) WITHOUT ROWID;
`

/** One of the names that the desktop process takes for a session cookie. */
export const SESSION_COOKIE = '__Secure-authjs.session-token'

const DAY_MS = 86_400_000
/** A session that lapsed can be renewed by the client… */
const RENEWAL_MS = 30 * DAY_MS
/** …until this long after the sign-in. */
const LIFE_MS = 180 * DAY_MS

export type SessionEnd = 'revoked' | 'expired' | 'absolute_expired'
export type SessionState = { email: string; ended: SessionEnd | null }

export type Sessions = ReturnType<typeof createSessions>

export function createSessions(db: Database, clock: Clock, events: Events) {
  const start = (email: string, startedAt = clock.now()) => {
    const token = newSecret()
    db.run(
      'INSERT INTO sessions (token_hash, email, started_at, renewed_at) VALUES (?, ?, ?, ?)',
      hashOf(token),
      email,
      startedAt,
      clock.now(),
    )
    return token
  }
  const find = (token: string) =>
    db.get<{ email: string; started_at: number; renewed_at: number; revoked: number }>(
      'SELECT * FROM sessions WHERE token_hash = ?',
      hashOf(token),
    )

  return {
    start: (email: string) => start(email),
    /** Who has signed in since a time, and whether that login was ended. */
    since: (time: number) =>
      db.all<{ email: string; started_at: number; revoked: number }>(
        'SELECT email, started_at, revoked FROM sessions WHERE started_at >= ? ORDER BY started_at DESC',
        time,
      ),
    state(token: string | undefined): SessionState | null {
      const session = token ? find(token) : undefined
      if (!session) return null
      const now = clock.now()
      const ended = session.revoked
        ? 'revoked'
        : now - session.started_at > LIFE_MS
          ? 'absolute_expired'
          : now - session.renewed_at > RENEWAL_MS
            ? 'expired'
            : null
      return { email: session.email, ended }
    },
    /** A new token in place of a lapsed one. */
    renew(token: string): string {
      const session = find(token)!
      db.run('DELETE FROM sessions WHERE token_hash = ?', hashOf(token))
      return start(session.email, session.started_at)
    },
    /** Ends every session of a person, as an administrator or the passing of time would. */
    end(email: string, how: SessionEnd) {
      const long = clock.now() - LIFE_MS - DAY_MS
      const lapsed = clock.now() - RENEWAL_MS - DAY_MS
      if (how === 'revoked') db.run('UPDATE sessions SET revoked = 1 WHERE email = ?', email)
      else if (how === 'expired') db.run('UPDATE sessions SET renewed_at = ? WHERE email = ?', lapsed, email)
      else db.run('UPDATE sessions SET started_at = ? WHERE email = ?', long, email)
      events.signal({ kind: 'signed-out', email })
    },
  }
}

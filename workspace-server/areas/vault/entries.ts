/** What the vault holds, and who may do what with it. */
import { Refusal } from '../../core/answers.ts'
import type { Core } from '../../core/core.ts'

/** Values have a table of their own, so that no reading of entries can bring one along. */
export const VAULT_TABLES = `
CREATE TABLE IF NOT EXISTS vault_secrets (
  secret_id TEXT PRIMARY KEY, company TEXT NOT NULL, scope TEXT NOT NULL, owner_email TEXT NOT NULL,
  name TEXT NOT NULL, secret_type TEXT NOT NULL, username TEXT NOT NULL, target_url TEXT NOT NULL, notes TEXT NOT NULL,
  tags TEXT NOT NULL, visibility TEXT NOT NULL, allow_reveal INTEGER NOT NULL, agent_enabled INTEGER NOT NULL,
  rotation_locked INTEGER NOT NULL, step_up INTEGER NOT NULL, status TEXT NOT NULL, source TEXT NOT NULL,
  created_at TEXT NOT NULL, updated_at TEXT NOT NULL, last_rotated_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS vault_values (secret_id TEXT PRIMARY KEY, value TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS vault_shares (
  secret_id TEXT NOT NULL, grantee_email TEXT NOT NULL, level TEXT NOT NULL, PRIMARY KEY (secret_id, grantee_email)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS vault_events (
  audit_id INTEGER PRIMARY KEY, secret_id TEXT NOT NULL, action TEXT NOT NULL, actor_email TEXT NOT NULL,
  actor_kind TEXT NOT NULL, created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS vault_events_by_secret ON vault_events (secret_id, audit_id);
`

/**
 * Ordered from weakest to strongest, and the order counts: `levelOf` takes the last one that fits,
 * so a new level has to go in at its place by strength.
 */
export const LEVELS = ['view', 'reveal', 'manage'] as const
export type Level = (typeof LEVELS)[number]

/** What people write; the rest of an entry comes about by itself. */
export type Fields = {
  name: string
  secret_type: string
  username: string
  target_url: string
  notes: string
  tags: string
  visibility: string
  allow_reveal: boolean
}

/**
 * A row as SQLite gives it back. Flags are 0 or 1 there, which is why `allow_reveal` is taken out
 * of `Fields` and typed again as a number.
 */
export type Entry = Omit<Fields, 'allow_reveal'> & {
  secret_id: string
  company: string
  scope: string
  owner_email: string
  allow_reveal: number
  agent_enabled: number
  rotation_locked: number
  step_up: number
  status: string
  source: string
  created_at: string
  updated_at: string
  last_rotated_at: string
}

export type Entries = ReturnType<typeof createEntries>

export function createEntries({ clock, db, people }: Pick<Core, 'clock' | 'db' | 'people'>) {
  /** Whether the entry is within somebody's reach at all, whatever they may do with it. */
  function isNear(entry: Entry, email: string, company: string): boolean {
    // The company counts only for the last of the three cases, where it has to be both the entry's
    // own and one that the person works in.
    if (entry.scope === 'platform') return people.isAdministrator(email)
    if (entry.scope === 'personal') return true
    return entry.company === company && people.worksIn(email, company)
  }

  // Reach is settled before ownership, so somebody who no longer works in the company gets null
  // even for an entry they own there. After that the stronger of two grounds wins: what was shared
  // with them, and what the team gets.
  function levelOf(entry: Entry, email: string, company: string): Level | null {
    if (!isNear(entry, email, company)) return null
    if (entry.owner_email === email || entry.scope === 'platform') return 'manage'
    const shared = db.get<{ level: Level }>(
      'SELECT level FROM vault_shares WHERE secret_id = ? AND grantee_email = ?',
      entry.secret_id,
      email,
    )?.level
    const isForTeam = entry.scope === 'company' && entry.visibility === 'team'
    const byTeam = isForTeam ? (people.leads(email) ? 'manage' : 'reveal') : null
    // A share can raise the team's level but not lower it. With `view` shared and `reveal` by the
    // team, the search from the end meets `reveal` first. With neither ground nothing matches, and
    // the answer is null.
    return LEVELS.findLast(level => level === shared || level === byTeam) ?? null
  }

  return {
    isNear,
    levelOf,

    /** Answers null for what the caller can't see: it isn't there for them. */
    find(id: string, email: string, company: string): { entry: Entry; level: Level } | null {
      const entry = db.get<Entry>('SELECT * FROM vault_secrets WHERE secret_id = ?', id)
      const level = entry && levelOf(entry, email, company)
      return entry && level ? { entry, level } : null
    },

    // Takes in the entries of every company and asks nothing about the caller. Whoever uses it has
    // to put each row through `levelOf` before it leaves.
    list(scope: string): Entry[] {
      return db.all<Entry>('SELECT * FROM vault_secrets WHERE scope = ? ORDER BY name COLLATE NOCASE', scope)
    },

    // Turns stored 0 and 1 into booleans and keeps `company` and `step_up` back. `can_reveal` goes
    // by level and `allow_reveal` alone, so it can be true for a disabled entry whose value is
    // still refused.
    shown(entry: Entry, level: Level) {
      const { company: _company, step_up: _stepUp, ...rest } = entry
      return {
        ...rest,
        allow_reveal: entry.allow_reveal === 1,
        agent_enabled: entry.agent_enabled === 1,
        rotation_locked: entry.rotation_locked === 1,
        created_by: entry.owner_email,
        my_level: level,
        can_reveal: level !== 'view' && entry.allow_reveal === 1,
        can_manage: level === 'manage',
      }
    },

    sharesOf: (id: string) =>
      db.all<{ grantee_email: string; level: Level }>(
        'SELECT grantee_email, level FROM vault_shares WHERE secret_id = ? ORDER BY grantee_email',
        id,
      ),

    // `at` lets the sample write events of the past. SQLite gives out the ids in order of writing,
    // whatever `created_at` says.
    log(id: string, action: string, actor: string, { kind = 'human', at = clock.now() } = {}) {
      db.run(
        'INSERT INTO vault_events (secret_id, action, actor_email, actor_kind, created_at) VALUES (?, ?, ?, ?, ?)',
        id,
        action,
        actor,
        kind,
        clock.iso(at),
      )
    },

    // Column names come straight from the object's keys, so it may hold nothing but real columns,
    // and a request must never decide the keys. The value is a second write, which is why the
    // create route wraps the call in a transaction. `this` means that it has to be called on the
    // object itself.
    add(entry: Entry, value: string) {
      const columns = Object.keys(entry) as (keyof Entry)[]
      db.run(
        `INSERT INTO vault_secrets (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
        ...columns.map(column => entry[column]),
      )
      this.setValue(entry.secret_id, value)
    },

    setValue: (id: string, value: string) =>
      db.run('INSERT OR REPLACE INTO vault_values (secret_id, value) VALUES (?, ?)', id, value),

    /** The one reading of a value. */
    reveal(id: string): string {
      // No rights are checked here; that has to be done before the call.
      const row = db.get<{ value: string }>('SELECT value FROM vault_values WHERE secret_id = ?', id)
      if (!row) throw new Refusal(404, 'not_found', { detail: 'Verdien finnes ikke.' })
      return row.value
    },
  }
}

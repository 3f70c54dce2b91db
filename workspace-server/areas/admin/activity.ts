/*
 * Serves two views to administrators: a summary of everybody in a chosen window of time, and the
 * log of one person over thirty days. Both join the rows of the activity tables with what the
 * running workspace knows itself, namely its sessions and who is online. Times are kept and
 * compared as ISO text, which sorts in the order of time as long as they are all written by
 * `clock.iso`. Companies are stored by slug and turned into number and name when an answer is put
 * together.
 */
import { Refusal } from '../../core/answers.ts'
import type { App, Core } from '../../core/core.ts'
import { optionalText, pageSize, text } from '../../core/request.ts'

/**
 * Can be run again on a database that has the tables. The index by time serves the summary, the
 * one that starts with the email serves the log of one person.
 */
export const ACTIVITY_TABLES = `
CREATE TABLE IF NOT EXISTS admin_activity (
  email TEXT NOT NULL, at TEXT NOT NULL, event TEXT NOT NULL, path TEXT, company TEXT NOT NULL, dwell_ms INTEGER
);
CREATE INDEX IF NOT EXISTS admin_activity_by_time ON admin_activity (at);
CREATE INDEX IF NOT EXISTS admin_activity_of_person ON admin_activity (email, at);
CREATE TABLE IF NOT EXISTS admin_logins (
  email TEXT NOT NULL, at TEXT NOT NULL, outcome TEXT NOT NULL, revoked INTEGER NOT NULL, company TEXT NOT NULL
);
`

/**
 * One thing that a person did. Only some events have a path or a dwell time; the start of a
 * session has neither.
 */
export type ActivityRow = {
  email: string
  at: string
  event: string
  path: string | null
  company: string
  dwell_ms: number | null
}
type LoginRow = { email: string; at: string; outcome: string; revoked: number; company: string }

const MINUTE_MS = 60_000
const DAY_MS = 1440 * MINUTE_MS
/**
 * The keys are the values that the query `window` may have, and `live` reaches back 5 × 60,000 =
 * 300,000 ms.
 */
const WINDOWS: Readonly<Record<string, number>> =
  { live: 5 * MINUTE_MS, '24h': DAY_MS, '7d': 7 * DAY_MS, '30d': 30 * DAY_MS }
/**
 * Cuts the lists of the summary, not its totals: of 250 sign-ins 200 are listed, yet all 250 are
 * counted.
 */
const MOST_ROWS = 200

export function activityRoutes(app: App, core: Core) {
  const { clock, db, people, sessions } = core
  const companyNo = (slug: string) => people.company(slug)?.company_no ?? null
  const companyName = (slug: string) => people.company(slug)?.name ?? null

  app.get('/api/activity-dashboard/summary', c => {
    const span = WINDOWS[text(c.req.query('window'))]
    if (!span) throw new Refusal(400, 'Ukjent tidsrom.')
    const from = clock.iso(clock.now() - span)
    // Newest first is more than looks: `presence` takes the first row of each person for their
    // latest, and the feed is cut from the top.
    const rows = db.all<ActivityRow>('SELECT * FROM admin_activity WHERE at >= ? ORDER BY at DESC', from)
    const logins = loginsSince(core, from)
    const present = presence(core, rows, from)
    return c.json({
      schema_ready: true,
      totals: {
        online_now: present.filter(person => person.online).length,
        logins_ok: logins.filter(login => login.outcome === 'ok').length,
        logins_failed: logins.filter(login => login.outcome !== 'ok').length,
        page_views: rows.filter(row => row.event === 'page_view').length,
        users: new Set([...rows, ...present].map(({ email }) => email)).size,
      },
      active_now: present.map(({ company, email, ...person }) => ({
        ...person, user: email, company_no: companyNo(company), company: companyName(company), place: placeOf(email),
      })),
      logins: logins.slice(0, MOST_ROWS).map(({ at, company, email, outcome, revoked }) => ({
        user: email, company_no: companyNo(company), at, outcome, revoked: revoked === 1, company: companyName(company),
        system: 'Zelto Chat', method: email.length % 3 === 0 ? 'SMS' : 'Passord', device: deviceOf(email),
        place: placeOf(email),
      })),
      feed: rows.slice(0, MOST_ROWS).map(({ at, company, email, event, path }) =>
        ({ user: email, at, event, path, company: companyName(company) })),
    })
  })

  app.get('/api/admin/portal-usage/user-activity', c => {
    const [email, company] = [text(c.req.query('user')).toLowerCase(), optionalText(c.req.query('company'))]
    // The numbered parameters are used more than once. `substr` compares the start of the path
    // letter by letter, so `%` and `_` have no special meaning as they would in LIKE: the prefix
    // `/salg` has 5 characters and finds `/salg/ordrer`. A row without a path drops out as soon as
    // a prefix is given.
    const rows = db.all<ActivityRow>(
      `SELECT * FROM admin_activity WHERE email = ?1 AND at >= ?2 AND (?3 = '' OR company = ?3)
         AND substr(ifnull(path, ''), 1, length(?4)) = ?4 ORDER BY at DESC`,
      email,
      clock.iso(clock.now() - 30 * DAY_MS),
      company ?? '',
      text(c.req.query('path_prefix')),
    )
    const views = rows.filter(row => row.event === 'page_view')
    const logins = sessions.since(clock.now() - 30 * DAY_MS).filter(session => session.email === email)
    // `signIn` leaves the time empty, so the start of the session has to be filled in here, before
    // the sorting that relies on it.
    const items = [...rows, ...logins.map(login => ({ ...signIn(core, email), at: clock.iso(login.started_at) }))]
      .sort((a, b) => (a.at < b.at ? 1 : -1))
    // Only `items` is cut to this. The summary counts everything found, so with a limit of 2 and 3
    // items it tells of 3 while `truncated` is true.
    const most = pageSize(c, MOST_ROWS, 1000)
    return c.json({
      ok: true,
      schema_ready: true,
      truncated: items.length > most,
      summary: {
        page_views: views.length,
        sessions: items.filter(item => item.event === 'session_start').length,
        distinct_paths: new Set(views.map(view => view.path)).size,
        companies: new Set(items.map(item => item.company)).size,
        last_seen_at: items[0]?.at ?? null,
        first_seen_at: items.at(-1)?.at ?? null,
      },
      items: items.slice(0, most).map(item => ({
        occurred_at: item.at, path: item.path, event_type: item.event, dwell_ms: item.dwell_ms,
        company_no: companyNo(item.company),
      })),
    })
  })
}

/**
 * The first company stands for the person where a session names none; somebody without a company
 * gets an empty slug.
 */
const companyOf = ({ people }: Core, email: string) => people.companiesOf(email)[0]?.slug ?? ''

/**
 * Gives a real session the shape of a stored `session_start`, so that both are sorted and counted
 * together.
 */
const signIn = (core: Core, email: string): ActivityRow =>
  ({ email, at: '', event: 'session_start', path: null, company: companyOf(core, email), dwell_ms: null })

/** The examples, and whoever really signed in here. */
function loginsSince(core: Core, from: string): LoginRow[] {
  // Sessions count time in milliseconds and the table in ISO text, so `from` is parsed for the one
  // and used as it is for the other. A session exists only once somebody got in, hence the
  // outcome.
  const real = core.sessions.since(Date.parse(from)).map(({ email, revoked, started_at: at }) =>
    ({ email, at: core.clock.iso(at), outcome: 'ok', revoked, company: companyOf(core, email) }))
  const examples = core.db.all<LoginRow>('SELECT * FROM admin_logins WHERE at >= ?', from)
  return [...real, ...examples].sort((a, b) => (a.at < b.at ? 1 : -1))
}

/** Everybody who is here now, and after them those who were seen in the time that is shown. */
function presence(core: Core, rows: readonly ActivityRow[], from: string) {
  const { db, people } = core
  const latest = new Map<string, ActivityRow>()
  // The rows come newest first, so the first one met for a person is the latest and later ones
  // must not replace it.
  for (const row of rows) if (!latest.has(row.email)) latest.set(row.email, row)
  return db
    .all<{ email: string; last_seen_at: string | null }>('SELECT email, last_seen_at FROM people')
    .map(({ email, last_seen_at: left }) => {
      const row = latest.get(email)
      // The later of when they left and what they last did: 10:00 and 10:05 give 10:05. Null if
      // neither is known.
      const seen = [left, row?.at].filter(at => typeof at === 'string').toSorted().at(-1) ?? null
      // Being online is enough to be listed, even if the last sign of the person is older than the
      // window.
      const online = people.online(email)
      return { email, online, last_seen_at: seen, path: row?.path ?? null, company: row?.company ?? companyOf(core, email) }
    })
    .filter(person => person.online || (person.last_seen_at ?? '') >= from)
    .sort((a, b) => Number(b.online) - Number(a.online) || ((a.last_seen_at ?? '') < (b.last_seen_at ?? '') ? 1 : -1))
}

/** Nobody knows these of the example people, so they are made up, and stay the same. */
const placeOf = (email: string) => ['Ålesund', 'Molde', 'Ørsta', 'Bergen'][email.length % 4]!
/**
 * The length of the address decides: 17 characters give 17 % 3 = 2, which is 'Telefon'.
 */
const deviceOf = (email: string) => ['Mac', 'Windows', 'Telefon'][email.length % 3]!

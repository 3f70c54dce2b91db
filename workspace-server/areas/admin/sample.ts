/*
 * Fills the activity and access tables with examples, so that the views of administrators have
 * something to show. It walks through the staff of two companies, day by day back from now, and
 * writes a sign-in and a few page visits for each day at work. What varies is worked out from the
 * place in the list and the day, not by chance, so the same staff and clock give the same rows.
 * Failed sign-ins and rules for chosen people follow at the end.
 */
import type { Core, Example } from '../../core/core.ts'
import type { ActivityRow } from './activity.ts'
import { PAGES } from './pages.ts'
import { writeAccess } from './pageAccess.ts'

const MINUTE_MS = 60_000
const DAY_MS = 1440 * MINUTE_MS

/** Thirty days of everybody's work, and rules of every kind. */
export function writeAdminSample(core: Core, { email, size }: Example) {
  const { clock, db, people } = core
  const now = clock.now()
  const add = (row: Omit<ActivityRow, 'at'>, at: number) =>
    db.run(
      'INSERT INTO admin_activity (email, at, event, path, company, dwell_ms) VALUES (?, ?, ?, ?, ?, ?)',
      row.email,
      clock.iso(at),
      row.event,
      row.path,
      row.company,
      row.dwell_ms,
    )
  const login = (who: string, company: string, at: number, outcome = 'ok', revoked = 0) =>
    db.run(
      'INSERT INTO admin_logins (email, at, outcome, revoked, company) VALUES (?, ?, ?, ?, ?)',
      who,
      clock.iso(at),
      outcome,
      revoked,
      company,
    )

  // Somebody who works in both companies comes twice, each time with an index and therefore days
  // of their own.
  const staff = ['solbakken', 'fjordfrakt'].flatMap(company =>
    people.colleagues(company).map(person => ({ email: person.email, company })))
  const days = size === 'full' ? 30 : 1
  staff.forEach(({ company, email: who }, index) => {
    for (let day = 0; day < days; day += 1) {
      // Nobody comes every day, and nobody does the same every day.
      if ((day + index) % 4 === 3) continue
      // Index 1 on day 1 gives 37 + 11 = 48, so the work starts 48 + 90 = 138 minutes before this
      // time yesterday. The 90 minutes keep today's rows in the past: at most 5 visits of about 7
      // minutes each are over by then.
      let at = now - day * DAY_MS - (index * 37 + day * 11) % 300 * MINUTE_MS - 90 * MINUTE_MS
      login(who, company, at)
      add({ email: who, company, event: 'session_start', path: null, dwell_ms: null }, at)
      for (let visit = 0; visit < 3 + ((index + day) % 4); visit += 1) {
        const path = PAGES[(index * 5 + visit * 3 + day) % PAGES.length]!.href
        // Runs from 400 ms to 240,400 ms; index 1 and visit 2 give 3 × 40,000 + 400 = 120,400.
        const dwell = ((index + visit) % 7) * 40_000 + 400
        add({ email: who, company, event: 'page_view', path, dwell_ms: null }, at + MINUTE_MS)
        add({ email: who, company, event: EVENTS[(visit + day) % EVENTS.length]!, path, dwell_ms: null }, at + 2 * MINUTE_MS)
        // Moves on to the end of the visit, where the next one starts, so visits don't overlap.
        at += 3 * MINUTE_MS + dwell
        add({ email: who, company, event: 'page_leave', path, dwell_ms: dwell }, at)
      }
    }
  })
  // Any outcome but 'ok' counts as failed in the summary.
  login(email('Emil'), 'solbakken', now - 50 * MINUTE_MS, 'feil passord')
  login(email('Emil'), 'solbakken', now - 49 * MINUTE_MS, 'feil passord')
  login(email('Kjell'), 'fjordfrakt', now - 200 * MINUTE_MS, 'sperret')
  login(email('Lina'), 'fjordfrakt', now - 300 * MINUTE_MS, 'ny_enhet_venter')
  // Succeeded and was revoked later, so it still counts among the good ones.
  login(email('Daniel'), 'solbakken', now - 400 * MINUTE_MS, 'ok', 1)

  const user = (name: string) => `user:${email(name)}`
  const [office, production] = ['group:kontor', 'group:produksjon']
  // They contradict each other about the budget.
  writeAccess(db, 'solbakken', office, { rules: { '/økonomi/budsjett': 'allow', '/økonomi/lønn': 'allow' } })
  // The opposite of the office on the budget, which makes the order of a person's groups matter.
  writeAccess(db, 'solbakken', production, { rules: { '/økonomi/budsjett': 'deny', '/økonomi/fakturaer': 'deny' } })
  writeAccess(db, 'solbakken', user('Marte'), {
    groups: [office, production], rules: { '/økonomi/lønn': 'deny', '/salg/ordrer': 'allow' },
  })
  writeAccess(db, 'fjordfrakt', user('Marte'), { rules: { '/transport/ruter': 'deny' } })
  // The same groups as Marte, the other way round: production comes first here and closes the
  // budget, while for her the office opens it.
  writeAccess(db, 'solbakken', user('Jonas'), { groups: [production, office] })
  // Restricted, so what no rule allows is closed; the two pages of production are his own
  // exceptions.
  writeAccess(db, 'solbakken', user('Emil'), {
    restricted: true, groups: [production], rules: { '/produksjon/oppskrifter': 'allow', '/produksjon/skift': 'allow' },
  })
  writeAccess(db, 'solbakken', user('Hanne'), { blocked: ['/produksjon/ovner', '/lager/svinn'] })
  writeAccess(db, 'solbakken', user('Daniel'), { active: false })
}

/** The client has no word for the last one. */
const EVENTS = ['feature_use', 'ui_click', 'session_heartbeat', 'ui_click', 'file_export']

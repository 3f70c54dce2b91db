/*
 * Serves one company's calendar over HTTP: lists the events in a range of days, adds, changes,
 * cancels or deletes them, and records an attendee's answer. A guard checks the company named in
 * the query before the handlers run. Adding and changing share one path: `changed` merges the body
 * into a row and checks it, `writeEvent` stores the whole row, and `shown` shapes the answer.
 * Reading goes through `occurrencesOf`, which unfolds a stored series into single occurrences.
 */
import type { MiddlewareHandler } from 'hono'
import { isCalendarDay } from '../../../common/calendarDays.ts'
import { refusal } from '../../core/answers.ts'
import type { Area, Call } from '../../core/core.ts'
import { TIMEZONE } from '../../core/norwegianTime.ts'
import { optionalText, readBody, text, type Body } from '../../core/request.ts'
import {
  attendeesOf, dayOf, newEvent, occurrencesOf, writeEvent, type Attendee, type EventRow,
} from './events.ts'
import { writeCalendarSample } from './sample.ts'

/**
 * An answer outside this list is refused by the svar route, but `readAttendee` turns it into
 * 'needs-action'.
 */
const ANSWERS = ['accepted', 'declined', 'tentative', 'delegated', 'needs-action']

/** The calendar of each company. */
export const calendarArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS calendar_events (
  uid TEXT NOT NULL, company TEXT NOT NULL, start TEXT NOT NULL, end TEXT NOT NULL, all_day INTEGER NOT NULL,
  summary TEXT, location TEXT, status TEXT, description TEXT, organizer TEXT, timezone TEXT NOT NULL, source TEXT,
  attendees TEXT NOT NULL, repeats TEXT, until TEXT, PRIMARY KEY (company, uid)
);
`,

  routes(app, { db, people }) {
    const companyOf = (c: Call) => text(c.req.query('company'))
    const find = (c: Call): EventRow => {
      const row = db.get<EventRow>(
        'SELECT * FROM calendar_events WHERE company = ? AND uid = ?',
        companyOf(c),
        c.req.param('uid'),
      )
      if (!row) throw refusal(404, 'Hendelsen finnes ikke.')
      return row
    }

    // Has to be registered ahead of the routes below, since Hono runs middleware and handlers in
    // the order they were added.
    const requireCompany: MiddlewareHandler<{ Variables: { me: string } }> = async (c, next) => {
      const company = companyOf(c)
      if (!people.company(company) || !people.worksIn(c.var.me, company)) {
        throw refusal(403, 'Du har ikke tilgang til kalenderen i dette firmaet.')
      }
      await next()
    }
    app.use('/api/zelto-calendar/*', requireCompany)

    app.get('/api/zelto-calendar/calendars', c => {
      // The `!` holds because `requireCompany` has already refused a company that doesn't exist.
      const { slug, name } = people.company(companyOf(c))!
      return c.json({ ok: true, calendars: [{ id: slug, name }], timezone: TIMEZONE })
    })

    app.get('/api/zelto-calendar/events', c => {
      const [from, to] = [text(c.req.query('from')), text(c.req.query('to'))]
      if (!isCalendarDay(from) || !isCalendarDay(to)) throw refusal(400, 'Oppgi hvilke dager kalenderen skal vise.')
      // A series is stored with the end of its first occurrence, so its end can't rule it out
      // here. `occurrencesOf` does the exact work: a weekly event from 2026-01-05, asked for
      // 2026-01-12 to 2026-01-25, comes back on the 12th and the 19th.
      const rows = db.all<EventRow>(
        `SELECT * FROM calendar_events
         WHERE company = ? AND substr(start, 1, 10) <= ? AND (repeats IS NOT NULL OR substr(end, 1, 10) >= ?)`,
        companyOf(c),
        to,
        from,
      )
      return c.json({ events: rows.flatMap(row => occurrencesOf(row, from, to)) })
    })

    app.post('/api/zelto-calendar/events', async c => {
      const event = changed(newEvent(companyOf(c)), await readBody(c))
      writeEvent(db, event)
      return c.json({ event: shown(event) }, 201)
    })

    app.patch('/api/zelto-calendar/events/:uid', async c => {
      // `find` runs before the body is read, so an unknown uid gives 404 whatever the body holds.
      const event = changed(find(c), await readBody(c))
      writeEvent(db, event)
      return c.json({ event: shown(event) })
    })

    app.delete('/api/zelto-calendar/events/:uid', c => {
      const event = find(c)
      // Others have it in their day and must see that it is off.
      const cancelled = attendeesOf(event).some(({ email }) => email !== c.var.me)
      // Without other attendees the row goes away altogether. A series is one row, so either
      // branch affects all its occurrences.
      if (cancelled) writeEvent(db, { ...event, status: 'cancelled' })
      else db.run('DELETE FROM calendar_events WHERE company = ? AND uid = ?', event.company, event.uid)
      return c.json({ cancelled })
    })

    app.post('/api/zelto-calendar/events/:uid/svar', async c => {
      const partstat = text((await readBody(c)).partstat)
      if (!ANSWERS.includes(partstat)) throw refusal(400, 'Ukjent svar.')
      const event = find(c)
      const attendees = attendeesOf(event)
      // `mine` is an object inside `attendees`, so setting its partstat also changes the list that
      // is written back as JSON.
      const mine = attendees.find(({ email }) => email.toLowerCase() === c.var.me)
      if (!mine) throw refusal(403, 'Du er ikke invitert til denne hendelsen.')
      mine.partstat = partstat
      const answered = { ...event, attendees: JSON.stringify(attendees) }
      writeEvent(db, answered)
      return c.json({ event: shown(answered) })
    })
  },

  sample: writeCalendarSample,
}

/** The event alone, as the answer to a change. */
const shown = (event: EventRow) => occurrencesOf({ ...event, repeats: null }, dayOf(event.start), dayOf(event.end))[0]

/**
 * Checks the shape and the clock, with seconds optional: 23:59 passes, 24:00 doesn't. A day such
 * as 2026-02-31 fits the pattern, which is why `changed` also calls `isCalendarDay`.
 */
const LOCAL_TIME = /^\d{4}-\d\d-\d\dT([01]\d|2[0-3]):[0-5]\d(:[0-5]\d)?$/

/** What a body doesn't name stays as it is. */
function changed(event: EventRow, body: Body): EventRow {
  // Works on a copy. The uid, company, status, source, repeats and until can't be set through a
  // body, as nothing below reads them from it.
  const next = { ...event }
  for (const name of ['summary', 'location', 'description', 'organizer'] as const) {
    // A field that is named but holds no text is cleared to null, whereas the times and the
    // timezone below keep their old value, because their columns are NOT NULL.
    if (name in body) next[name] = optionalText(body[name]) ?? null
  }
  next.start = optionalText(body.start) ?? event.start
  next.end = optionalText(body.end) ?? event.end
  next.timezone = optionalText(body.timezone) ?? event.timezone
  if (typeof body.all_day === 'boolean') next.all_day = body.all_day ? 1 : 0
  // Replaces the whole list: an attendee sent without a partstat falls back to 'needs-action',
  // even after having answered.
  if (Array.isArray(body.attendees)) next.attendees = JSON.stringify(body.attendees.map(readAttendee))
  // Checks the merged row, so a body with just a new end is still measured against the stored
  // start.
  for (const time of [next.start, next.end]) {
    if (!LOCAL_TIME.test(time) || !isCalendarDay(dayOf(time))) throw refusal(400, 'Hendelsen mangler et gyldig tidspunkt.')
  }
  // Comparing text works because the parts run from year to minute at fixed widths. An event may
  // end at the moment it starts.
  if (next.end < next.start) throw refusal(400, 'Hendelsen slutter før den begynner.')
  return next
}

function readAttendee(value: unknown): Attendee {
  // A null entry becomes an empty object and is then refused for its missing address, not by a
  // type error.
  const { email, name, partstat, is_organizer } = (value ?? {}) as Body
  if (!text(email).includes('@')) throw refusal(400, 'En deltaker mangler e-postadresse.')
  return {
    email: text(email).trim().toLowerCase(),
    name: text(name),
    partstat: ANSWERS.includes(text(partstat)) ? text(partstat) : 'needs-action',
    is_organizer: is_organizer === true,
  }
}

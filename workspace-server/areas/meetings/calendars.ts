/*
 * Shows what goes on in a company's meeting rooms and books them. An agenda mixes the bookings in
 * the database with example events, and a booking wins where the two overlap. Booking picks the
 * meeting room first and then stores the event, together with a room to meet in unless the mode
 * says otherwise. A company without calendars gets a link with a secret instead; posting the form
 * behind it adds a calendar and uses up the link. Times are kept as UTC text and turned into days
 * only for the time zone asked for.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { html } from 'hono/html'
import { isCalendarDay } from '../../../common/calendarDays.ts'
import { Refusal } from '../../core/answers.ts'
import type { App, Call, Core } from '../../core/core.ts'
import { clockIn, dayIn, isTimeZone, TIMEZONE } from '../../core/norwegianTime.ts'
import { optionalText, readBody, text, texts, whole } from '../../core/request.ts'
import { page } from '../signInPage.ts'
import { exampleDay, isAllDay, overlap } from './exampleDay.ts'
import { addRoom, companyOf, findRoom } from './rooms.ts'
import type { BookedEvent, CalendarRow } from './tables.ts'

const CALENDAR = '/api/mote/calendar'
const CONNECT_PAGE = '/mote-kalender'
const MINUTE_MS = 60_000
const STANDARD_MINUTES = 30
/** For so long the room's own calendar hasn't stored a new event. */
const PENDING_MS = 10_000

/** The meeting rooms of each company: what goes on in them, and booking them. */
export function calendarRoutes(app: App, core: Core) {
  const { clock, db, people } = core
  /** Who holds it may connect the company's calendar: the browser that opens the page isn't signed in. */
  const secrets = new Map<string, string>()

  app.get(`${CALENDAR}/status`, c => {
    const company = companyOf(c, core)
    const rooms = calendarsOf(core, company)
    if (rooms.length > 0) return c.json({ rooms: rooms.map(shownCalendar), connected: true })
    // Asking again returns the same secret, so a page that is already open keeps working. Secrets
    // live in memory only, and a restart makes the old links invalid.
    const secret = secrets.get(company) ?? randomBytes(18).toString('base64url')
    secrets.set(company, secret)
    return c.json({ rooms: [], connected: false, connect_url: `${new URL(c.req.url).origin}${CONNECT_PAGE}/${secret}` })
  })

  app.get(`${CALENDAR}/agenda`, c => {
    const calendar = calendarOf(core, companyOf(c, core), text(c.req.query('calendar')))
    const zone = zoneOf(c.req.query('tz'))
    // Without a day it is today in the asker's time zone, which near midnight may differ from the
    // day in UTC.
    const day = optionalText(c.req.query('day')) ?? dayIn(zone, clock.now())
    if (!isCalendarDay(day)) throw new Refusal(400, 'Oppgi hvilken dag det gjelder.')
    // An event over several days appears on each of them. Days are written year first, so
    // comparing them as text puts them in order of time. Whole-day events come first, then the
    // others by start.
    const events = eventsIn(core, calendar)
      .filter(event => {
        const [first, last] = daysOf(event, zone)
        return first <= day && day <= last
      })
      .map(event => shownEvent(event, zone))
      .sort((a, b) => Number(b.all_day) - Number(a.all_day) || (a.start < b.start ? -1 : 1))
    // Tells the client that some event is still pending, so the agenda will change shortly.
    return c.json({ events, day, refreshing: events.some(event => event.pending) })
  })

  app.post(`${CALENDAR}/events`, async c => {
    const company = companyOf(c, core)
    const body = await readBody(c)
    const title = text(body.title).trim()
    if (!title) throw new Refusal(400, 'Møtet mangler en tittel.')
    const span = spanOf(body)
    // There is no `await` between this check and the insert, so no other request in this process
    // can take the room in between. Adding one would allow double bookings.
    const calendar = chooseCalendar(company, optionalText(body.calendar_id), span, zoneOf(body.tz))
    // The room and the event are stored together, so an insert that fails leaves no room without
    // an event.
    const room = db.transaction(() => {
      // 'meet' gets an outside link and 'none' gets nothing; any other mode, or a missing one,
      // gets a room here.
      const made = body.mode === 'meet' || body.mode === 'none'
        ? null
        : addRoom(core, c.var.me, company, { title, scheduled_start: span.start })
      // `calendar_id` is null when no meeting room was free. The booking is then kept, but it
      // shows in no agenda, as those are read by calendar.
      db.run(
        `INSERT INTO meeting_events (event_id, company, calendar_id, summary, start, end, code, url, description,
           attendees, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        randomUUID(),
        company,
        calendar?.calendar_id ?? null,
        title,
        span.start,
        span.end,
        made?.join_code ?? null,
        body.mode === 'meet' ? `https://meet.example/${randomUUID().slice(0, 8)}` : null,
        optionalText(body.description) ?? null,
        JSON.stringify(texts(body.attendees)),
        clock.iso(),
      )
      return made
    })
    return c.json(room ? { room: { join_code: room.join_code } } : {}, 201)
  })

  /** The named meeting room, if it is free; else the first free one, if there is any. */
  function chooseCalendar(company: string, id: string | undefined, span: Span, zone: string): CalendarRow | undefined {
    // Example events count as well as bookings, so a room can be taken without anybody having
    // booked it here.
    const taken = (calendar: CalendarRow) => eventsIn(core, calendar).filter(event => overlap(event, span))
    if (!id) return calendarsOf(core, company).find(calendar => taken(calendar).length === 0)
    const calendar = calendarOf(core, company, id)
    // Several events may overlap the wish, and the latest end is the one named: with ends at 09:00
    // and 09:30 the refusal says 09:30. The zone affects only how that time is written.
    const ends = taken(calendar).map(({ end }) => Date.parse(end))
    if (ends.length > 0) throw new Refusal(409, `Rommet er opptatt til ${clockIn(zone, Math.max(...ends))}.`)
    return calendar
  }

  function shownEvent(event: BookedEvent, zone: string) {
    const { code, created_at: created, end, start, summary, url } = event
    const now = clock.now()
    const isWhole = isAllDay(event)
    const [first, last] = daysOf(event, zone)
    const today = dayIn(zone, now)
    // Zero or less once it has begun. The end is exclusive: a meeting from 08:15 to 09:00 is live
    // at 08:15 and no longer at 09:00. Minutes are rounded down, so 70 and a half shows as 70.
    const untilStart = Date.parse(start) - now
    const room = code === null ? undefined : findRoom(core, code)
    return {
      event_id: event.event_id,
      summary,
      start,
      end,
      all_day: isWhole,
      live: isWhole ? first <= today && today <= last : untilStart <= 0 && now < Date.parse(end),
      starts_in_min: isWhole || untilStart <= 0 ? null : Math.floor(untilStart / MINUTE_MS),
      pending: created !== null && now < Date.parse(created) + PENDING_MS,
      join: room && room.status !== 'ended' ? { kind: 'nuvra', code } : url ? { kind: 'meet', url } : null,
    }
  }

  const companyBehind = (c: Call) => {
    // The map goes from company to secret, so the way back is a search. An unknown or used secret
    // gives an empty pair, and the missing slug leads to the 404.
    const [slug] = [...secrets].find(([, secret]) => secret === c.req.param('secret')) ?? []
    const company = slug && people.company(slug)
    if (!company) throw new Refusal(404, 'Lenken gjelder ikke lenger.')
    return company
  }
  // Opening the link only shows the form. Connecting takes a POST, so a mere visit changes
  // nothing.
  app.get(`${CONNECT_PAGE}/:secret`, c => {
    const { name } = companyBehind(c)
    const form = html`<h1>Koble til kalenderen</h1>
      <p>${name} får se møterommene sine i Zelto.</p>
      <form method="post"><button>Koble til</button></form>`
    return page(c, form, 200, 'Kalender')
  })
  app.post(`${CONNECT_PAGE}/:secret`, c => {
    const { slug } = companyBehind(c)
    addCalendar(db, { calendar_id: `${slug}-kaia`, company: slug, display_name: 'Kaia' })
    // Only after the calendar is stored: if adding it fails, the link still works for another
    // attempt.
    secrets.delete(slug)
    return page(c, html`<h1>Kalenderen er koblet til</h1><p>Du kan gå tilbake til Zelto.</p>`, 200, 'Kalender')
  })
}

export function addCalendar(db: Core['db'], calendar: Omit<CalendarRow, 'dark'>) {
  db.run(
    'INSERT INTO meeting_calendars (calendar_id, company, display_name, dark) VALUES (?, ?, ?, 0)',
    calendar.calendar_id,
    calendar.company,
    calendar.display_name,
  )
}

/** False when there is no such meeting room. */
export function setDark({ db }: Core, calendarId: string, dark: boolean): boolean {
  db.run('UPDATE meeting_calendars SET dark = ? WHERE calendar_id = ?', dark ? 1 : 0, calendarId)
  // The update is silent about an id that doesn't exist, so a separate query finds out whether
  // there is such a room.
  return db.get('SELECT 1 FROM meeting_calendars WHERE calendar_id = ?', calendarId) !== undefined
}

/**
 * The order decides which room is tried first when a booking names none.
 */
const calendarsOf = ({ db }: Core, company: string) =>
  db.all<CalendarRow>('SELECT * FROM meeting_calendars WHERE company = ? ORDER BY rowid', company)

/**
 * Searches only the company's own calendars, so the id of another company's room is refused just
 * like one that doesn't exist.
 */
function calendarOf(core: Core, company: string, id: string): CalendarRow {
  const calendar = calendarsOf(core, company).find(({ calendar_id }) => calendar_id === id)
  if (!calendar) throw new Refusal(404, 'Møterommet finnes ikke.')
  return calendar
}

const shownCalendar = ({ calendar_id, dark, display_name }: CalendarRow) =>
  ({ calendar_id, display_name, dark: dark === 1 })

/** What was booked here is known even while the room's own calendar can't be read. */
function eventsIn({ clock, db }: Core, { calendar_id: id, dark }: CalendarRow): BookedEvent[] {
  const booked = db.all<BookedEvent>(
    'SELECT event_id, summary, start, end, code, url, created_at FROM meeting_events WHERE calendar_id = ?',
    id,
  )
  const others = dark ? [] : exampleDay(id, clock.now())
  // Drops an example event that overlaps any booking, so that the two don't show on top of each
  // other.
  return [...booked, ...others.filter(one => !booked.some(event => overlap(event, one)))]
}

type Span = Pick<BookedEvent, 'start' | 'end'>

/**
 * An explicit end goes before a duration, and without either it is 30 minutes: 08:15 with a
 * duration of 45 ends at 09:00. Both times are rewritten as UTC in one format, which lets the
 * agenda sort them as text.
 */
function spanOf(body: Record<string, unknown>): Span {
  const start = Date.parse(text(body.start))
  const minutes = whole(body.duration_min) ?? STANDARD_MINUTES
  const end = body.end === undefined ? start + minutes * MINUTE_MS : Date.parse(text(body.end))
  // Written as a negation on purpose of NaN: an unreadable time makes the comparison false and is
  // refused here, whereas `start >= end` would let it through.
  if (!(start < end)) throw new Refusal(400, 'Møtet mangler et gyldig tidspunkt.')
  return { start: new Date(start).toISOString(), end: new Date(end).toISOString() }
}

function zoneOf(value: unknown): string {
  const zone = optionalText(value) ?? TIMEZONE
  if (!isTimeZone(zone)) throw new Refusal(400, 'Ukjent tidssone.')
  return zone
}

/** The first and the last day on which it takes place. */
function daysOf(event: Span, zone: string): [string, string] {
  // A whole-day event has days, not instants, in start and end, and the last day is included.
  if (isAllDay(event)) return [event.start, event.end]
  // One millisecond less keeps a meeting that ends at midnight from counting on the following day.
  return [dayIn(zone, Date.parse(event.start)), dayIn(zone, Date.parse(event.end) - 1)]
}

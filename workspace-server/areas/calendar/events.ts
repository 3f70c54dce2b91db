/** Events as they are stored, and as they leave: a series becomes its single occurrences. */
import { randomUUID } from 'node:crypto'
import { calendarAddDays, calendarDaysBetween, calendarWeekday } from '../../../common/calendarDays.ts'
import type { Database } from '../../core/database.ts'
import { TIMEZONE } from '../../core/norwegianTime.ts'

export type Attendee = { email: string; name: string; partstat: string; is_organizer: boolean }

export type EventRow = {
  uid: string
  company: string
  /** Local times without a zone: "2026-01-05T10:00:00". */
  start: string
  end: string
  all_day: number
  summary: string | null
  location: string | null
  status: string | null
  description: string | null
  organizer: string | null
  timezone: string
  source: string | null
  /** A list of `Attendee`, as JSON. */
  attendees: string
  /** Of a series: each week, or each day from Monday to Friday. */
  repeats: 'weekly' | 'workdays' | null
  /** The last day on which an occurrence may begin. */
  until: string | null
}

export const attendeesOf = (row: EventRow) => JSON.parse(row.attendees) as Attendee[]

export const dayOf = (time: string) => time.slice(0, 10)

/** Whatever of an event touches the days, both included. Days are counted, so summer time moves no clock. */
export function occurrencesOf(row: EventRow, from: string, to: string) {
  const { company: _company, repeats, until, all_day, attendees: _attendees, ...rest } = row
  const event = {
    ...rest,
    all_day: all_day === 1,
    attendees: attendeesOf(row),
    is_recurring: repeats !== null,
    is_occurrence: repeats !== null,
  }
  const [first, last] = [dayOf(row.start), dayOf(row.end)]
  if (!repeats) return first <= to && last >= from ? [event] : []

  const length = calendarDaysBetween(first, last)
  const step = repeats === 'weekly' ? 7 : 1
  const end = until && until < to ? until : to
  const skipped = Math.max(0, Math.floor((calendarDaysBetween(first, from) - length) / step))
  const found = []
  for (let day = calendarAddDays(first, skipped * step); day <= end; day = calendarAddDays(day, step)) {
    const lastDay = calendarAddDays(day, length)
    if (lastDay < from || (repeats === 'workdays' && calendarWeekday(day) > 4)) continue
    found.push({ ...event, start: day + row.start.slice(10), end: lastDay + row.end.slice(10) })
  }
  return found
}

export function newEvent(company: string): EventRow {
  return {
    uid: randomUUID(), company, start: '', end: '', all_day: 0, summary: null, location: null, status: 'confirmed',
    description: null, organizer: null, timezone: TIMEZONE, source: null, attendees: '[]', repeats: null, until: null,
  }
}

export function writeEvent(db: Database, event: EventRow): void {
  db.run(
    `INSERT OR REPLACE INTO calendar_events
     (uid, company, start, end, all_day, summary, location, status, description, organizer, timezone, source, attendees,
      repeats, until) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    event.uid, event.company, event.start, event.end, event.all_day, event.summary, event.location, event.status,
    event.description, event.organizer, event.timezone, event.source, event.attendees, event.repeats, event.until,
  )
}

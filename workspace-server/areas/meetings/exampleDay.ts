import type { BookedEvent } from './tables.ts'

export const TIMEZONE = 'Europe/Oslo'
const MINUTE_MS = 60_000
const QUARTER_MS = 15 * MINUTE_MS

/** Where the example meeting that is always under way takes place. */
export const SHIFT_MEETING = 'skift001'

/**
 * What outsiders have put into the calendar of a meeting room. The day is laid out around the present, so that something
 * goes on whenever the calendar is opened, and the next quarter hour is free to be booked.
 */
export function exampleDay(calendarId: string, now: number): BookedEvent[] {
  if (calendarId !== 'bakstua') return []
  const next = (Math.floor(now / QUARTER_MS) + 1) * QUARTER_MS
  const today = dayIn(TIMEZONE, now)
  const event = (summary: string, start: number, minutes: number, join: Partial<BookedEvent> = {}): BookedEvent => ({
    event_id: `${calendarId}-${summary.split(' ')[0]!.toLowerCase()}`,
    summary,
    start: new Date(start).toISOString(),
    end: new Date(start + minutes * MINUTE_MS).toISOString(),
    code: null,
    url: null,
    created_at: null,
    ...join,
  })
  const events = [
    event('Skiftmøte', next - 60 * MINUTE_MS, 60, { code: SHIFT_MEETING }),
    event('Smaking av julebakst', next + 60 * MINUTE_MS, 30),
  ]
  const visits = ['13:00', '16:30'].map(time =>
    event('Leverandørmøte mel', timeIn(TIMEZONE, `${today}T${time}`), 45, { url: 'https://meet.example/mel-uke' }))
  const busy = { start: events[0]!.start, end: events[1]!.end }
  const visit = visits.find(one => !overlap(one, busy))!
  const tomorrow = dayIn(TIMEZONE, timeIn(TIMEZONE, `${today}T12:00`) + 1440 * MINUTE_MS)
  return [...events, visit, { ...event('Opplæring lærlinger', now, 0), start: tomorrow, end: tomorrow }]
}

type Span = Pick<BookedEvent, 'start' | 'end'>

/** Events of a whole day have days in place of times. They tell about the room and don't take it. */
export const isAllDay = ({ start }: Span) => start.length === 10

export const overlap = (one: Span, other: Span) =>
  !isAllDay(one) && !isAllDay(other) && one.start < other.end && other.start < one.end

/** The day on the calendars of a zone. */
export const dayIn = (timeZone: string, at: number) => localTime(timeZone, at).slice(0, 10)
/** "14:30" on the clocks of a zone. */
export const clockIn = (timeZone: string, at: number) => localTime(timeZone, at).slice(11, 16)

export function isTimeZone(name: string): boolean {
  try {
    localTime(name, 0)
    return true
  } catch {
    return false
  }
}

function timeIn(timeZone: string, local: string): number {
  const guess = Date.parse(`${local}Z`)
  return 2 * guess - Date.parse(`${localTime(timeZone, guess)}Z`)
}

/** "2026-01-05T14:30:00". */
const localTime = (timeZone: string, at: number) =>
  new Intl.DateTimeFormat('sv-SE', { timeZone, dateStyle: 'short', timeStyle: 'medium' }).format(at).replace(' ', 'T')

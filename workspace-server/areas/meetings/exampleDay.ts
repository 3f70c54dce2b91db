import { dayIn, timeIn, TIMEZONE } from '../../core/norwegianTime.ts'
import type { BookedEvent } from './tables.ts'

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

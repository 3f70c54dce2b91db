/** What an event says about itself. */
import { calendarAddDays } from '../../common/calendarDays.ts'
import type { CalendarAttendee, CalendarEvent, CalendarWindow } from '../api/calendar.ts'
import { compareTexts } from '../values.ts'

/**
 * The date is cut from the text as it stands, with no time zone applied: "2026-01-05T23:30" gives
 * "2026-01-05". Texts of this form sort in calendar order, which the day comparisons below rely
 * on.
 */
export const eventDay = (event: CalendarEvent, side: 'start' | 'end') => event[side].slice(0, 10)
/** "10:00". */
export const eventClock = (event: CalendarEvent, side: 'start' | 'end') => event[side].slice(11, 16)

export function eventMinuteOfDay(event: CalendarEvent, side: 'start' | 'end'): number {
  // Both sides of an all-day event give 0, so its end is no later than its start here.
  if (event.all_day) return 0
  // Parts that are no numbers become 0, and a missing one is caught by `??` below. "10:30" gives
  // 10 * 60 + 30 = 630.
  const [hours, minutes] = eventClock(event, side).split(':').map(part => Number.parseInt(part, 10) || 0)
  return (hours ?? 0) * 60 + (minutes ?? 0)
}

/** Tells the occurrences of a series apart, too. */
export const calendarEventKey = ({ is_occurrence, start, uid }: CalendarEvent) =>
  is_occurrence ? `${uid}@${start}` : uid

export const isCancelled = (event: CalendarEvent) => event.status === 'cancelled'
export const isInvitationEvent = (event: CalendarEvent) => event.source === 'imip'

export function myAttendeeEntry(event: CalendarEvent, me: string): CalendarAttendee | undefined {
  // A blank address ends the search, or it would match an attendee whose email is ''.
  const mine = me.trim().toLowerCase()
  return mine ? event.attendees?.find(({ email }) => email?.toLowerCase() === mine) : undefined
}

export const awaitsMyAnswer = (event: CalendarEvent, me: string) =>
  !isCancelled(event) && myAttendeeEntry(event, me)?.partstat === 'needs-action'

/** All-day events first, then by the time when they begin. */
export const sortEvents = (events: readonly CalendarEvent[]): CalendarEvent[] =>
  events.toSorted((a, b) => Number(b.all_day ?? false) - Number(a.all_day ?? false) || compareTexts(a.start, b.start))

/**
 * Both ends count: an event from the 5th to the 7th is found on all three days.
 */
export const calendarEventsOnDay = (events: readonly CalendarEvent[], day: string) =>
  events.filter(event => eventDay(event, 'start') <= day && eventDay(event, 'end') >= day)

/** The same for many days at once, so that each reads its own events alone. Days without any are missing. */
export function calendarEventsByDay(
  events: readonly CalendarEvent[],
  { from, to }: CalendarWindow,
): ReadonlyMap<string, readonly CalendarEvent[]> {
  const days = new Map<string, CalendarEvent[]>()
  for (const event of events) {
    const [start, end] = [eventDay(event, 'start'), eventDay(event, 'end')]
    const last = end < to ? end : to
    // The span is clipped to the window, so a long event costs no more steps than the window has
    // days. An event from the 3rd to the 6th in a window from the 5th to the 11th is filed under
    // the 5th and 6th. One outside the window makes no pass at all.
    for (let day = start > from ? start : from; day <= last; day = calendarAddDays(day, 1)) {
      const there = days.get(day)
      // Events keep the order of the input within a day.
      if (there) there.push(event)
      else days.set(day, [event])
    }
  }
  return days
}

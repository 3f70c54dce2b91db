/** Which days a view shows, and which are fetched for it. */
import {
  calendarAddDays, calendarIsoDate, calendarWeekStart, isCalendarDay,
} from '../../common/calendarDays.ts'
import type { CalendarWindow } from '../api/calendar.ts'

export type CalendarView = 'day' | 'week' | 'month'

export const calendarMonthStart = (day: string) => `${day.slice(0, 7)}-01`
/** The first day of the month after. */
const nextMonth = (day: string) => calendarMonthStart(calendarAddDays(calendarMonthStart(day), 31))
export const calendarMonthEnd = (day: string) => calendarAddDays(nextMonth(day), -1)

/** Today in a time zone; in UTC when nobody knows the zone. */
export function calendarToday(timeZone: string, now = new Date()): string {
  try {
    const parts = new Intl.DateTimeFormat('en-US', {
      timeZone, calendar: 'gregory', numberingSystem: 'latn', year: 'numeric', month: '2-digit', day: '2-digit',
    }).formatToParts(now)
    const part = (type: string) => parts.find(one => one.type === type)?.value ?? ''
    const day = `${part('year')}-${part('month')}-${part('day')}`
    return isCalendarDay(day) ? day : calendarIsoDate(now)
  } catch {
    return calendarIsoDate(now)
  }
}

export function calendarViewRange(view: CalendarView, day: string): CalendarWindow {
  if (view === 'day') return { from: day, to: day }
  const [first, last] = view === 'week' ? [day, day] : [calendarMonthStart(day), calendarMonthEnd(day)]
  return { from: calendarWeekStart(first), to: calendarAddDays(calendarWeekStart(last), 6) }
}

/** A week more on each side. */
export function calendarFetchWindow(view: CalendarView, day: string): CalendarWindow {
  const { from, to } = calendarViewRange(view, day)
  return { from: calendarAddDays(from, -7), to: calendarAddDays(to, 7) }
}

export const calendarWindowKey = (company: string, { from, to }: CalendarWindow) => `${company}|${from}|${to}`

/** Where a step leads: the next day or week, or the first day of the next month. */
export function calendarStep(view: CalendarView, day: string, direction: 1 | -1): string {
  if (view === 'day') return calendarAddDays(day, direction)
  if (view === 'week') return calendarAddDays(day, 7 * direction)
  return direction === 1 ? nextMonth(day) : calendarMonthStart(calendarAddDays(calendarMonthStart(day), -1))
}

/** Days and events as people read them. */
import { calendarAddDays, calendarWeekday, calendarWeekStart } from '../../common/calendarDays.ts'
import type { CalendarEvent } from '../api/calendar.ts'
import { eventClock } from './events.ts'
import type { CalendarView } from './windows.ts'

/**
 * The result of `calendarWeekday` is the index here, so the order has to follow its numbering.
 */
export const weekdayShortNames = ['man', 'tir', 'ons', 'tor', 'fre', 'lør', 'søn'] as const
export const calendarMonthNames = [
  'januar', 'februar', 'mars', 'april', 'mai', 'juni', 'juli', 'august', 'september', 'oktober', 'november', 'desember',
] as const

/**
 * A plain object also inherits names such as "constructor", hence the check for own keys in
 * `partstatLabel`.
 */
const partstatLabels: Readonly<Record<string, string>> = {
  'needs-action': 'Ikke svart',
  accepted: 'Kommer',
  declined: 'Kommer ikke',
  tentative: 'Kanskje',
  delegated: 'Delegert',
}

/** Newer servers may know other answers; they are shown as they come. */
export const partstatLabel = (partstat = '') =>
  Object.hasOwn(partstatLabels, partstat) ? partstatLabels[partstat]! : partstat

export const weekdayShort = (day: string) => weekdayShortNames[calendarWeekday(day)] ?? ''
/**
 * Months count from 1 in the text and from 0 in the list: "2026-01-05" gives 1 - 1 = 0, "januar".
 * A month outside 1 to 12 gives ''.
 */
export const calendarMonthName = (day: string) => calendarMonthNames[Number(day.slice(5, 7)) - 1] ?? ''
/**
 * `Number` drops the leading zero, so "05" reads as 5.
 */
export const dayNumber = (day: string) => Number(day.slice(8, 10))

/** "5. januar 2026". */
export const longDateText = (day: string) => `${dayNumber(day)}. ${calendarMonthName(day)} ${day.slice(0, 4)}`

/**
 * `||` and not `??`, so that a title of blanks alone gets the replacement too.
 */
export const eventTitle = (event: CalendarEvent) => event.summary?.trim() || 'Uten tittel'

/** "09:00–10:30" */
export const eventHours = (event: CalendarEvent) => `${eventClock(event, 'start')}–${eventClock(event, 'end')}`

/** "10:00–11:00 · Pauserommet". */
export function eventTimeText(event: CalendarEvent): string {
  const time = event.all_day ? 'Hele dagen' : eventHours(event)
  // A missing or blank place is filtered out before joining, so no separator is left hanging.
  return [time, event.location?.trim()].filter(Boolean).join(' · ')
}

/** "5.–11. januar 2026" for a week. */
export function calendarTitleFor(view: CalendarView, day: string): string {
  if (view === 'day') return longDateText(day)
  if (view === 'month') return `${calendarMonthName(day)} ${day.slice(0, 4)}`
  const monday = calendarWeekStart(day)
  const sunday = calendarAddDays(monday, 6)
  // The first month is named only where the week crosses into another: the week of 2026-03-30
  // reads "30. mars–5. april 2026". The year is that of the Sunday, also for a week that begins in
  // December.
  const month = calendarMonthName(monday) === calendarMonthName(sunday) ? '' : ` ${calendarMonthName(monday)}`
  return `${dayNumber(monday)}.${month}–${longDateText(sunday)}`
}

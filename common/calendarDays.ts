/**
 * Days of a calendar, as texts like "2026-01-05". They are reckoned at noon in UTC, so that neither a time zone nor
 * summer time moves one.
 */

export const calendarNoonDate = (day: string) => new Date(`${day}T12:00:00Z`)
export const calendarIsoDate = (date: Date) => date.toISOString().slice(0, 10)

/** Whether a text is a day that exists. */
export function isCalendarDay(text: string): boolean {
  const date = calendarNoonDate(text)
  return text.length === 10 && !Number.isNaN(date.getTime()) && calendarIsoDate(date) === text
}

export function calendarAddDays(day: string, days: number): string {
  const date = calendarNoonDate(day)
  date.setUTCDate(date.getUTCDate() + days)
  return calendarIsoDate(date)
}

/** Monday is 0. */
export const calendarWeekday = (day: string) => (calendarNoonDate(day).getUTCDay() + 6) % 7

export const calendarWeekStart = (day: string) => calendarAddDays(day, -calendarWeekday(day))

export const calendarDaysBetween = (from: string, to: string) =>
  Math.round((calendarNoonDate(to).getTime() - calendarNoonDate(from).getTime()) / 86_400_000)

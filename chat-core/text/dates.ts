/** Times and days as people here write them. An empty or unreadable time gives ''. */
type Time = string | number | Date | null | undefined

/** In a list: the clock today, then "i går", a weekday, and a date. */
export function formatListTime(time: Time, now: Date = new Date()): string {
  const date = read(time)
  if (!date) return ''
  const days = daysBetween(date, now)
  if (days <= 0) return clock(date)
  if (days === 1) return 'i går'
  if (days < 7) return weekday(date)
  return dayMonth(date)
}

/** The same, but a date of another year has it: "05.03.2025". For what may be years old. */
export function formatListTimeAndYear(time: Time, now: Date = new Date()): string {
  const date = read(time)
  const isOld = date !== null && daysBetween(date, now) >= 7 && date.getFullYear() !== now.getFullYear()
  return isOld ? dayMonthYear(date) : formatListTime(time, now)
}

/** "14:30". */
export const formatClock = (time: Time) => write(time, clock)

/** "I dag", "I går", then "5. mars 2025". */
export function daySeparatorLabel(time: Time, now: Date = new Date()): string {
  const date = read(time)
  if (!date) return ''
  const days = daysBetween(date, now)
  if (days <= 0) return 'I dag'
  return days === 1 ? 'I går' : longDate(date)
}

/** The same with the clock: "I går, 14:30". */
export function formatDayAndClock(time: Time, now: Date = new Date()): string {
  return [daySeparatorLabel(time, now), formatClock(time)].filter(Boolean).join(', ')
}

/** "I dag 09:05", "I går 09:05", then "3. mars", with the year when it is another. */
export function formatDayLabel(time: Time, now: Date = new Date()): string {
  const date = read(time)
  if (!date) return ''
  const days = daysBetween(date, now)
  if (days <= 0) return `I dag ${clock(date)}`
  if (days === 1) return `I går ${clock(date)}`
  return date.getFullYear() === now.getFullYear() ? shortDate(date) : shortDateAndYear(date)
}

/** For what ends: "I dag 14:30", else "3. mars", with the year when it is another. */
export function formatEndDay(time: Time, now: Date = new Date()): string {
  const date = read(time)
  if (!date || daysBetween(date, now) >= 0) return formatDayLabel(date, now)
  return date.getFullYear() === now.getFullYear() ? shortDate(date) : shortDateAndYear(date)
}

const ISO_TIME = /^(\d{4})-(\d\d)-(\d\d)(?:[T ]\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)?)?$/

/** Reads an ISO date or time and nothing else. A date alone is that day, wherever the reader is. */
export function readIsoTime(text: string): Date | null {
  const [, year, month, day] = ISO_TIME.exec(text) ?? []
  if (!year) return null
  const midnight = new Date(Number(year), Number(month) - 1, Number(day))
  if (midnight.getDate() !== Number(day)) return null
  return text.length === 10 ? midnight : read(text)
}

/** "5. mars", for a date or a time. */
export function formatShortDate(time: string | null | undefined): string {
  const date = time ? (readIsoTime(time) ?? read(time)) : null
  return date ? shortDate(date) : ''
}

/** "5.3.2025". */
export const formatDate = (time: Time) =>
  write(time, date => `${date.getDate()}.${date.getMonth() + 1}.${date.getFullYear()}`)

/** "05.03.2025, 14:30". */
export const formatDateAndClock = (time: Time) => write(time, date => `${dayMonthYear(date)}, ${clock(date)}`)

/** "05.03.25, 14:30". */
export const caseTimeText = (time: Time) =>
  write(time, date => `${dayMonth(date)}.${twoDigits(date.getFullYear() % 100)}, ${clock(date)}`)

/** "05.03". */
export const dayMonth = (time: Time) =>
  write(time, date => `${twoDigits(date.getDate())}.${twoDigits(date.getMonth() + 1)}`)

/** "05.03.2025". */
export const dayMonthYear = (time: Time) => write(time, date => `${dayMonth(date)}.${date.getFullYear()}`)

/** The same, of the day that an ISO date or time names, wherever the reader is. '' for other texts. */
export function formatNamedDay(text: string | null | undefined): string {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)/.exec(text ?? '') ?? []
  return year ? `${day}.${month}.${year}` : ''
}

/** "Fredag 1. januar". */
export function todayLabel(now: Date): string {
  const label = weekdayAndDate(now)
  return label.charAt(0).toUpperCase() + label.slice(1)
}

export function greetingFor(name: string, now: Date): string {
  const hour = now.getHours()
  const greeting = hour >= 18 ? 'God kveld' : hour >= 5 && hour < 11 ? 'God morgen' : 'Hei'
  const [firstName] = name.trim().split(/\s+/)
  return firstName ? `${greeting}, ${firstName}.` : `${greeting}.`
}

export function isSameDay(a: Time, b: Time): boolean {
  const [first, second] = [read(a), read(b)]
  // A long thread asks this of every message.
  return first !== null && second !== null
    && first.getDate() === second.getDate()
    && first.getMonth() === second.getMonth()
    && first.getFullYear() === second.getFullYear()
}

// Made once, since making a formatter costs far more than using it. It keeps the time zone that it was made in,
// and people travel with the app open; so it gets the local time as if that were in UTC.
export const inNorwegian = (options: Intl.DateTimeFormatOptions) => {
  const formatter = new Intl.DateTimeFormat('nb-NO', { ...options, timeZone: 'UTC' })
  return (date: Date) => formatter.format(
    Date.UTC(date.getFullYear(), date.getMonth(), date.getDate(), date.getHours(), date.getMinutes()),
  )
}
const weekday = inNorwegian({ weekday: 'short' })
const weekdayAndDate = inNorwegian({ weekday: 'long', day: 'numeric', month: 'long' })
const shortDate = inNorwegian({ day: 'numeric', month: 'short' })
/** "5. mars 2025". */
export const shortDateAndYear = inNorwegian({ day: 'numeric', month: 'short', year: 'numeric' })
const longDate = inNorwegian({ day: 'numeric', month: 'long', year: 'numeric' })

const clock = (date: Date) => `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`
const twoDigits = (value: number) => String(value).padStart(2, '0')

function write(time: Time, format: (date: Date) => string): string {
  const date = read(time)
  return date ? format(date) : ''
}

function read(time: Time): Date | null {
  const date = new Date(time || Number.NaN)
  return Number.isNaN(date.getTime()) ? null : date
}

/** Calendar days, so that one of 23 or 25 hours counts as one too. */
export function daysBetween(earlier: Date, later: Date): number {
  const midnight = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime()
  return Math.round((midnight(later) - midnight(earlier)) / 86_400_000)
}

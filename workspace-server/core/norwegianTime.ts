import { calendarAddDays, calendarWeekday } from '../../common/calendarDays.ts'

/** Where everybody in the examples lives. */
export const TIMEZONE = 'Europe/Oslo'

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

/** When the clocks of a zone show a time such as "2026-01-05T14:30". */
export function timeIn(timeZone: string, local: string): number {
  const guess = Date.parse(`${local}Z`)
  return 2 * guess - Date.parse(`${localTime(timeZone, guess)}Z`)
}

/** "2026-01-05T14:30:00". */
const localTime = (timeZone: string, at: number) =>
  new Intl.DateTimeFormat('sv-SE', { timeZone, dateStyle: 'short', timeStyle: 'medium' }).format(at).replace(' ', 'T')

const MINUTE_MS = 60_000

/**
 * The next time after `after` that a schedule names: `hourly`, `every:30m`, `daily:08:00`, `weekdays:08:00` or
 * `weekly:0:09:00`, where 0 is Monday. Null for `manual`, undefined for what is no schedule.
 */
export function nextTime(schedule: string, after: number): number | null | undefined {
  if (schedule === 'manual') return null
  if (schedule === 'hourly') return after + 60 * MINUTE_MS
  const minutes = Number(/^every:(\d{1,5})m$/.exec(schedule)?.[1])
  if (minutes > 0) return after + minutes * MINUTE_MS
  const [, kind, weekday, hour = '', minute] = /^(daily|weekdays|weekly:([0-6])):(\d|[01]\d|2[0-3]):([0-5]\d)$/.exec(schedule) ?? []
  if (!kind) return undefined
  const isWanted = (day: string) =>
    kind === 'daily' || (kind === 'weekdays' ? calendarWeekday(day) < 5 : calendarWeekday(day) === Number(weekday))
  const today = dayIn(TIMEZONE, after)
  for (let ahead = 0; ; ahead += 1) {
    const day = calendarAddDays(today, ahead)
    const time = timeIn(TIMEZONE, `${day}T${hour.padStart(2, '0')}:${minute}`)
    if (isWanted(day) && time > after) return time
  }
}

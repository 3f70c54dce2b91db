import { formatClock } from '../text/dates.ts'

/** `key` stays the same while the clock goes on, so that a choice can be remembered. */
export type StartTime = { key: string; label: string; at: Date }

const QUARTER_MS = 15 * 60_000

/**
 * When a meeting may begin, for those who book one in passing. What was `chosen` before midnight for the next morning is
 * there until its time has come.
 */
export function quickStartTimes(now: Date, chosen = ''): StartTime[] {
  // Reckoned without the local clock, which is put back and forth once a year.
  const soon = new Date((Math.floor(now.getTime() / QUARTER_MS) + 1) * QUARTER_MS)
  const inAnHour = new Date(soon.getTime() + 4 * QUARTER_MS)
  const today = new Date(now.getFullYear(), now.getMonth(), now.getDate(), 14)
  const tomorrow = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1, 9)
  const choice = (name: string, at: Date, key = at.toISOString()) =>
    ({ key, label: `${name} ${formatClock(at)}`, at })
  const times = [
    choice('Straks ·', soon, 'soon'),
    choice('Om en time ·', inAnHour, 'inAnHour'),
    ...(today > soon ? [choice('I dag', today)] : []),
    choice('I morgen', tomorrow),
  ]
  const kept = new Date(chosen)
  return kept > soon && !times.some(({ key }) => key === chosen) ? [...times, choice('I dag', kept)] : times
}

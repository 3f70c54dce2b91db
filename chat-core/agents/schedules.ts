/** How often an agent checks, as words for the server and as people read them. */

/** The first is chosen unless somebody chooses. */
export const agentSchedulePresets = [
  { key: 'daily:08:00', label: 'Hver morgen 08:00' },
  { key: 'weekdays:08:00', label: 'Hver ukedag 08:00' },
  { key: 'hourly', label: 'Hver time' },
  { key: 'weekly:0:09:00', label: 'Hver mandag 09:00' },
  { key: 'manual', label: 'Bare når jeg spør' },
] as const

export const scheduleWeekdayNames = ['mandag', 'tirsdag', 'onsdag', 'torsdag', 'fredag', 'lørdag', 'søndag']

/** What can be chosen. A template may bring a schedule of its own. */
export const scheduleChoices = (current: string): readonly { key: string; label: string }[] =>
  agentSchedulePresets.some(({ key }) => key === current)
    ? agentSchedulePresets
    : [...agentSchedulePresets, { key: current, label: describeSchedule(current) }]

/** A word that isn't known here stays as it is. */
export function describeSchedule(word: string): string {
  if (word === 'manual') return 'Bare når jeg spør'
  if (word === 'hourly') return 'Hver time'
  const minutes = /^every:(\d+)m$/.exec(word)?.[1]
  if (minutes) return `Hvert ${minutes}. minutt`
  const [, kind, weekday, hour = '', minute] = /^(daily|weekdays|weekly:([0-6])):(\d\d?):(\d\d)$/.exec(word) ?? []
  if (!kind) return word
  const day = kind === 'daily' ? 'morgen' : kind === 'weekdays' ? 'ukedag' : scheduleWeekdayNames[Number(weekday)]
  return `Hver ${day} ${hour.padStart(2, '0')}:${minute}`
}

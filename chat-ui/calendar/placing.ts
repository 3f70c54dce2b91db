/** Where the events of a day stand in the hours of the week. All numbers are pixels, but for shares of the width. */
import type { CalendarEvent } from '../../chat-core/api/calendar.ts'
import { eventMinuteOfDay } from '../../chat-core/calendar/events.ts'
import { eventHours } from '../../chat-core/calendar/texts.ts'

export const calendarFirstHour = 7
export const calendarHourHeight = 52
const FIRST_MINUTE = calendarFirstHour * 60
const USUAL_ROWS = 14
/** Up to midnight. */
const MOST_ROWS = 24 - calendarFirstHour
const SMALLEST = 22

export type PlacedEvent = {
  event: CalendarEvent
  top: number
  height: number
  /** Shares of the day's width. */
  left: number
  width: number
}

/** Events that overlap stand side by side, so that each can be seen and pressed. */
export function placeEvents(events: readonly CalendarEvent[]): PlacedEvent[] {
  const waiting = events
    .map(event => ({ event, ...heightOf(event) }))
    .toSorted((a, b) => a.top - b.top || startOf(a.event) - startOf(b.event) || b.height - a.height)
  const placed: PlacedEvent[] = []
  // Events that hang together, each in the first column that is free again.
  let group: ((typeof waiting)[number] & { column: number })[] = []
  let ends: number[] = []
  const finish = () => {
    const width = 1 / ends.length
    for (const { column, ...rest } of group) placed.push({ ...rest, left: column * width, width })
    group = []
    ends = []
  }
  for (const one of waiting) {
    if (ends.length > 0 && ends.every(end => end <= one.top)) finish()
    const free = ends.findIndex(end => end <= one.top)
    const column = free === -1 ? ends.length : free
    ends[column] = one.top + one.height
    group.push({ ...one, column })
  }
  if (group.length > 0) finish()
  return placed
}

/** The hours of a week: more than usual when something goes on in the evening. */
export function hoursFor(events: readonly CalendarEvent[]): number[] {
  const isLate = events.some(event => {
    const { height, top } = heightOf(event)
    return !event.all_day && top + height > USUAL_ROWS * calendarHourHeight
  })
  return Array.from({ length: isLate ? MOST_ROWS : USUAL_ROWS }, (_, row) => calendarFirstHour + row)
}

const startOf = (event: CalendarEvent) => eventMinuteOfDay(event, 'start')

function heightOf(event: CalendarEvent): { top: number; height: number } {
  const [start, end] = [startOf(event), eventMinuteOfDay(event, 'end')]
  const pixels = (minutes: number) => (minutes / 60) * calendarHourHeight
  const top = pixels(start - FIRST_MINUTE)
  const bottom = top + pixels(Math.max(end - start, 30))
  return { top: Math.max(0, top), height: Math.max(SMALLEST, bottom - Math.max(0, top)) }
}

/** "04–05:45" for an event that begins before the first hour: its place at the upper edge doesn't tell. */
export const hoursToName = (event: CalendarEvent): string | undefined =>
  startOf(event) < FIRST_MINUTE ? eventHours(event).replaceAll(':00', '') : undefined

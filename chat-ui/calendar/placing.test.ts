import { expect, test } from 'vitest'
import type { CalendarEvent } from '../../chat-core/api/calendar.ts'
import { hoursFor, hoursToName, placeEvents } from './placing.ts'

const at = (hours: string): CalendarEvent => {
  const [start, end] = hours.split('-')
  return { uid: hours, start: `2026-01-05T${start}:00`, end: `2026-01-05T${end}:00` }
}
const place = (...hours: string[]) =>
  Object.fromEntries(
    placeEvents(hours.map(at)).map(({ event, height, left, top, width }) => [event.uid, [top, height, left, width]]),
  )

test('an event alone has the whole width, at its own hours', () => {
  expect(place('09:00-09:15', '04:00-05:45', '23:00-01:00')).toEqual({
    '04:00-05:45': [0, 22, 0, 1],
    '09:00-09:15': [104, 26, 0, 1],
    '23:00-01:00': [832, 26, 0, 1],
  })
})

test('an event that began before the first hour is as long as what is left of it, and names its hours', () => {
  expect(place('05:00-08:00', '04:00-05:45')).toEqual({
    '04:00-05:45': [0, 22, 0, 1 / 2],
    '05:00-08:00': [0, 52, 1 / 2, 1 / 2],
  })
  expect(['04:00-05:45', '07:00-08:00'].map(hours => hoursToName(at(hours)))).toEqual(['04–05:45', undefined])
})

test('events that overlap share the width, and nothing is hidden', () => {
  const long = '09:30-12:00'
  const placed = placeEvents(
    [at('10:00-11:00'), at('10:00-10:15'), { ...at('10:00-11:00'), uid: 'b' }, at(long), at('11:00-12:00')],
  )
  expect(placed.map(({ width }) => width)).toEqual([1 / 4, 1 / 4, 1 / 4, 1 / 4, 1 / 4])
  for (const one of placed) {
    const hidden = placed.filter(other =>
      other !== one && other.left === one.left && other.top < one.top + one.height && one.top < other.top + other.height)
    expect(hidden).toEqual([])
  }
})

test('a week with something in the evening has more hours', () => {
  expect([hoursFor([at('20:00-21:00')]).at(-1), hoursFor([at('22:00-23:00')]).at(-1)]).toEqual([20, 23])
})

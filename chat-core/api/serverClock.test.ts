/*
 * Feeds one clock a row of answers, so each expected time builds on the correction that the
 * earlier answers left.
 */
import { expect, test } from 'vitest'
import { ServerClock } from './serverClock.ts'

const at = (seconds: number) => new Date(seconds * 1000).toUTCString()

test('a clock that is wrong is corrected, and a slow line changes nothing about one that is right', () => {
  const clock = new ServerClock()
  const hear = (told: number, asked: number, answered: number) => {
    clock.hear(at(told), asked * 1000, answered * 1000)
    return clock.at(answered * 1000) / 1000
  }
  expect(hear(100, 100.4, 100.5)).toBe(100.5)
  expect(hear(100, 100.4, 118)).toBe(118)
  // A minute and a half fast, then a minute slow.
  expect(hear(200, 290, 290.1)).toBeCloseTo(201.1)
  expect(hear(210, 299, 315)).toBeCloseTo(226)
  // The 89 seconds ahead kept so far are cut to 240.1 - 300 = -59.9, which puts the server's time
  // at 300.
  expect(hear(300, 240, 240.1)).toBeCloseTo(300)
  clock.hear(null, 0, 0)
  clock.hear('i går', 0, 0)
  expect(clock.at(240_100)).toBeCloseTo(300_000)
})

/*
 * Checks `nextTime` against fixed instants in UTC, with Oslo one hour ahead in winter and two in
 * summer.
 */
import { expect, test } from 'vitest'
import { nextTime } from './norwegianTime.ts'

// A start exactly on a scheduled time gives the following one: 07:00Z is 08:00 in Oslo, so `daily`
// moves to Saturday and `weekdays` to Monday the 4th.
test.each([
  // A Friday, 07:59 in Norway.
  ['daily:08:00', '2027-01-01T06:59:00Z', '2027-01-01T07:00:00.000Z'],
  ['daily:8:00', '2027-01-01T07:00:00Z', '2027-01-02T07:00:00.000Z'],
  ['weekdays:08:00', '2027-01-01T07:00:00Z', '2027-01-04T07:00:00.000Z'],
  ['weekly:0:09:00', '2027-01-01T07:00:00Z', '2027-01-04T08:00:00.000Z'],
  ['weekly:4:07:59', '2027-01-01T06:59:00Z', '2027-01-08T06:59:00.000Z'],
  // The clocks are put forward on 28 March.
  ['daily:08:00', '2027-03-27T07:00:00Z', '2027-03-28T06:00:00.000Z'],
  ['every:30m', '2027-01-01T07:00:00Z', '2027-01-01T07:30:00.000Z'],
  ['hourly', '2027-01-01T07:00:00Z', '2027-01-01T08:00:00.000Z'],
])('%s after %s is %s', (schedule, after, next) => {
  expect(new Date(nextTime(schedule, Date.parse(after))!).toISOString()).toBe(next)
})

test('what is no schedule is told apart from one without times', () => {
  // Null is a valid schedule without times; undefined is an invalid one.
  expect(nextTime('manual', 0)).toBeNull()
  expect(['weekly:7:09:00', 'daily:24:00', 'every:0m', 'yearly'].map(word => nextTime(word, 0))).toEqual(Array(4).fill(undefined))
})

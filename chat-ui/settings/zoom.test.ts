import { expect, test } from 'vitest'
import { nextZoomLevel, zoomPercent } from './zoom.ts'

test.each([
  [0, 100, 90, 110],
  [0.52, 110, 100, 125],
  [0.3, 106, 100, 110],
  [-2.2, 67, null, 75],
  [3.8, 200, 175, null],
  [5, 249, 200, null],
  [Number.NaN, 100, 90, 110],
])('at level %s the window shows %s %%, and the buttons lead to %s and %s', (level, percent, smaller, larger) => {
  const next = ([-1, 1] as const).map(direction => nextZoomLevel(level, direction))
  expect([zoomPercent(level), ...next.map(to => (to === null ? null : zoomPercent(to)))]).toEqual([percent, smaller, larger])
})

import { expect, test } from 'vitest'
import { fitted, moveBy, zoomAt } from './zoom.ts'

const frame = { width: 800, height: 600 }

test('what is under the pointer stays there, and the picture never leaves its frame', () => {
  const near = zoomAt(fitted, 2, { x: 100, y: -50 }, frame)
  expect(near).toEqual({ scale: 2, x: -100, y: 50 })
  // Of the picture, the point at (x - offset) / scale was and is under the pointer.
  expect((100 - near.x) / near.scale).toBe(100)

  expect(zoomAt(near, 10, { x: 0, y: 0 }, frame).scale).toBe(3)
  expect(moveBy(near, 5000, -5000, frame)).toEqual({ scale: 2, x: 400, y: -300 })
  expect(zoomAt(near, 0.1, { x: 100, y: -50 }, frame)).toEqual(fitted)
})

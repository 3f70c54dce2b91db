import { expect, test } from 'vitest'
import { placePopover } from './placePopover.ts'

const window = { width: 1200, height: 800 }

test.each([
  ['fits with nothing to spare', { x: 932, y: 592 }, { left: 932, top: 592 }],
  ['turns left near the right edge', { x: 1100, y: 100 }, { left: 840, top: 100 }],
  ['turns up near the bottom', { x: 100, y: 780 }, { left: 100, top: 580 }],
  ['keeps off the corner', { x: 0, y: 0 }, { left: 8, top: 8 }],
])('a menu %s', (_, anchor, place) => {
  expect(placePopover(anchor, { width: 260, height: 200 }, window)).toEqual(place)
})

test('a menu that is too large starts at the margin', () => {
  expect(placePopover({ x: 600, y: 400 }, { width: 1300, height: 784 }, window)).toEqual({ left: 8, top: 8 })
})

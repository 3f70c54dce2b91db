import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { EventEmitter } from 'node:events'
import { afterAll, expect, test, vi } from 'vitest'
import type { PlatformWindow } from '../platform.ts'
import { placeWindow, readWindowState, trackWindow } from './windowState.ts'

const primary = { x: 0, y: 0, width: 1000, height: 700 }
const second = { x: 1000, y: 0, width: 2000, height: 1400 }

test.each([
  ['nothing', null, { width: 1180, height: 780, maximized: false }],
  ['no size', { bounds: { x: 1, y: 1 }, maximized: true }, { width: 1180, height: 780, maximized: true }],
  ['a tiny size', { bounds: { width: 300, height: 200 }, maximized: 1 }, { width: 420, height: 480, maximized: false }],
  [
    'a place on the second display',
    { bounds: { x: 1100.4, y: 10, width: 1500, height: 900 } },
    { x: 1100, y: 10, width: 1500, height: 900, maximized: false },
  ],
  [
    'more than its display holds',
    { bounds: { x: 10, y: 10, width: 5000, height: 800 } },
    { x: 10, y: 10, width: 2000, height: 800, maximized: false },
  ],
  [
    'a display that is gone',
    { bounds: { x: 4000, y: 10, width: 1500, height: 900 } },
    { width: 1000, height: 700, maximized: false },
  ],
  [
    'a place between two displays',
    { bounds: { x: 900, y: 650, width: 500, height: 500 } },
    { x: 900, y: 650, width: 500, height: 500, maximized: false },
  ],
  [
    'a place where too little of it shows',
    { bounds: { x: -400, y: 0, width: 500, height: 500 } },
    { width: 500, height: 500, maximized: false },
  ],
])('a window that remembers %s', (_what, saved, placed) => {
  expect(placeWindow(saved, [primary, second])).toEqual(placed)
})

const folder = mkdtempSync(join(tmpdir(), 'zelto-window-'))
afterAll(() => {
  vi.useRealTimers()
  rmSync(folder, { recursive: true, force: true })
})

test('a window is remembered once it rests, at once when it closes, and never in full screen', () => {
  vi.useFakeTimers()
  const file = join(folder, 'window-state.json')
  let [width, full] = [500, false]
  const window = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    isFullScreen: () => full,
    isMaximized: () => false,
    getNormalBounds: () => ({ x: 0, y: 0, width, height: 500 }),
  }) as unknown as PlatformWindow & EventEmitter
  const saved = () => (readWindowState(file) as { bounds: { width: number } } | null)?.bounds.width
  const stop = trackWindow(window, file)
  window.emit('resize')
  vi.advanceTimersByTime(399)
  window.emit('move')
  vi.advanceTimersByTime(399)
  expect(saved()).toBeUndefined()
  vi.advanceTimersByTime(1)
  expect(saved()).toBe(500)
  width = 600
  window.emit('close')
  expect(saved()).toBe(600)
  ;[width, full] = [700, true]
  window.emit('close')
  stop()
  full = false
  window.emit('close')
  expect(saved()).toBe(600)
})

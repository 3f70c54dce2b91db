/** Remembers where a window was, and opens it there again while that display is still attached. */
import { readFileSync } from 'node:fs'
import type { Platform, PlatformWindow, Rectangle } from '../platform.ts'
import { replaceFileSync } from '../replaceFile.ts'

export type SavedWindowState = { bounds: Rectangle; maximized: boolean }
export type WindowPlacement = { x?: number; y?: number; width: number; height: number; maximized: boolean }

const DEFAULT_BOUNDS = { width: 1180, height: 780 }
export const MIN_BOUNDS = { width: 420, height: 480 }
/** How much of a window must lie on a display for it to be found again. */
const VISIBLE = { width: 160, height: 80 }

/** Where the window was that `file` remembers. */
export function lastPlace(
  file: string,
  screen: Platform['screen'],
  defaults?: { width: number; height: number },
): WindowPlacement {
  const displays = [screen.getPrimaryDisplay(), ...screen.getAllDisplays()].map(({ workArea }) => workArea)
  return placeWindow(readWindowState(file), displays, defaults)
}

/** What the file holds, unchecked; null when there is nothing to read. */
export function readWindowState(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return null
  }
}

export function writeWindowState(file: string, state: SavedWindowState): void {
  replaceFileSync(file, JSON.stringify(state))
}

/** `displays` lists the attached displays' work areas, the primary first. */
export function placeWindow(
  saved: unknown,
  displays: Rectangle[],
  defaults: { width: number; height: number } = DEFAULT_BOUNDS,
): WindowPlacement {
  const state = (saved ?? {}) as { bounds?: Partial<Record<keyof Rectangle, unknown>> | null; maximized?: unknown }
  const maximized = state.maximized === true
  const { x, y, width, height } = state.bounds ?? {}
  if (!isFiniteNumber(width) || !isFiniteNumber(height)) return { ...defaults, maximized }
  const size = {
    width: Math.round(Math.max(width, MIN_BOUNDS.width)),
    height: Math.round(Math.max(height, MIN_BOUNDS.height)),
  }
  const position = isFiniteNumber(x) && isFiniteNumber(y) ? { x: Math.round(x), y: Math.round(y) } : null
  const host = position && hostWorkArea({ ...position, ...size }, displays)
  const area = host ?? displays[0]
  if (area) {
    size.width = Math.min(size.width, area.width)
    size.height = Math.min(size.height, area.height)
  }
  // Without a position the system centres the window.
  return { ...(host ? position : {}), ...size, maximized }
}

/** Writes the window's place to `file` as it changes. Answers the function that stops it. */
export function trackWindow(window: PlatformWindow, file: string, { debounceMs = 400 } = {}): () => void {
  let timer: NodeJS.Timeout | undefined
  function save() {
    clearTimeout(timer)
    if (window.isDestroyed() || window.isFullScreen()) return
    try {
      writeWindowState(file, { bounds: window.getNormalBounds(), maximized: window.isMaximized() })
    } catch {
      // A full disk loses a window's place and nothing more.
    }
  }
  function saveSoon() {
    clearTimeout(timer)
    timer = setTimeout(save, debounceMs)
  }
  const changes = ['resize', 'move', 'maximize', 'unmaximize'] as const
  for (const change of changes) window.on(change, saveSoon)
  window.on('close', save)
  return () => {
    clearTimeout(timer)
    for (const change of changes) window.removeListener(change, saveSoon)
    window.removeListener('close', save)
  }
}

/** The display on which most of the window lies, when enough of it shows there. */
function hostWorkArea(window: Rectangle, displays: Rectangle[]): Rectangle | null {
  let host: Rectangle | null = null
  let most = 0
  for (const area of displays) {
    const width = Math.min(window.x + window.width, area.x + area.width) - Math.max(window.x, area.x)
    const height = Math.min(window.y + window.height, area.y + area.height) - Math.max(window.y, area.y)
    if (width < VISIBLE.width || height < VISIBLE.height || width * height <= most) continue
    host = area
    most = width * height
  }
  return host
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value)
}

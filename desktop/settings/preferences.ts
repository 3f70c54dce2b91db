/** What this machine's app remembers for everybody who uses it, in `preferences.json`. */
import { readFileSync } from 'node:fs'
import type { Appearance } from '../../common/records.ts'
import type { Log } from '../diagnostics/diagnostics.ts'
import { messageOf } from '../errors.ts'
import { replaceFileSync } from '../replaceFile.ts'
import { APPEARANCES } from './appearance.ts'

export type Preferences = {
  /** What the system last answered; the settings always ask the system itself. */
  openAtLogin?: boolean
  /** Read it with `showsInMenuBar`: absent means on. */
  showInMenuBar?: boolean
  /** Read it with `copiesScreenshots`: absent means on. */
  screenshotToClipboard?: boolean
  appearance?: Appearance
  zoom?: number
}

/** The preferences in force, and the one way to change them. */
export type PreferenceStore = {
  readonly current: Preferences
  save<K extends keyof Preferences>(key: K, value: Preferences[K]): void
}

export function createPreferences(file: string, log: Log): PreferenceStore {
  let current = readPreferences(file)
  return {
    get current() {
      return current
    },
    save(key, value) {
      current = { ...current, [key]: value }
      try {
        writePreferences(file, current)
      } catch (error) {
        log('warning', `preferences: ${messageOf(error)}`)
      }
    },
  }
}

/** Only what is known, each in its own shape. */
export function normalizePreferences(value: unknown): Preferences {
  const raw = (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>
  const preferences: Preferences = {}
  for (const key of ['openAtLogin', 'showInMenuBar', 'screenshotToClipboard'] as const) {
    if (typeof raw[key] === 'boolean') preferences[key] = raw[key]
  }
  const appearance = APPEARANCES.find(known => known === raw.appearance)
  if (appearance) preferences.appearance = appearance
  if (Number.isFinite(raw.zoom)) preferences.zoom = clampZoom(raw.zoom as number)
  return preferences
}

export function readPreferences(file: string): Preferences {
  try {
    return normalizePreferences(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    return {}
  }
}

export function writePreferences(file: string, preferences: Preferences): void {
  replaceFileSync(file, JSON.stringify(preferences, null, 2))
}

export function copiesScreenshots(preferences: Preferences | null): boolean {
  return preferences?.screenshotToClipboard !== false
}

/** Only macOS lets the person take the item away. */
export function showsInMenuBar(preferences: Preferences, os: NodeJS.Platform = process.platform): boolean {
  return os !== 'darwin' || preferences.showInMenuBar !== false
}

/** The zoom levels that can be chosen and remembered; 0 is 100 %. */
const ZOOM_RANGE = { min: -8, max: 8 }

export function clampZoom(level: number): number {
  return Math.min(Math.max(level, ZOOM_RANGE.min), ZOOM_RANGE.max)
}

export function roundZoom(level: number): number {
  return Math.round(level * 100) / 100
}

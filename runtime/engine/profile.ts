import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, relative } from 'node:path'

type Preferences = { [name: string]: Preferences | boolean | number }

/** How the engine writes down whether pages may do something. */
export const ALLOW = 1
export const BLOCK = 2

/**
 * An engine made for surfing offers to save passwords, fills in forms, asks outside services about both, lets one
 * translate the page, asks before a page saves a second file, and covers the page to tell of what it saved.
 */
const PAGES_ONLY: Preferences = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  profile: { password_manager_leak_detection: false, default_content_setting_values: { automatic_downloads: ALLOW } },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  download_bubble: { partial_view_enabled: false },
}

/** Gets an engine's profile folder ready for its start, with `own` preferences beside ours. */
export function prepareProfile(profile: string, own: Preferences = {}): void {
  forgetTabs(profile)
  const folder = join(profile, 'Default')
  const file = join(folder, 'Preferences')
  const wanted = merge(PAGES_ONLY, own)
  const known = readPreferences(file)
  if (holds(known, wanted)) return
  // It was used without them.
  if (existsSync(file)) forgetPerson(profile)
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, JSON.stringify(merge(known, wanted)))
}

/** The engine writes down what stands in the fields of its pages, to open them again after a crash. We never do that. */
export function forgetTabs(profile: string): void {
  remove(join(profile, 'Default'), 'Sessions', 'Sessions_Encrypted')
}

function forgetPerson(profile: string): void {
  remove(join(profile, 'Default'), 'Login Data', 'Login Data-journal', 'Web Data', 'Web Data-journal', 'Cache')
  // Unless it is told otherwise, the engine keeps the cache of a profile among the person's configurations elsewhere.
  const { XDG_CONFIG_HOME, XDG_CACHE_HOME } = process.env
  const place = relative(XDG_CONFIG_HOME || join(homedir(), '.config'), profile)
  if (place && !place.startsWith('..')) remove(XDG_CACHE_HOME || join(homedir(), '.cache'), place)
}

function remove(folder: string, ...names: string[]): void {
  for (const name of names) rmSync(join(folder, name), { recursive: true, force: true })
}

function readPreferences(file: string): Preferences {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as Preferences
  } catch {
    // A new profile, or a damaged file, which the engine would begin anew as well.
    return {}
  }
}

function merge(under: Preferences, over: Preferences): Preferences {
  const merged = { ...under }
  for (const [name, value] of Object.entries(over)) {
    const below = merged[name]
    merged[name] = typeof value === 'object' && typeof below === 'object' ? merge(below, value) : value
  }
  return merged
}

function holds(known: Preferences, wanted: Preferences): boolean {
  return Object.entries(wanted).every(([name, value]) => {
    const found = known[name]
    return typeof value === 'object' ? typeof found === 'object' && holds(found, value) : found === value
  })
}

import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

type Preferences = { [name: string]: Preferences | boolean }

/**
 * An engine made for surfing offers to save passwords, fills in forms, asks outside services about both, and lets one
 * translate the page.
 */
const PAGES_ONLY: Preferences = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  profile: { password_manager_leak_detection: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
}

/** What a profile holds that was used without these preferences. */
const KEPT_BEFORE = ['Login Data', 'Login Data-journal', 'Web Data', 'Web Data-journal', 'Cache']

/** Gets an engine's profile folder ready for its start, with `own` preferences beside ours. */
export function prepareProfile(profile: string, own: Preferences = {}): void {
  forgetTabs(profile)
  const folder = join(profile, 'Default')
  const file = join(folder, 'Preferences')
  const wanted = merge(PAGES_ONLY, own)
  const known = readPreferences(file)
  if (holds(known, wanted)) return
  for (const name of KEPT_BEFORE) rmSync(join(folder, name), { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, JSON.stringify(merge(known, wanted)))
}

/** The engine writes down what stands in the fields of its pages, to open them again after a crash. We never do that. */
export function forgetTabs(profile: string): void {
  rmSync(join(profile, 'Default', 'Sessions'), { recursive: true, force: true })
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

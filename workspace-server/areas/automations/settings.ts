/*
 * Describes channel settings as data and changes them under one set of rules. The lists in the
 * other modules give each setting a kind and a first value; firstValues makes a starting set of
 * those, and controlsOf pairs the settings with present values for clients. `change` checks a
 * patch with `fits` and words the differences with textOf.
 */
import { Refusal } from '../../core/answers.ts'
import type { Body } from '../../core/request.ts'

type Option = { value: string; label: string }

/** One setting of a channel: how it begins, and how clients are told to draw it. */
export type Setting = {
  key: string
  /** `hours` is newer than most clients. */
  kind: 'toggle' | 'multi' | 'choice' | 'number' | 'tags' | 'numbers' | 'hours'
  label: string
  first: Value
  hint?: string
  options?: readonly Option[]
  empty_label?: string
  step?: number
  suffix?: string
  section?: string
}
type Value = boolean | number | string | readonly string[] | readonly number[]
export type Values = Readonly<Record<string, Value>>

export const firstValues = (settings: readonly Setting[]): Values =>
  Object.fromEntries(settings.map(({ first, key }) => [key, first]))

export const controlsOf = (settings: readonly Setting[], values: Values) =>
  settings.map(({ first: _first, ...control }) => ({ ...control, value: values[control.key] }))

/** The new values, and a line for each that is different. What fits no setting is refused, and then nothing changes. */
export function change(settings: readonly Setting[], values: Values, patch: Body): { values: Values; changed: string[] } {
  const next: Record<string, Value> = { ...values }
  const changed: string[] = []
  for (const [key, wanted] of Object.entries(patch)) {
    const setting = settings.find(one => one.key === key)
    if (!setting || !fits(setting, wanted)) throw new Refusal(400, 'Denne innstillingen finnes ikke, eller verdien passer ikke.')
    // Read without a fallback, so `values` should hold an entry for each setting in the patch, as
    // firstValues gives.
    const before = values[key]!
    next[key] = wanted
    // Compared as JSON, so the same list in another order counts as different. A threshold that
    // goes from 20 to 25 gives «Terskel: 20 → 25 %».
    if (JSON.stringify(before) === JSON.stringify(wanted)) continue
    const unit = setting.suffix ? ` ${setting.suffix}` : ''
    changed.push(`${setting.label}: ${textOf(setting, before)} → ${textOf(setting, wanted)}${unit}`)
  }
  return { values: next, changed }
}

const MOST_ENTRIES = 50
const LONGEST_ENTRY = 2000

/**
 * Checks the kind and size of a value, not its range: `step` isn't looked at, and negative numbers
 * pass. Lists may be empty but hold at most 50 entries. `hours` is refused whatever the value, so
 * `change` can't alter quiet hours.
 */
function fits({ kind, options = [] }: Setting, value: unknown): value is Value {
  const isOption = (one: unknown) => options.some(option => option.value === one)
  const isList = Array.isArray(value) && value.length <= MOST_ENTRIES
  switch (kind) {
    case 'toggle':
      return typeof value === 'boolean'
    case 'choice':
      return isOption(value)
    case 'multi':
      return isList && value.every(isOption)
    case 'number':
      return typeof value === 'number' && Number.isFinite(value)
    case 'numbers':
      return isList && value.every(one => typeof one === 'number' && Number.isFinite(one))
    case 'tags':
      return isList && value.every(one => typeof one === 'string' && one.trim() !== '' && one.length <= LONGEST_ENTRY)
    case 'hours':
      return false
  }
}

function textOf({ empty_label, options }: Setting, value: Value): string {
  const nameOf = (one: unknown) => options?.find(option => option.value === one)?.label ?? String(one)
  if (typeof value === 'boolean') return value ? 'på' : 'av'
  // The no-break space between groups of digits becomes a plain one: 10000 reads «10 000».
  if (typeof value === 'number') return value.toLocaleString('nb-NO').replaceAll('\u00a0', ' ')
  // An empty list joins to an empty string and falls through to the label for empty, in lower case
  // because it stands in the middle of a line.
  return Array.isArray(value) ? value.map(nameOf).join(', ') || empty_label?.toLowerCase() || 'ingen' : nameOf(value)
}

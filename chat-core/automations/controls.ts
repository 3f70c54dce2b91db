/** What the controls show that a server describes, and what a change of them sends. Undefined: nothing to send. */
import type { ControlOption, ServerControlSpec } from '../api/automations.ts'

type Entry = string | number

const isEntry = (value: unknown): value is Entry => typeof value === 'string' || typeof value === 'number'

/** The entries of a list. A value of another kind counts as an empty one. */
export const entriesOf = ({ value }: Pick<ServerControlSpec, 'value'>): readonly Entry[] =>
  Array.isArray(value) ? value.filter(isEntry) : []

export function isChecked(control: Pick<ServerControlSpec, 'kind' | 'value'>, option: ControlOption): boolean {
  if (control.kind === 'choice') return typeof control.value === 'string' && control.value === String(option.value)
  return entriesOf(control).some(entry => String(entry) === String(option.value))
}

export function toggleOption(control: Pick<ServerControlSpec, 'kind' | 'value'>, option: ControlOption): Entry[] {
  const entries = entriesOf(control)
  return isChecked(control, option)
    ? entries.filter(entry => String(entry) !== String(option.value))
    : [...entries, option.value]
}

/** The list with what was typed. In a list of numbers, what isn't one is left out. */
export function addEntry(control: Pick<ServerControlSpec, 'kind' | 'value'>, typed: string): Entry[] | undefined {
  const isNumbers = control.kind === 'numbers'
  const entry = isNumbers ? joinThousands(typed.trim()) : typed.trim()
  const entries = entriesOf(control)
  if (!entry || entries.some(one => String(one) === entry)) return undefined
  return isNumbers ? finite([...entries, entry]) : [...entries.map(String), entry]
}

/** The same word may stand there twice, so the place tells which one goes. */
export function removeEntry(control: Pick<ServerControlSpec, 'kind' | 'value'>, index: number): Entry[] {
  const entries = entriesOf(control).filter((_, place) => place !== index)
  return control.kind === 'numbers' ? finite(entries) : entries.map(String)
}

const finite = (entries: readonly Entry[]) => entries.map(Number).filter(Number.isFinite)

export const numberOf = ({ value }: Pick<ServerControlSpec, 'value'>): number => (typeof value === 'number' ? value : 0)

/** "1 000" and "1.000" are a thousand, as people here write it. */
const joinThousands = (text: string) =>
  text.replace(/^([+-]?\d{1,3})((?:[\s.]\d{3})+)(?!\d)/, (_, first: string, rest: string) => first + rest.replace(/\D/g, ''))

/** The whole number with which a text begins; null without one. */
function readWholeNumber(typed: string): number | null {
  const number = Number.parseInt(joinThousands(typed.trim()), 10)
  return Number.isSafeInteger(number) ? number : null
}

/** What is sent when somebody leaves the field. */
export function typedNumber(control: Pick<ServerControlSpec, 'value'>, typed: string): number | undefined {
  const number = readWholeNumber(typed)
  return number === null || number === numberOf(control) ? undefined : number
}

/** What "−" and "+" send. They go on from what stands in the field. */
export function stepNumber(
  control: Pick<ServerControlSpec, 'step' | 'value'>,
  typed: string | null,
  direction: -1 | 1,
): number | undefined {
  const current = numberOf(control)
  const start = readWholeNumber(typed ?? '') ?? current
  const next = Math.max(0, start + direction * controlStep(control))
  return next === current ? undefined : next
}

export function controlStep(control: Pick<ServerControlSpec, 'step' | 'value'>): number {
  const { step } = control
  if (typeof step === 'number' && step > 0) return step
  const current = numberOf(control)
  return current >= 1000 ? 100 : current >= 100 ? 10 : current >= 20 ? 5 : 1
}

/** The value of a control that we don't know, for people to read. */
export function valueText({ value }: Pick<ServerControlSpec, 'value'>): string {
  if (value === null || value === undefined) return '—'
  if (typeof value === 'boolean') return value ? 'På' : 'Av'
  if (Array.isArray(value) && value.every(isEntry)) return value.join(', ') || '—'
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

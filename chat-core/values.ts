/** Values that came from outside: what they are, and whether two say the same. */

/** What should be a record may be anything, since others write it too. */
export const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const recordOf = (value: unknown): Readonly<Record<string, unknown>> => (isRecord(value) ? value : {})
export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')
/** A text, or a number as one. */
export const asText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : ''

/** Reads JSON that others wrote, without its nulls. */
export const readJson = (text: string): unknown => withoutNulls(JSON.parse(text))

/**
 * Null means that something is missing, so it is read as missing. The field's name stays: laid over an older record, it
 * still clears the value there. Among records a null is no record; lists of numbers and texts keep theirs. Changes what it
 * is given, which nobody else may have yet.
 */
export function withoutNulls(value: unknown): unknown {
  if (Array.isArray(value)) return (value.some(isRecord) ? value.filter(item => item !== null) : value).map(withoutNulls)
  if (!isRecord(value)) return value
  const record = value as Record<string, unknown>
  for (const name of Object.keys(record)) {
    if (record[name] === null) record[name] = undefined
    else if (!isHandedOn(record, name)) record[name] = withoutNulls(record[name])
  }
  return record
}

/**
 * The buttons of a message's card send the server what it has written there itself, and so does whatever on a page of its
 * own asks for figures.
 */
const isHandedOn = (record: Readonly<Record<string, unknown>>, name: string) =>
  (name === 'card' && 'message_seq' in record) || (name === 'body' && 'endpoint' in record && 'kind' in record)

/** Sorts texts by their characters, as times and ids are sorted. What is missing comes first. */
export const compareTexts = (a: string | null | undefined, b: string | null | undefined): number =>
  (a ?? '') < (b ?? '') ? -1 : Number((a ?? '') > (b ?? ''))

/** Whether two answers of the server say the same. A field without a value is a missing one. */
export function sameValue(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b || Array.isArray(a) !== Array.isArray(b)) return false
  if (Array.isArray(a) && a.length !== (b as unknown[]).length) return false
  const left = a as Record<string, unknown>
  const right = b as Record<string, unknown>
  return Object.keys(left).every(key => sameValue(left[key], Object.hasOwn(right, key) ? right[key] : undefined))
    && Object.keys(right).every(key => Object.hasOwn(left, key) || right[key] === undefined)
}

/**
 * The fields that differ from those that somebody began with. Saving only these leaves alone what others have changed
 * meanwhile.
 */
export const changedFields = <Fields extends object>(begun: Partial<Fields>, now: Fields): Partial<Fields> =>
  Object.fromEntries(
    Object.entries(now).filter(([name, value]) => !sameValue(begun[name as keyof Fields], value)),
  ) as Partial<Fields>

/** Whether two lists hold the very same objects in the same order. */
export const sameList = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a === b || (a.length === b.length && a.every((item, index) => Object.is(item, b[index])))

/**
 * The next version of an object or a list with every old value that says the same; the old one itself when all of them do.
 * So nobody redraws for an answer without news.
 */
export function keepSame<Value extends object>(old: Value, next: Value): Value {
  const kept = (Array.isArray(next) ? [...next] : { ...next }) as Value
  for (const key of Object.keys(next) as (keyof Value)[]) if (sameValue(old[key], next[key])) kept[key] = old[key]
  return sameShallow(old, kept) ? old : kept
}

/** Like `keepSame`, for rows that may have moved: `id` tells which is which. */
export function keepRows<Row extends object>(old: readonly Row[], next: readonly Row[], id: keyof Row): readonly Row[] {
  const known = new Map(old.map(row => [row[id], row]))
  const kept = next.map(row => {
    const before = known.get(row[id])
    return before && sameValue(before, row) ? before : row
  })
  return sameList(old, kept) ? old : kept
}

const sameShallow = (a: object, b: object) =>
  Object.keys(a).length === Object.keys(b).length
  && Object.entries(b).every(([key, value]) => Object.is((a as Record<string, unknown>)[key], value))

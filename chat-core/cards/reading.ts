import { listOf } from '../values.ts'
/** How cards are read: nothing here throws, what can't be used is left out, and what is too long is cut. */

/** Cut and then trimmed, as blocks and buttons count their letters. Anything but a text is ''. */
export const cutText = (value: unknown, length: number): string =>
  typeof value === 'string' ? value.slice(0, length).trim() : ''

/** Trimmed and then cut, as reports and posts count theirs. */
export const trimText = (value: unknown, length: number): string =>
  typeof value === 'string' ? value.trim().slice(0, length) : ''

/** The first `most` entries that can be read. */
export function firstReadable<Item>(value: unknown, most: number, read: (entry: unknown) => Item | null): Item[] {
  const items: Item[] = []
  for (const entry of listOf(value)) {
    if (items.length === most) break
    const item = read(entry)
    if (item !== null) items.push(item)
  }
  return items
}

/** What can be read of the first `most` entries. */
export const readableOfFirst = <Item>(value: unknown, most: number, read: (entry: unknown) => Item | null): Item[] =>
  firstReadable(listOf(value).slice(0, most), most, read)

type Filled<Fields> = { [Name in keyof Fields]?: Exclude<Fields[Name], '' | null | undefined> }

/** Leaves out the fields that hold nothing. */
export const filled = <Fields extends object>(fields: Fields): Filled<Fields> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => (value ?? '') !== '')) as Filled<Fields>

export const oneOf = <Word extends string>(value: unknown, words: readonly Word[]): Word | undefined =>
  words.find(word => word === value)

/** A quantity: a finite number of at least 0. */
export const quantity = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : null

/** An address on https that carries no name and no password. */
export function httpsUrl(value: unknown): URL | null {
  if (typeof value !== 'string' || !URL.canParse(value)) return null
  const url = new URL(value)
  return url.protocol === 'https:' && !url.username && !url.password ? url : null
}

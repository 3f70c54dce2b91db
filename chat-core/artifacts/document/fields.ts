/**
 * How every rule of the document reads its fields. The first fault ends the reading, with a message for whoever wrote
 * the field: often an agent outside, so it names the field and the way out.
 */

import { isRecord } from '../../values.ts'

export type Fields = Readonly<Record<string, unknown>>

/** For people and agents to read as it stands, though it may begin like a text for developers: "content: …". */
export class BrokenRule extends Error {}

export function fail(message: string): never {
  throw new BrokenRule(message)
}

/** A failure that the writer can act on: `code` tells programs which one it is. */
export const conflict = <Details extends { code: string }>(message: string, details: Details): Error & Details =>
  Object.assign(new Error(message), details)

export const isGiven = (value: unknown): boolean => value !== undefined && value !== null && value !== ''

/** Answers '' for what isn't there. The length counts before anybody trims the text. */
export function checkText(value: unknown, field: string, max: number, required = false): string {
  if (!required && (value === undefined || value === null)) return ''
  if (typeof value !== 'string' || value.length > max || (required && !value.trim())) {
    fail(`${field}: forventet tekst på 1–${max} tegn.`)
  }
  return value
}

const ISO_TIME = /^(\d{4}-\d\d-\d\d)(?:[T ](\d\d:\d\d(?::\d\d(?:[.,]\d+)?)?) ?(Z|[+-]\d\d(?::?\d\d)?)?)?$/i
/** The same without dashes and colons. */
const BASIC_TIME = /^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d)(?:(\d\d(?:[.,]\d+)?))?)?(?=$|Z|[+-])/i

/** Answers the moment in UTC, or ''. A date counts from midnight UTC, a time without an offset is local. */
export function checkTime(value: unknown, field: string): string {
  if (!isGiven(value)) return ''
  const text = typeof value === 'string' && value.length <= 40 ? withSeparators(value) : ''
  const [, day, clock, offset = ''] = ISO_TIME.exec(text) ?? []
  const zone = offset.length > 1 ? `${offset.slice(0, 3)}:${offset.slice(3).replace(':', '') || '00'}` : offset
  const time = isoText(new Date(clock ? `${day}T${clock.replace(',', '.')}${zone.toUpperCase()}` : `${day}`))
  // The engine reads the 30th of February as a day in March, and an offset can lead out of the years that can be read.
  if (!day || !isoText(new Date(day)).startsWith(day) || !ISO_TIME.test(time)) fail(`${field}: forventet en ISO 8601-tid.`)
  return time
}

const withSeparators = (text: string) =>
  text.replace(BASIC_TIME, (_, year, month, day, hour, minute, second) =>
    `${year}-${month}-${day}${hour ? `T${hour}:${minute}${second ? `:${second}` : ''}` : ''}`)

const isoText = (date: Date) => (Number.isNaN(date.getTime()) ? '' : date.toISOString())

/** The address of a part inside its page. */
export function checkPartId(value: unknown, field: string): string {
  const id = checkText(value, field, 80, true).trim()
  if (!/^[A-Za-z0-9][\w-]*$/.test(id)) {
    fail(`${field}: må starte med en bokstav eller et tall og bestå av bokstaver, tall, _ eller -.`)
  }
  return id
}

export const isTaskKey = (text: string): boolean => /^[A-Za-z][\w-]{0,79}$/.test(text)

/** One of `words`; what isn't given is the fallback. */
export function checkWord<Word extends string>(
  value: unknown,
  field: string,
  words: readonly Word[],
  fallback?: Word,
): Word {
  const word = isGiven(value) ? value : fallback
  if (!words.includes(word as Word)) fail(`${field} må være én av ${words.join(', ')}.`)
  return word as Word
}

/** A missing list is empty. */
export function checkList(value: unknown, max: number, message: string): readonly unknown[] {
  if (value === undefined || value === null) return []
  if (!Array.isArray(value) || value.length > max) fail(message)
  return value
}

export function checkRecord(value: unknown, message: string): Fields {
  return isRecord(value) ? value : fail(message)
}

/** Leaves out the fields without a value: undefined, the empty text, the empty list. */
export function present<T extends object>(fields: T): { [Name in keyof T]?: Exclude<T[Name], undefined> } {
  const filled: Record<string, unknown> = {}
  for (const [name, value] of Object.entries(fields)) {
    if (value !== undefined && value !== '' && !(Array.isArray(value) && value.length === 0)) filled[name] = value
  }
  return filled as { [Name in keyof T]?: Exclude<T[Name], undefined> }
}

/** A whole http or https address without a login in it, and with nothing that could end an attribute. */
export function isWebLink(text: string): boolean {
  // The scheme is looked at first: texts hold much in brackets that is no address.
  if (text.length > 2000 || !/^https?:[!-\uffff]+$/i.test(text) || /[<>"'`\\]/.test(text)) return false
  const url = parseUrl(text)
  return url !== null && !url.username && !url.password
}

/** `URL.canParse` of Node 20 refuses host names with "æ" in them once it has been called a few thousand times. */
export function parseUrl(text: string): URL | null {
  try {
    return new URL(text)
  } catch {
    // Anybody may have written it.
    return null
  }
}

/** The parts that a reader asks for by id; all of them when it names none. */
export function readIds<Part extends { id: string }>(
  value: unknown,
  parts: readonly Part[],
  messages: { noList: string; empty: string },
): { requested: number; found: Part[]; missing: string[] } {
  if (value === undefined || value === null) return { requested: parts.length, found: [...parts], missing: [] }
  if (!Array.isArray(value)) fail(messages.noList)
  const ids = value.map(id => String(id ?? '').trim()).filter(Boolean)
  if (ids.length === 0) fail(messages.empty)
  const byId = new Map(parts.map(part => [part.id, part]))
  return {
    requested: ids.length,
    found: ids.flatMap(id => byId.get(id) ?? []),
    missing: ids.filter(id => !byId.has(id)),
  }
}

import { utf8Encode } from '../../secure/encoding.ts'

export const utf8Length = (text: string): number => utf8Encode(text).length

/** What a text costs a language model, roughly. */
export const estimateTokens = (text: string): number => Math.ceil(utf8Length(text) / 4)

/**
 * Tells whether a part has changed since somebody read it: two 32-bit FNV-1a hashes side by side, the second with start
 * and factor swapped. Writers send it back, so it can never change.
 */
export function sectionHash(text: string): string {
  const bytes = utf8Encode(text)
  let first = 0x811c9dc5
  let second = 0x01000193
  for (let at = 0; at < bytes.length; at++) {
    first = Math.imul(first ^ bytes[at]!, 0x01000193)
    second = Math.imul(second ^ bytes[at]!, 0x811c9dc5)
  }
  return hex(first) + hex(second)
}

const hex = (value: number) => (value >>> 0).toString(16).padStart(8, '0')

/** The beginning of a text. A character of two units stays whole or goes. */
export function cutText(text: string, length: number): string {
  const splitsPair = text.length > length && text.codePointAt(length - 1)! > 0xffff
  return text.slice(0, splitsPair ? length - 1 : length)
}

export const clipText = (text: string, length = 80): string =>
  text.length > length ? `${cutText(text, length)}…` : text

/** The lines with something on them, each once. */
export const distinctLines = (text: string): Set<string> => new Set(text.split('\n').filter(line => line.trim()))

/** "2026-05-04 10:00" */
export const stampOf = (time: string): string => time.slice(0, 16).replace('T', ' ')

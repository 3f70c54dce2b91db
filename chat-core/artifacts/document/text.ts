const encoder = new TextEncoder()
const piece = new Uint8Array(16_384)

/** Hands over the text's UTF-8 piece by piece: making one long array of it takes longer than reading it. */
function encodeInPieces(text: string, take: (bytes: Uint8Array, length: number) => void): void {
  for (let at = 0; at < text.length; ) {
    const { read, written } = encoder.encodeInto(at > 0 ? text.slice(at) : text, piece)
    take(piece, written)
    at += read
  }
}

export function utf8Length(text: string): number {
  let length = 0
  encodeInPieces(text, (_, written) => (length += written))
  return length
}

/** Whether a text takes more bytes than that. Most are told by their length alone. */
export const isLarger = (text: string, bytes: number): boolean =>
  text.length > bytes || (text.length * 3 > bytes && utf8Length(text) > bytes)

/** What a text costs a language model, roughly. */
export const estimateTokens = (text: string): number => Math.ceil(utf8Length(text) / 4)

/**
 * Tells whether a part has changed since somebody read it: two 32-bit FNV-1a hashes side by side, the second with start
 * and factor swapped. Writers send it back, so it can never change.
 */
export function sectionHash(text: string): string {
  let first = 0x811c9dc5
  let second = 0x01000193
  encodeInPieces(text, (bytes, length) => {
    for (let at = 0; at < length; at++) {
      first = Math.imul(first ^ bytes[at]!, 0x01000193)
      second = Math.imul(second ^ bytes[at]!, 0x811c9dc5)
    }
  })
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

/** The text forms in which keys, ciphertexts and hashes are kept and sent. No reader here ever fails. */

const encoder = new TextEncoder()
const decoder = new TextDecoder('utf-8', { ignoreBOM: true })

export const utf8Encode = (text: string): Uint8Array => encoder.encode(text)

/** What isn't UTF-8 becomes U+FFFD. */
export const utf8Decode = (bytes: Uint8Array): string => decoder.decode(bytes)

export function base64Encode(bytes: Uint8Array): string {
  let binary = ''
  // In pieces, since a call takes only so many arguments.
  for (let at = 0; at < bytes.length; at += 8192) binary += String.fromCharCode(...bytes.subarray(at, at + 8192))
  return btoa(binary)
}

/** Drops every character outside the standard alphabet, padding included, and reads the rest. */
export function base64Decode(text: string): Uint8Array {
  const clean = text.replace(/[^A-Za-z0-9+/]/g, '')
  // One character alone holds less than a byte.
  const binary = atob(clean.length % 4 === 1 ? clean.slice(0, -1) : clean)
  const bytes = new Uint8Array(binary.length)
  for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at)
  return bytes
}

export const hexEncode = (bytes: Uint8Array): string =>
  Array.from(bytes, byte => byte.toString(16).padStart(2, '0')).join('')

/** What isn't hex becomes 0: a hash written wrongly matches nothing. */
export function hexDecode(text: string): Uint8Array {
  const bytes = new Uint8Array(Math.floor(text.length / 2))
  for (let at = 0; at < bytes.length; at++) bytes[at] = Number(`0x${text.slice(2 * at, 2 * at + 2)}`)
  return bytes
}

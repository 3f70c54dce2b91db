/**
 * The number that two people compare to see that nobody stands between their devices.
 * It follows from both addresses and the identity keys of all their devices, and is the same on both sides.
 */
import { base64Decode, utf8Encode } from './encoding.ts'
import type { KeyRing } from './keyRing.ts'
import { concatBytes, sha256 } from './primitives.ts'

export type SafetyNumber = {
  /** 60 digits. */
  digits: string
  /** The same in groups of five. */
  formatted: string
}

/** Makes it dear to search for keys whose number looks alike. */
const ROUNDS = 5200
const VERSION = Uint8Array.of(0, 1)

type KeyHolder = { email: string; identityKeys: string[] }

/** Mine with somebody, from the devices that the directory last listed. Null while none of theirs is known. */
export function safetyNumberOf({ identity, peers }: KeyRing, me: string, email: string): SafetyNumber | null {
  const keysOf = (person: string) =>
    Array.from(peers.get(person.toLowerCase())?.values() ?? [], device => device.identityKey)
  const theirs = keysOf(email)
  if (theirs.length === 0) return null
  const mine = [identity.identity.publicKey, ...keysOf(me)]
  return safetyNumber({ email: me, identityKeys: mine }, { email, identityKeys: theirs })
}

export function safetyNumber(one: KeyHolder, other: KeyHolder): SafetyNumber {
  const digits = [half(one), half(other)].sort().join('')
  return { digits, formatted: digits.replace(/\d{5}(?=\d)/g, '$& ') }
}

/** What the QR code says. */
export const safetyNumberScanText = (digits: string) => `zelto-sn:${digits}`

/** Whether a typed or scanned text holds exactly these digits; blanks, dashes and the like don't count. */
export const safetyNumberMatches = (digits: string, typed: string) => onlyDigits(typed) === onlyDigits(digits)

const onlyDigits = (text: string) => text.replace(/\D/g, '')

function half({ email, identityKeys }: KeyHolder): string {
  const keys = concatBytes(...identityKeys.toSorted().map(base64Decode))
  let digest = sha256(concatBytes(VERSION, keys, utf8Encode(email.trim().toLowerCase())))
  for (let round = 1; round < ROUNDS; round++) digest = sha256(concatBytes(digest, keys))
  return Array.from({ length: 6 }, (_, group) => fiveDigits(digest.subarray(5 * group, 5 * group + 5))).join('')
}

const fiveDigits = (bytes: Uint8Array) =>
  String(bytes.reduce((number, byte) => number * 256 + byte, 0) % 100_000).padStart(5, '0')

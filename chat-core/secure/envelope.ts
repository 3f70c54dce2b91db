import { base64Decode, base64Encode, utf8Decode, utf8Encode } from './encoding.ts'
import { openRandomNonce, randomBytes, sealRandomNonce } from './primitives.ts'
import type { RatchetHeader } from './ratchet.ts'
import type { X3dhHeader } from './sessionStart.ts'

/**
 * The encrypted body in which a secure message travels. The content is sealed once, under a key of its own,
 * and that key is sealed for every device that may read it.
 */
export type SecureEnvelope = {
  v: 1
  alg: 'x3dh-dr-v1'
  /** The sending device. */
  from: string
  payload: string
  /** The sending device's own entry first. */
  keys: EnvelopeKey[]
}

/** The message's key for one device: the sender's own, or another one through the session with it. */
export type EnvelopeKey =
  | { to: string; self: true; ct: string }
  | {
      to: string
      header: RatchetHeader
      /** Starts the session at the other end; sent until something came back on it. */
      x3dh?: X3dhHeader
      ct: string
    }

export type MessageContent = { text: string; mentions?: string[] }

/** Whether a message carries an envelope at all. `findKeyEntry` reads what is inside. */
export function isSecureEnvelope(value: unknown): value is { from: string; payload: string; keys: unknown[] } {
  const { v, from, payload, keys } = fieldsOf(value)
  return v === 1 && typeof payload === 'string' && typeof from === 'string' && Array.isArray(keys)
}

/** Seals a content under a new key. */
export function sealPayload({ text, mentions }: MessageContent): { payloadKey: Uint8Array; payload: string } {
  const payloadKey = randomBytes(32)
  const content = JSON.stringify(mentions?.length ? { text, mentions } : { text })
  return { payloadKey, payload: base64Encode(sealRandomNonce(payloadKey, utf8Encode(content))) }
}

export function openPayload(payloadKey: Uint8Array, payload: string): MessageContent | null {
  const bytes = openRandomNonce(payloadKey, base64Decode(payload))
  if (!bytes) return null
  try {
    const { text, mentions } = fieldsOf(JSON.parse(utf8Decode(bytes)))
    if (typeof text !== 'string') return null
    return Array.isArray(mentions) ? { text, mentions: mentions.map(String) } : { text }
  } catch {
    return null
  }
}

/** This device's entry; null when there is none or it isn't whole. */
export function findKeyEntry(keys: unknown[], deviceId: string): EnvelopeKey | null {
  const entry = fieldsOf(keys.find(key => fieldsOf(key).to === deviceId))
  if (typeof entry.ct !== 'string') return null
  if (entry.self === true) return { to: deviceId, self: true, ct: entry.ct }
  const header = readRatchetHeader(entry.header)
  if (!header) return null
  if (entry.x3dh === undefined) return { to: deviceId, header, ct: entry.ct }
  const x3dh = readX3dhHeader(entry.x3dh)
  return x3dh && { to: deviceId, header, x3dh, ct: entry.ct }
}

function readRatchetHeader(value: unknown): RatchetHeader | null {
  const { dh, pn, n } = fieldsOf(value)
  return typeof dh === 'string' && isCount(pn) && isCount(n) ? { dh, pn, n } : null
}

function readX3dhHeader(value: unknown): X3dhHeader | null {
  const { ik, ek, spk_id, opk_id } = fieldsOf(value)
  if (typeof ik !== 'string' || typeof ek !== 'string' || !isCount(spk_id)) return null
  if (opk_id === undefined) return { ik, ek, spk_id }
  return isCount(opk_id) ? { ik, ek, spk_id, opk_id } : null
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

const fieldsOf = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}

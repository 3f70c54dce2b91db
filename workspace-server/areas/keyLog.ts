/**
 * The transparency log: a list of key changes that can only grow, hashed into a tree (RFC 9162), so that clients can
 * prove that nobody rewrote it. A few hundred entries at most, so the tree is worked out anew for each question.
 */
import { createHash, createPrivateKey, createPublicKey, sign, type KeyObject } from 'node:crypto'

export type LogEntry = {
  /** The entry's place plus one. */
  seq: number
  email: string
  device_id: string
  action: 'publish' | 'revoke'
  identity_key: string
  signing_key: string
  at: string
}

/** Sorted keys, no blanks, and every character from U+007F up as `\uXXXX`: the same bytes in every language. */
export function leafHash(entry: LogEntry): Buffer {
  const { action, at, device_id, email, identity_key, seq, signing_key } = entry
  const text = JSON.stringify({ action, at, device_id, email, identity_key, seq, signing_key }).replaceAll(
    /[\u007f-\uffff]/g,
    unit => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
  return hash(Buffer.from([0]), Buffer.from(text))
}

export function rootHash(leaves: readonly Buffer[]): Buffer {
  if (leaves.length === 0) return hash()
  if (leaves.length === 1) return leaves[0]!
  const split = leftSize(leaves.length)
  return hash(Buffer.from([1]), rootHash(leaves.slice(0, split)), rootHash(leaves.slice(split)))
}

/** The hashes that lead from one leaf to the root. */
export function inclusionPath(index: number, leaves: readonly Buffer[]): Buffer[] {
  if (leaves.length <= 1) return []
  const split = leftSize(leaves.length)
  const left = leaves.slice(0, split)
  const right = leaves.slice(split)
  return index < split
    ? [...inclusionPath(index, left), rootHash(right)]
    : [...inclusionPath(index - split, right), rootHash(left)]
}

/** The hashes that show that the tree of the first `size` leaves is part of this one. */
export function consistencyProof(size: number, leaves: readonly Buffer[], whole = true): Buffer[] {
  if (size === 0 || leaves.length === 0) return []
  if (size === leaves.length) return whole ? [] : [rootHash(leaves)]
  const split = leftSize(leaves.length)
  const left = leaves.slice(0, split)
  const right = leaves.slice(split)
  return size <= split
    ? [...consistencyProof(size, left, whole), rootHash(right)]
    : [...consistencyProof(size - split, right, false), rootHash(left)]
}

/** The largest power of two below `size`. */
function leftSize(size: number): number {
  return 2 ** Math.ceil(Math.log2(size) - 1)
}

function hash(...parts: Buffer[]): Buffer {
  return createHash('sha256').update(Buffer.concat(parts)).digest()
}

/**
 * Signs the log's heads. The standard seed is sample data for local workspaces and protects nothing; its public key
 * stands in `common/settings.ts`. Another one is set with `ZELTO_LOG_SIGNING_SEED` (32 bytes, hex).
 */
const SAMPLE_SEED = createHash('sha256').update('zelto local workspace, sample key log').digest('hex')

export function createLogSigner(seed = process.env.ZELTO_LOG_SIGNING_SEED ?? SAMPLE_SEED) {
  if (!/^[0-9a-f]{64}$/i.test(seed)) throw new Error('ZELTO_LOG_SIGNING_SEED must be 64 hexadecimal digits.')
  const key = createPrivateKey({
    key: Buffer.from(`302e020100300506032b657004220420${seed}`, 'hex'),
    format: 'der',
    type: 'pkcs8',
  })
  return {
    publicKey: rawPublicKey(key),
    sign: (size: number, root: string) => sign(null, Buffer.from(`${size}:${root}`), key).toString('base64'),
  }
}

function rawPublicKey(key: KeyObject): string {
  return createPublicKey(key).export({ type: 'spki', format: 'der' }).subarray(-32).toString('base64')
}

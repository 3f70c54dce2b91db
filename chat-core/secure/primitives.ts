/**
 * The cryptography that everything else here is made of: thin, synchronous wrappers around audited libraries.
 * Opening and verifying answer null and false for whatever is wrong; only `agree` fails, on a key that can't be one.
 */
import { gcm } from '@noble/ciphers/aes.js'
import { ed25519, x25519 } from '@noble/curves/ed25519.js'
import { hkdf as hkdfBytes } from '@noble/hashes/hkdf.js'
import { hmac as hmacBytes } from '@noble/hashes/hmac.js'
import { sha256 } from '@noble/hashes/sha2.js'
import { concatBytes } from '@noble/hashes/utils.js'
import { base64Encode, utf8Encode } from './encoding.ts'

export { concatBytes, sha256 }

/** A key pair as it is kept: both keys in base64. */
export type KeyPairText = { publicKey: string; secretKey: string }

/**
 * Always the platform's secure source. It can't be handed in, so nobody can hand in a weaker one.
 */
export const randomBytes = (count: number): Uint8Array => crypto.getRandomValues(new Uint8Array(count))

/** A new X25519 pair, for agreeing on secrets. */
export function newAgreementKeyPair(): KeyPairText {
  const secretKey = randomBytes(32)
  return { publicKey: base64Encode(x25519.getPublicKey(secretKey)), secretKey: base64Encode(secretKey) }
}

/** A new Ed25519 pair, for signing. */
export function newSigningKeyPair(): KeyPairText {
  const secretKey = randomBytes(32)
  return { publicKey: base64Encode(ed25519.getPublicKey(secretKey)), secretKey: base64Encode(secretKey) }
}

/** The X25519 secret that two people share. Throws when the peer's key has a wrong length or a low order. */
export const agree = (secretKey: Uint8Array, peerKey: Uint8Array): Uint8Array =>
  x25519.getSharedSecret(secretKey, peerKey)

export const sign = (secretKey: Uint8Array, message: Uint8Array): Uint8Array => ed25519.sign(message, secretKey)

export function verifySignature(publicKey: Uint8Array, signature: Uint8Array, message: Uint8Array): boolean {
  try {
    return ed25519.verify(signature, message, publicKey, { zip215: false })
  } catch {
    return false
  }
}

export const hmac = (key: Uint8Array, message: Uint8Array): Uint8Array => hmacBytes(sha256, key, message)

/** HKDF with SHA-256. Without a salt it is 32 zero bytes. */
export const hkdf = (input: Uint8Array, salt: Uint8Array | null, info: string, length: number): Uint8Array =>
  hkdfBytes(sha256, input, salt ?? undefined, utf8Encode(info), length)

const NONCE_BYTES = 12
const TAG_BYTES = 16
/** Every client derives the nonces of ratchet messages with this text, so it never changes. */
const NONCE_LABEL = 'zelto/e2ee/msg-nonce/1'

/** AES-256-GCM: a new nonce, then the ciphertext with its tag. A key may seal any number of texts. */
export function sealRandomNonce(key: Uint8Array, plaintext: Uint8Array, associated?: Uint8Array): Uint8Array {
  const nonce = randomBytes(NONCE_BYTES)
  return concatBytes(nonce, gcm(key, nonce, associated).encrypt(plaintext))
}

export function openRandomNonce(key: Uint8Array, sealed: Uint8Array, associated?: Uint8Array): Uint8Array | null {
  if (sealed.length < NONCE_BYTES + TAG_BYTES) return null
  return open(key, sealed.subarray(0, NONCE_BYTES), sealed.subarray(NONCE_BYTES), associated)
}

/**
 * AES-256-GCM with a nonce that follows from the key, so it need not be sent.
 * A key must never seal a second text this way: each ratchet message has its own.
 */
export const sealDerivedNonce = (key: Uint8Array, plaintext: Uint8Array, associated: Uint8Array): Uint8Array =>
  gcm(key, hkdf(key, null, NONCE_LABEL, NONCE_BYTES), associated).encrypt(plaintext)

export const openDerivedNonce = (key: Uint8Array, sealed: Uint8Array, associated: Uint8Array): Uint8Array | null =>
  open(key, hkdf(key, null, NONCE_LABEL, NONCE_BYTES), sealed, associated)

function open(key: Uint8Array, nonce: Uint8Array, sealed: Uint8Array, associated?: Uint8Array): Uint8Array | null {
  try {
    return gcm(key, nonce, associated).decrypt(sealed)
  } catch {
    return null
  }
}

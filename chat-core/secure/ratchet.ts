/**
 * The Double Ratchet: gives every message between two devices a key of its own, in whatever order they arrive.
 * Two chains of keys run side by side, one for sending and one for receiving. Whenever the talk changes direction,
 * both are started anew from a fresh key agreement, so that a stolen key opens neither old nor later messages.
 */
import { base64Decode, base64Encode, utf8Encode } from './encoding.ts'
import {
  agree,
  concatBytes,
  hkdf,
  hmac,
  newAgreementKeyPair,
  openDerivedNonce,
  sealDerivedNonce,
  type KeyPairText,
} from './primitives.ts'

export type RatchetState = {
  /** Our current ratchet pair. */
  dhs: KeyPairText
  /** The peer's current ratchet key; null until their first message. */
  dhr: string | null
  /** The root key, from which both chains are started anew. */
  rk: string
  /** The sending chain. Without one this state can only read. */
  cks: string | null
  /** The receiving chain. */
  ckr: string | null
  /** Messages sent and received on the current chains, and sent on the one before. */
  ns: number
  nr: number
  pn: number
  /** Keys of messages that haven't come yet, by ratchet key and number, oldest first. */
  skipped: Map<string, string>
  /** Who talks to whom; every message is bound to it. */
  ad: string
}

export type RatchetHeader = {
  /** The sender's ratchet key. */
  dh: string
  /** How many messages the sender's previous chain had. */
  pn: number
  /** The message's number in the current chain, from 0. */
  n: number
}

const MAX_SKIPPED_AT_ONCE = 1000
const MAX_SKIPPED_KEPT = 2000
/** Every client derives root keys with this text, so it never changes. */
const ROOT_LABEL = 'zelto/ratchet/root/1'

export function initRatchetAsInitiator(sk: Uint8Array, peerSignedPrekey: string, ad: Uint8Array): RatchetState {
  const dhs = newAgreementKeyPair()
  const { rootKey, chainKey } = rootStep(base64Encode(sk), dhs, peerSignedPrekey)
  return {
    dhs,
    dhr: peerSignedPrekey,
    rk: rootKey,
    cks: chainKey,
    ckr: null,
    ns: 0,
    nr: 0,
    pn: 0,
    skipped: new Map(),
    ad: base64Encode(ad),
  }
}

/** Can't send before the initiator's first message has opened. */
export function initRatchetAsResponder(sk: Uint8Array, signedPrekey: KeyPairText, ad: Uint8Array): RatchetState {
  return {
    dhs: signedPrekey,
    dhr: null,
    rk: base64Encode(sk),
    cks: null,
    ckr: null,
    ns: 0,
    nr: 0,
    pn: 0,
    skipped: new Map(),
    ad: base64Encode(ad),
  }
}

export function ratchetEncrypt(
  state: RatchetState,
  plaintext: Uint8Array,
): { header: RatchetHeader; ciphertext: Uint8Array } {
  if (state.cks === null) throw new Error('ratchet: no sending chain yet')
  const { messageKey, chainKey } = chainStep(state.cks)
  const header = { dh: state.dhs.publicKey, pn: state.pn, n: state.ns }
  state.cks = chainKey
  state.ns += 1
  return { header, ciphertext: sealDerivedNonce(messageKey, plaintext, boundTo(state, header)) }
}

/**
 * Opens a message and answers what `read` makes of it. When it doesn't open, or `read` can't use it, the answer is null
 * and the state stays as it was: the same message may come again undamaged.
 */
export function ratchetDecrypt<T>(
  state: RatchetState,
  header: RatchetHeader,
  ciphertext: Uint8Array,
  read: (plaintext: Uint8Array) => T | null,
): T | null {
  const open = (messageKey: Uint8Array) => {
    const plaintext = openDerivedNonce(messageKey, ciphertext, boundTo(state, header))
    return plaintext && read(plaintext)
  }
  const late = state.skipped.get(skippedId(header.dh, header.n))
  if (late !== undefined) {
    const content = open(base64Decode(late))
    if (content !== null) state.skipped.delete(skippedId(header.dh, header.n))
    return content
  }

  const turns = header.dh !== state.dhr
  const ahead = new Map<string, string>()
  let { dhr, rk, ckr, nr } = state
  if (turns) {
    // The peer has started a new chain: first the rest of the old one, then the new one from its beginning.
    if (!skipTo(header.pn)) return null
    try {
      const turned = rootStep(rk, state.dhs, header.dh)
      dhr = header.dh
      rk = turned.rootKey
      ckr = turned.chainKey
      nr = 0
    } catch {
      return null
    }
  }
  if (!skipTo(header.n) || ckr === null) return null
  const { messageKey, chainKey } = chainStep(ckr)
  const content = open(messageKey)
  if (content === null) return null

  Object.assign(state, { dhr, rk, ckr: chainKey, nr: nr + 1 })
  for (const [id, key] of ahead) state.skipped.set(id, key)
  for (const id of state.skipped.keys()) {
    if (state.skipped.size <= MAX_SKIPPED_KEPT) break
    state.skipped.delete(id)
  }
  if (turns) startSendingChain(state, header.dh)
  return content

  /** Sets aside the keys of the receiving chain up to a message. False: too many to be honest. */
  function skipTo(number: number): boolean {
    if (nr + MAX_SKIPPED_AT_ONCE < number) return false
    while (ckr !== null && nr < number) {
      const step = chainStep(ckr)
      ahead.set(skippedId(dhr ?? '', nr), base64Encode(step.messageKey))
      ckr = step.chainKey
      nr += 1
    }
    return true
  }
}

/** Whether the message belongs to a chain that this state already follows. Trying any other costs a key agreement. */
export const followsChain = (state: RatchetState, { dh, n }: RatchetHeader): boolean =>
  state.dhr === dh || state.skipped.has(skippedId(dh, n))

/** Whether a message that doesn't open may do so once earlier ones have. */
export const mayBeTooEarly = ({ n, pn }: RatchetHeader): boolean => Math.max(n, pn) > MAX_SKIPPED_AT_ONCE

function startSendingChain(state: RatchetState, peerKey: string): void {
  const dhs = newAgreementKeyPair()
  const { rootKey, chainKey } = rootStep(state.rk, dhs, peerKey)
  Object.assign(state, { dhs, rk: rootKey, cks: chainKey, pn: state.ns, ns: 0 })
}

/** Throws when the peer's key can't be one. */
function rootStep(rootKey: string, own: KeyPairText, peerKey: string): { rootKey: string; chainKey: string } {
  const secret = agree(base64Decode(own.secretKey), base64Decode(peerKey))
  const derived = hkdf(secret, base64Decode(rootKey), ROOT_LABEL, 64)
  return { rootKey: base64Encode(derived.subarray(0, 32)), chainKey: base64Encode(derived.subarray(32)) }
}

const MESSAGE_STEP = Uint8Array.of(1)
const CHAIN_STEP = Uint8Array.of(2)

function chainStep(chainKey: string): { messageKey: Uint8Array; chainKey: string } {
  const key = base64Decode(chainKey)
  return { messageKey: hmac(key, MESSAGE_STEP), chainKey: base64Encode(hmac(key, CHAIN_STEP)) }
}

/** A message opens only between the same two devices and under the header that it was sent with. */
const boundTo = (state: RatchetState, { dh, pn, n }: RatchetHeader) =>
  concatBytes(base64Decode(state.ad), utf8Encode(`${dh}|${pn}|${n}`))

const skippedId = (dh: string, n: number) => `${dh}:${n}`

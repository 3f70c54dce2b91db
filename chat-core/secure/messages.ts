/** Encrypts a message for a list of devices, and opens what other devices sent. Both are synchronous. */
import type { Message } from '../api/types.ts'
import type { Account } from './account.ts'
import { base64Decode, base64Encode } from './encoding.ts'
import {
  findKeyEntry,
  isSecureEnvelope,
  openPayload,
  sealPayload,
  type EnvelopeKey,
  type MessageContent,
  type SecureEnvelope,
} from './envelope.ts'
import { sessionKey, type KeyRing } from './keyRing.ts'
import { addSession, sendingSession } from './peers.ts'
import { openRandomNonce, sealRandomNonce } from './primitives.ts'
import { followsChain, ratchetDecrypt, ratchetEncrypt } from './ratchet.ts'
import { answerStart, type PeerSession, type X3dhHeader } from './sessionStart.ts'

/** Takes a ratchet step with every device. A device without a session gets no entry. */
export function sealMessage(
  ring: KeyRing,
  content: MessageContent,
  devices: { email: string; deviceId: string }[],
): SecureEnvelope {
  const { deviceId: from, localKey } = ring.identity
  const { payloadKey, payload } = sealPayload(content)
  const own: EnvelopeKey = {
    to: from,
    self: true,
    ct: base64Encode(sealRandomNonce(base64Decode(localKey), payloadKey)),
  }
  const others = devices.flatMap(({ email, deviceId }): EnvelopeKey[] => {
    const session = sendingSession(ring, email, deviceId)
    if (!session) return []
    const { header, ciphertext } = ratchetEncrypt(session.state, payloadKey)
    const x3dh = session.pendingX3dh
    return [{ to: deviceId, header, ...(x3dh && { x3dh }), ct: base64Encode(ciphertext) }]
  })
  return { v: 1, alg: 'x3dh-dr-v1', from, payload, keys: [own, ...others] }
}

export type Opening =
  | { kind: 'opened'; content: MessageContent }
  | { kind: 'unreadable' }
  /** The sender's device starts a session with another key than the directory last listed for it. */
  | { kind: 'doubtful'; start: X3dhHeader }

const UNREADABLE: Opening = { kind: 'unreadable' }

/** Opens a message that was sent to this device. Whatever is wrong with it, its sessions stay as they were. */
export function openMessage({ ring, me, clock }: Account, message: Message): Opening {
  const envelope = message.ciphertext
  if (!isSecureEnvelope(envelope) || typeof message.sender_email !== 'string') return UNREADABLE
  const entry = findKeyEntry(envelope.keys, ring.identity.deviceId)
  if (!entry) return UNREADABLE
  const sender = message.sender_email.toLowerCase()

  let payloadKey: Uint8Array | null
  if ('self' in entry) {
    // Anybody can post my envelope again; under another name it isn't what I said.
    if (envelope.from !== ring.identity.deviceId || sender !== me) return UNREADABLE
    payloadKey = openRandomNonce(base64Decode(ring.identity.localKey), base64Decode(entry.ct))
  } else {
    const key = sessionKey(sender, envelope.from)
    const sessions = ring.sessions.get(key) ?? []
    const ciphertext = base64Decode(entry.ct)
    const openOn = (session: PeerSession) => {
      const opened = ratchetDecrypt(session.state, entry.header, ciphertext)
      // The peer has answered, so they hold the session too.
      if (opened) delete session.pendingX3dh
      return opened
    }
    const { header, x3dh } = entry
    const started = x3dh && sessions.find(session => session.initEk === x3dh.ek)
    if (started) {
      payloadKey = openOn(started)
    } else if (!x3dh) {
      const likeliness = ({ state }: PeerSession) => Number(followsChain(state, header))
      payloadKey = firstOf(sessions.toSorted((a, b) => likeliness(b) - likeliness(a)), openOn)
    } else {
      const listed = ring.peers.get(sender)?.get(envelope.from)
      if (listed && listed.identityKey !== base64Encode(base64Decode(x3dh.ik))) return { kind: 'doubtful', start: x3dh }
      const session = answerStart(ring.identity, x3dh, envelope.from, new Date(clock.now()).toISOString())
      payloadKey = session && openOn(session)
      if (session && payloadKey) {
        addSession(ring, key, session)
        if (x3dh.opk_id !== undefined) ring.identity.oneTimePrekeys.delete(x3dh.opk_id)
      }
    }
  }
  const content = payloadKey && openPayload(payloadKey, envelope.payload)
  return content ? { kind: 'opened', content } : UNREADABLE
}

function firstOf<T, R>(items: T[], attempt: (item: T) => R | null): R | null {
  for (const item of items) {
    const result = attempt(item)
    if (result !== null) return result
  }
  return null
}

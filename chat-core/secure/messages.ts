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
import { noteWriter } from './newDevices.ts'
import { addSession, sendingSession } from './peers.ts'
import { openRandomNonce, sealRandomNonce } from './primitives.ts'
import { followsChain, mayBeTooEarly, ratchetDecrypt, ratchetEncrypt, type RatchetHeader } from './ratchet.ts'
import { answerStart, peerIdentityKey, type PeerSession } from './sessionStart.ts'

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

/** `doubtful`: the sender's device starts a session with another key than it is known by. */
export type Opening = MessageContent | 'unreadable' | 'doubtful'

/** Opens a message that was sent to this device. Whatever is wrong with it, its sessions stay as they were. */
export function openMessage(account: Account, message: Message): Opening {
  const envelope = message.ciphertext
  if (!isSecureEnvelope(envelope) || typeof message.sender_email !== 'string') return 'unreadable'
  const { deviceId, localKey } = account.ring.identity
  const entry = findKeyEntry(envelope.keys, deviceId)
  if (!entry) {
    account.leftOut()
    return 'unreadable'
  }
  const sender = message.sender_email.toLowerCase()
  if (!('self' in entry)) return openFromPeer(account, message, envelope, entry)
  // Anybody can post my envelope again; under another name it isn't what I said.
  if (envelope.from !== deviceId || sender !== account.me) return 'unreadable'
  const payloadKey = openRandomNonce(base64Decode(localKey), base64Decode(entry.ct))
  return (payloadKey && openPayload(payloadKey, envelope.payload)) ?? 'unreadable'
}

function openFromPeer(
  account: Account,
  message: Message,
  { from: deviceId, payload }: { from: string; payload: string },
  entry: Extract<EnvelopeKey, { header: RatchetHeader }>,
): Opening {
  const { ring, clock, unopened, ahead, tryAgain } = account
  const { header, x3dh } = entry
  const sender = message.sender_email.toLowerCase()
  const key = sessionKey(sender, deviceId)
  const sessions = ring.sessions.get(key) ?? []
  const tried = unopened.get(key) ?? new Set<string>()
  const id = `${header.dh}|${header.n}|${entry.ct}|${payload}`
  if (tried.has(id)) return 'unreadable'

  const openOn = (session: PeerSession) =>
    ratchetDecrypt(session.state, header, base64Decode(entry.ct), payloadKey => openPayload(payloadKey, payload))
  const opened = (session: PeerSession, content: MessageContent) => {
    noteWriter(account, { from: deviceId, message, sender, sessions })
    // The peer has written on the session, so they hold it too.
    delete session.pendingX3dh
    unopened.delete(key)
    if (ahead.delete(key)) tryAgain()
    return content
  }

  const started = x3dh && sessions.find(session => session.initEk === x3dh.ek)
  if (x3dh && !started) {
    const listed = ring.peers.get(sender)?.get(deviceId)
    const identityKey = listed?.identityKey ?? (sessions[0] && peerIdentityKey(ring.identity, sessions[0]))
    if (identityKey && identityKey !== base64Encode(base64Decode(x3dh.ik))) return 'doubtful'
    const session = answerStart(ring.identity, x3dh, deviceId, new Date(clock.now()).toISOString())
    const content = session && openOn(session)
    if (content) {
      addSession(ring, key, session)
      if (x3dh.opk_id !== undefined) ring.identity.oneTimePrekeys.delete(x3dh.opk_id)
      return opened(session, content)
    }
  } else {
    const likeliness = ({ state }: PeerSession) => Number(followsChain(state, header))
    for (const session of started ? [started] : sessions.toSorted((a, b) => likeliness(b) - likeliness(a))) {
      const content = openOn(session)
      if (content) return opened(session, content)
    }
  }
  unopened.set(key, tried.add(id))
  if (mayBeTooEarly(header)) ahead.add(key)
  return 'unreadable'
}

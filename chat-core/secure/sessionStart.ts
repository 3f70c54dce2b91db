/**
 * Starts sessions between two devices with X3DH: the initiator takes the responder's published prekeys and derives
 * a secret that the responder can derive too, later and alone, from the header of the first messages.
 */
import { base64Decode, base64Encode, utf8Encode } from './encoding.ts'
import type { DeviceIdentity, PublicPrekey } from './identity.ts'
import { agree, concatBytes, hkdf, newAgreementKeyPair, verifySignature } from './primitives.ts'
import { initRatchetAsInitiator, initRatchetAsResponder, type RatchetState } from './ratchet.ts'

/** What the key directory hands out of one device, for one start. */
export type PrekeyBundle = {
  device_id: string
  identity_key: string
  signing_key: string
  signed_prekey: PublicPrekey & { signature: string }
  one_time_prekey?: PublicPrekey
}

/** Names the keys of a start to the responder. */
export type X3dhHeader = {
  /** The initiator's identity key, and the key that was made for this start. */
  ik: string
  ek: string
  spk_id: number
  opk_id?: number
}

export type PeerSession = {
  state: RatchetState
  /** Goes with every message until the peer has answered on this session. Only where this device started it. */
  pendingX3dh?: X3dhHeader
  /** The `ek` of the start; the responder knows a repeated start by it. */
  initEk?: string
  /**
   * The device that made a backup may have gone on with this session, and the peer with it. So it only reads, for good:
   * a key of it could seal twice, and the peer couldn't open what this device seals.
   */
  onlyReads?: true
  createdAt: string
}

/** The secret that both ends derive, and who they are. */
export type Agreement = { sk: Uint8Array; ad: Uint8Array }

/** Every client derives start secrets with this text, so it never changes. */
const START_LABEL = 'zelto/x3dh/sk/v01'

/** Throws when the bundle isn't signed by its device or holds a key that can't be one. */
export function startSession(own: DeviceIdentity, bundle: PrekeyBundle, createdAt: string): PeerSession {
  const { sk, ad, header } = x3dhInitiate(own, bundle)
  const state = initRatchetAsInitiator(sk, bundle.signed_prekey.key, ad)
  return { state, pendingX3dh: header, initEk: header.ek, createdAt }
}

/** Null when this device doesn't hold the prekeys that the start names. */
export function answerStart(
  own: DeviceIdentity,
  header: X3dhHeader,
  senderDeviceId: string,
  createdAt: string,
): PeerSession | null {
  const signedPrekey = own.signedPrekeys.get(header.spk_id)
  const agreement = x3dhRespond(own, header, senderDeviceId)
  if (!signedPrekey || !agreement) return null
  const state = initRatchetAsResponder(agreement.sk, signedPrekey, agreement.ad)
  // The device that made the backup may have answered this start already.
  const isBackedUp = (header.opk_id ?? 0) < (own.backedUpPrekeys ?? 0)
  return { state, initEk: header.ek, createdAt, ...(isBackedUp && { onlyReads: true }) }
}

export function x3dhInitiate(own: DeviceIdentity, bundle: PrekeyBundle): Agreement & { header: X3dhHeader } {
  const signedPrekey = base64Decode(bundle.signed_prekey.key)
  const signature = base64Decode(bundle.signed_prekey.signature)
  if (!verifySignature(base64Decode(bundle.signing_key), signature, signedPrekey)) {
    throw new Error('x3dh: signed prekey does not verify')
  }
  const ephemeral = newAgreementKeyPair()
  const ephemeralSecret = base64Decode(ephemeral.secretKey)
  const peerIdentity = base64Decode(bundle.identity_key)
  const oneTime = bundle.one_time_prekey
  const header: X3dhHeader = {
    ik: own.identity.publicKey,
    ek: ephemeral.publicKey,
    spk_id: bundle.signed_prekey.id,
    ...(oneTime && { opk_id: oneTime.id }),
  }
  return {
    sk: startSecret([
      agree(base64Decode(own.identity.secretKey), signedPrekey),
      agree(ephemeralSecret, peerIdentity),
      agree(ephemeralSecret, signedPrekey),
      ...(oneTime ? [agree(ephemeralSecret, base64Decode(oneTime.key))] : []),
    ]),
    ad: betweenDevices(base64Decode(own.identity.publicKey), peerIdentity, own.deviceId, bundle.device_id),
    header,
  }
}

export function x3dhRespond(own: DeviceIdentity, header: X3dhHeader, senderDeviceId: string): Agreement | null {
  const signedPrekey = own.signedPrekeys.get(header.spk_id)
  const oneTime = header.opk_id === undefined ? null : own.oneTimePrekeys.get(header.opk_id)
  if (!signedPrekey || oneTime === undefined) return null
  const signedSecret = base64Decode(signedPrekey.secretKey)
  const initiator = base64Decode(header.ik)
  const ephemeral = base64Decode(header.ek)
  try {
    return {
      sk: startSecret([
        agree(signedSecret, initiator),
        agree(base64Decode(own.identity.secretKey), ephemeral),
        agree(signedSecret, ephemeral),
        ...(oneTime ? [agree(base64Decode(oneTime.secretKey), ephemeral)] : []),
      ]),
      ad: betweenDevices(initiator, base64Decode(own.identity.publicKey), senderDeviceId, own.deviceId),
    }
  } catch {
    return null
  }
}

/** The identity key that the other end of a session has proved to hold. */
export function peerIdentityKey(own: DeviceIdentity, session: PeerSession): string {
  const ad = base64Decode(session.state.ad)
  const initiator = base64Encode(ad.subarray(0, 32))
  return initiator === own.identity.publicKey ? base64Encode(ad.subarray(32, 64)) : initiator
}

function startSecret(agreed: Uint8Array[]): Uint8Array {
  const input = concatBytes(new Uint8Array(32).fill(0xff), ...agreed)
  return hkdf(input, new Uint8Array(32), START_LABEL, 32)
}

/** Binds a session to its two devices, the initiator's always first. */
const betweenDevices = (initiatorKey: Uint8Array, responderKey: Uint8Array, initiatorId: string, responderId: string) =>
  concatBytes(initiatorKey, responderKey, utf8Encode(initiatorId), Uint8Array.of(0), utf8Encode(responderId))

import { base64Decode, base64Encode, hexEncode } from './encoding.ts'
import { newAgreementKeyPair, newSigningKeyPair, randomBytes, sign, type KeyPairText } from './primitives.ts'

/** Who this device is in secure conversations: one for each account on it. */
export type DeviceIdentity = {
  /** 24 hex digits. */
  deviceId: string
  deviceName: string
  platform: string
  /** Says who is at the other end of a session. */
  identity: KeyPairText
  /** Signs the signed prekey. */
  signing: KeyPairText
  /** With a prekey others start a session while this device is away. By id. */
  signedPrekeys: Map<number, KeyPairText>
  currentSignedPrekeyId: number
  /** Each serves one start and is then deleted, so that nothing kept here opens the start again. */
  oneTimePrekeys: Map<number, KeyPairText>
  nextPrekeyId: number
  /** Prekeys below this id came with a backup. */
  backedUpPrekeys?: number
  /** Opens this device's own entry in the envelopes that it sends. */
  localKey: string
  publishedAt: string | null
}

/** The device that made the backup may still carry the same identity, and be withdrawn there. */
export const isRestored = ({ backedUpPrekeys }: DeviceIdentity) => backedUpPrekeys !== undefined

export type PublicPrekey = { id: number; key: string }

const PREKEY_BATCH = 20
const MAX_PUBLISHED_PREKEYS = 100

export function createDeviceIdentity(deviceName: string, platform: string): DeviceIdentity {
  const identity: DeviceIdentity = {
    deviceId: hexEncode(randomBytes(12)),
    deviceName,
    platform,
    identity: newAgreementKeyPair(),
    signing: newSigningKeyPair(),
    signedPrekeys: new Map([[1, newAgreementKeyPair()]]),
    currentSignedPrekeyId: 1,
    oneTimePrekeys: new Map(),
    nextPrekeyId: 1,
    localKey: base64Encode(randomBytes(32)),
    publishedAt: null,
  }
  addOneTimePrekeys(identity)
  return identity
}

/** Makes 20 more and answers their public halves. */
export function addOneTimePrekeys(identity: DeviceIdentity): PublicPrekey[] {
  return Array.from({ length: PREKEY_BATCH }, () => {
    const id = identity.nextPrekeyId++
    const pair = newAgreementKeyPair()
    identity.oneTimePrekeys.set(id, pair)
    return { id, key: pair.publicKey }
  })
}

/** What the key directory is told of this device. */
export function publicKeysOf(identity: DeviceIdentity) {
  const id = identity.currentSignedPrekeyId
  const signedPrekey = identity.signedPrekeys.get(id)
  if (!signedPrekey) throw new Error('secure: the signed prekey is missing')
  const signature = sign(base64Decode(identity.signing.secretKey), base64Decode(signedPrekey.publicKey))
  return {
    device_id: identity.deviceId,
    device_name: identity.deviceName,
    platform: identity.platform,
    identity_key: identity.identity.publicKey,
    signing_key: identity.signing.publicKey,
    signed_prekey: { id, key: signedPrekey.publicKey, signature: base64Encode(signature) },
    one_time_prekeys: [...identity.oneTimePrekeys]
      .sort(([a], [b]) => a - b)
      .slice(0, MAX_PUBLISHED_PREKEYS)
      .map(([prekeyId, pair]): PublicPrekey => ({ id: prekeyId, key: pair.publicKey })),
  }
}

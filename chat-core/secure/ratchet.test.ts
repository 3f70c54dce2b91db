import { expect, test } from 'vitest'
import { base64Encode, utf8Decode, utf8Encode } from './encoding.ts'
import { createDeviceIdentity, publicKeysOf, type DeviceIdentity } from './identity.ts'
import { ratchetDecrypt, ratchetEncrypt, type RatchetState } from './ratchet.ts'
import { answerStart, peerIdentityKey, startSession, type PrekeyBundle } from './sessionStart.ts'

function bundleOf(device: DeviceIdentity, oneTimePrekey = true): PrekeyBundle {
  const { one_time_prekeys, ...bundle } = publicKeysOf(device)
  return { ...bundle, ...(oneTimePrekey && { one_time_prekey: one_time_prekeys[0] }) }
}

/** Two devices with a session that one of them has started. */
function connect() {
  const kari = createDeviceIdentity('Mac', 'macos')
  const ola = createDeviceIdentity('PC', 'windows')
  const started = startSession(kari, bundleOf(ola), '')
  const answered = answerStart(ola, started.pendingX3dh!, kari.deviceId, '')!
  return { kari: started.state, ola: answered.state }
}

const write = (state: RatchetState, text: string) => ratchetEncrypt(state, utf8Encode(text))
const read = (state: RatchetState, { header, ciphertext }: ReturnType<typeof write>) =>
  ratchetDecrypt(state, header, ciphertext, utf8Decode)

test.each([true, false])('both ends of a start know each other (one-time prekey: %s)', withOneTimePrekey => {
  const kari = createDeviceIdentity('Mac', 'macos')
  const ola = createDeviceIdentity('PC', 'windows')
  const started = startSession(kari, bundleOf(ola, withOneTimePrekey), '')
  const answered = answerStart(ola, started.pendingX3dh!, kari.deviceId, '')!
  expect(read(answered.state, write(started.state, 'Hei'))).toBe('Hei')
  expect(peerIdentityKey(kari, started)).toBe(ola.identity.publicKey)
  expect(peerIdentityKey(ola, answered)).toBe(kari.identity.publicKey)
})

test('a start needs genuine, known and usable keys', () => {
  const kari = createDeviceIdentity('Mac', 'macos')
  const ola = createDeviceIdentity('PC', 'windows')
  const bundle = bundleOf(ola)
  const swapped = { ...bundle.signed_prekey, key: kari.identity.publicKey }
  expect(() => startSession(kari, { ...bundle, signed_prekey: swapped }, '')).toThrow('does not verify')
  const lowOrder = base64Encode(new Uint8Array(32))
  expect(() => startSession(kari, { ...bundle, identity_key: lowOrder }, '')).toThrow()

  const header = startSession(kari, bundle, '').pendingX3dh!
  for (const wrong of [{ spk_id: 2 }, { opk_id: 99 }, { ik: lowOrder }, { ek: base64Encode(new Uint8Array(31)) }]) {
    expect(answerStart(ola, { ...header, ...wrong }, kari.deviceId, '')).toBeNull()
  }
})

test('messages open in any order, each once', () => {
  const { kari, ola } = connect()
  const first = ['1', '2', '3'].map(text => write(kari, text))
  expect(read(ola, first[2]!)).toBe('3')
  const answer = write(ola, 'svar')
  expect(read(kari, answer)).toBe('svar')
  const later = write(kari, '4')
  expect(read(ola, later)).toBe('4')
  expect(read(ola, first[0]!)).toBe('1')
  expect(read(ola, first[1]!)).toBe('2')
  for (const message of [...first, later]) expect(read(ola, message)).toBeNull()
})

test('a changed message leaves the session as it was', () => {
  const { kari, ola } = connect()
  read(ola, write(kari, 'Hei'))
  write(kari, 'tapt')
  const message = write(kari, 'Hallo')
  const before = structuredClone(ola)
  const ciphertext = message.ciphertext.map((byte, index) => (index === 3 ? byte ^ 1 : byte))
  expect(read(ola, { ...message, ciphertext })).toBeNull()
  expect(read(ola, { ...message, header: { ...message.header, n: 0 } })).toBeNull()
  expect(read(ola, { ...message, header: { ...message.header, dh: base64Encode(new Uint8Array(32)) } })).toBeNull()
  expect(read(ola, { ...message, header: { ...message.header, dh: 'kort' } })).toBeNull()
  expect(ratchetDecrypt(ola, message.header, message.ciphertext, () => null)).toBeNull()
  expect(ola).toEqual(before)
  expect(read(ola, message)).toBe('Hallo')
})

test('1000 messages may be missing before one, not more, and the oldest keys go first', () => {
  const { kari, ola } = connect()
  const messages = Array.from({ length: 3006 }, (_, index) => write(kari, String(index)))
  const before = structuredClone(ola)
  expect(read(ola, messages[1001]!)).toBeNull()
  expect(ola).toEqual(before)
  expect(read(ola, messages[1000]!)).toBe('1000')
  expect(read(ola, messages[2001]!)).toBe('2001')
  expect(ola.skipped.size).toBe(2000)
  expect(read(ola, messages[2004]!)).toBe('2004')
  expect(read(ola, messages[1]!)).toBeNull()
  expect(read(ola, messages[2]!)).toBe('2')
})

import { afterEach, expect, test, vi } from 'vitest'
import { base64Decode, base64Encode, utf8Decode, utf8Encode } from './encoding.ts'
import { createDeviceIdentity, publicKeysOf, type DeviceIdentity } from './identity.ts'
import { ratchetDecrypt, ratchetEncrypt, type RatchetState } from './ratchet.ts'
import { answerStart, startSession } from './sessionStart.ts'
import exchange from './testing/exchange.json' with { type: 'json' }

type Recorded = (typeof exchange.first)[number]

afterEach(() => vi.restoreAllMocks())

test('replays an exchange recorded with another implementation, byte for byte', () => {
  const { kari, ola } = exchange
  const kariDevice: DeviceIdentity = { ...createDeviceIdentity('Mac', 'macos'), ...kari }
  const olaDevice: DeviceIdentity = {
    ...createDeviceIdentity('Mac', 'macos'),
    ...ola,
    signedPrekeys: new Map([[1, ola.signedPrekey]]),
    oneTimePrekeys: new Map([[7, ola.oneTimePrekey]]),
  }
  // Whoever makes a new key pair next gets the one that was recorded.
  const drawn: string[] = []
  const original = crypto.getRandomValues.bind(crypto)
  vi.spyOn(crypto, 'getRandomValues').mockImplementation(bytes => {
    const secret = bytes?.byteLength === 32 ? drawn.shift() : undefined
    if (secret === undefined) return original(bytes)
    ;(bytes as unknown as Uint8Array).set(base64Decode(secret))
    return bytes
  })

  const published = publicKeysOf(olaDevice)
  expect(published.signed_prekey.signature).toBe(ola.signature)
  const { one_time_prekeys: [oneTime], ...bundle } = published
  drawn.push(...kari.drawn.slice(0, 2))
  const started = startSession(kariDevice, { ...bundle, one_time_prekey: oneTime }, '')
  const answering = answerStart(olaDevice, started.pendingX3dh!, kari.deviceId, '')!

  expect(write(started.state, exchange.first)).toEqual(exchange.first)
  drawn.push(...ola.drawn)
  expect(read(answering.state, exchange.first)).toEqual(exchange.first.map(message => message.text))
  expect(write(answering.state, exchange.answers)).toEqual(exchange.answers)
  drawn.push(...kari.drawn.slice(2))
  expect(read(started.state, exchange.answers)).toEqual(exchange.answers.map(message => message.text))
  expect(write(started.state, exchange.last)).toEqual(exchange.last)
  expect(read(answering.state, exchange.last)).toEqual(['Fint'])
})

const write = (state: RatchetState, messages: Recorded[]) =>
  messages.map(({ text }) => {
    const { header, ciphertext } = ratchetEncrypt(state, utf8Encode(text))
    return { text, header, ciphertext: base64Encode(ciphertext) }
  })

const read = (state: RatchetState, messages: Recorded[]) =>
  messages.map(({ header, ciphertext }) => ratchetDecrypt(state, header, base64Decode(ciphertext), utf8Decode))

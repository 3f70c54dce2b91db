import { expect, test } from 'vitest'
import { fastClock } from '../chat/testing/clock.ts'
import { ApiClient } from './client.ts'
import type { Transport } from './transport.ts'
import { openVoiceUplink } from './voice.ts'

/** A connection that takes nothing, until it is cut. */
const stuck: Transport = (_, { signal }) => new Promise((_, fail) => signal!.addEventListener('abort', () => fail(signal!.reason)))

function open(transport: Transport, speed = 1) {
  let breaks = 0
  const uplink = openVoiceUplink(new ApiClient(transport), 'call', () => (breaks += 1), fastClock(speed))
  return { uplink, breaks: () => breaks }
}

test('sound that nobody takes ends the call, once', async () => {
  const { uplink, breaks } = open(stuck)
  uplink.push('too early')
  uplink.acknowledge()
  expect(await uplink.ready).toBe(true)
  for (let chunk = 0; chunk < 49; chunk += 1) uplink.push('AA==')
  expect(breaks()).toBe(0)
  uplink.push('AA==')
  uplink.push('AA==')
  uplink.close()
  await Promise.resolve()
  expect(breaks()).toBe(1)
})

test.each([
  ['never says that it arrives', stuck],
  ['has no such path', async () => new Response('', { status: 404 })],
  ['can not be asked in this way', () => { throw new TypeError('not supported') }],
] satisfies [string, Transport][])('a server that %s gets the sound in another way', async (_, transport) => {
  const { uplink, breaks } = open(transport, 1000)
  expect(await uplink.ready).toBe(false)
  uplink.acknowledge()
  uplink.push('AA==')
  expect(breaks()).toBe(0)
})

test('an upload that ends under a call breaks it off', async () => {
  let end = () => {}
  const { uplink, breaks } = open(() => new Promise(done => (end = () => done(new Response('{}')))))
  uplink.acknowledge()
  end()
  await expect.poll(breaks).toBe(1)
})

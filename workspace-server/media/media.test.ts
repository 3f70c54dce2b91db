/*
 * Checks the rules of the media server on small inputs, without a client or a network. Numbering,
 * the choice of a size and stamping are called directly with hand-made values, and where time
 * matters it is passed in. The last test sends an upgrade request through `serveMedia` and reads
 * the raw answer.
 */
import { DataPacket, UserPacket } from '@livekit/protocol'
import { EventEmitter } from 'node:events'
import type { Server } from 'node:https'
import { PassThrough } from 'node:stream'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { createWorkspace } from '../workspace.ts'
import { stamp } from './data.ts'
import { serveMedia } from './mediaServer.ts'
import { createNumbering } from './numbering.ts'
import { chooseSize } from './tracks.ts'

test('a receiver counts on when the packets come from another source, also past the end of the numbers', () => {
  const numbering = createNumbering(90_000)
  numbering.number({ sequenceNumber: 65_534, timestamp: 0xffff_ff00 }, 0)
  expect(numbering.number({ sequenceNumber: 65_535, timestamp: 0xffff_ff00 }, 0).sequenceNumber).toBe(65_535)
  numbering.change({ sequenceNumber: 7, timestamp: 500 }, 100)
  // The 100 ms since the last packet are 9,000 ticks at 90,000 a second, and 0xffffff00 + 9,000
  // wraps at 2^32 to 8,744. The number after 65,535 wraps to 0.
  expect(numbering.number({ sequenceNumber: 7, timestamp: 500 }, 100)).toEqual({ sequenceNumber: 0, timestamp: 8744 })
  // Within one source its own steps count, here 800 - 500 = 300 ticks, and not the time of
  // arrival.
  expect(numbering.number({ sequenceNumber: 8, timestamp: 800 }, 110)).toEqual({ sequenceNumber: 1, timestamp: 9044 })
})

const there = { missed: 0, trustedFrom: 0 }
const gone = { missed: 11, trustedFrom: 0 }
/**
 * The choice is made at time 50, so this one is not trusted yet. `gone` has missed one frame more
 * than the ten allowed.
 */
const back = { missed: 0, trustedFrom: 100 }
test.each([
  ['the largest', { f: there, h: there, q: there }, undefined, 'f', 'f'],
  ['no more than fits', { f: there, h: there, q: there }, 'f', 'h', 'h'],
  ['what still comes', { f: gone, h: there, q: there }, 'f', 'f', 'h'],
  ['no size that has only just come back', { f: back, h: there, q: there }, 'h', 'f', 'h'],
  ['one that is back, when it is the only one', { f: gone, h: gone, q: back }, 'h', 'f', 'q'],
  ['a picture of one size', { '': there }, undefined, 'q', ''],
])('somebody receives %s', (_what, arrivals, size, largest, chosen) => {
  expect(chooseSize(new Map(Object.entries(arrivals)), { size, largest }, 50)).toBe(chosen)
})

test('a message goes out under the name of its true sender, to whom it is for', () => {
  const payload = new Uint8Array([1])
  // The recipient stands on the inner packet alone, so `stamp` has to look there too.
  const user = new UserPacket({ participantIdentity: 'u:host', payload, destinationIdentities: ['u:b'] })
  const forged = new DataPacket({ participantIdentity: 'u:host', value: { case: 'user', value: user } })
  const { bytes, isFor } = stamp(forged.toBinary(), { sid: 'PA_1', identity: 'u:a' })
  const { participantIdentity, value } = DataPacket.fromBinary(bytes)
  expect([participantIdentity, (value.value as UserPacket).participantIdentity]).toEqual(['u:a', 'u:a'])
  expect([isFor('u:b'), isFor('u:c')]).toEqual([true, false])
})

test.each(['/rtc', '//'])('whoever comes to %s without a seat is turned away', async url => {
  const workspace = createWorkspace()
  const server = new EventEmitter()
  serveMedia(server as Server, workspace.core.media)
  // It gives back what is written to it, and `text` resolves once the server has ended it.
  const socket = new PassThrough()
  server.emit('upgrade', { url }, socket, Buffer.alloc(0))
  expect(await text(socket)).toMatch(/^HTTP\/1\.1 401 /)
  workspace.close()
})

/*
 * Lends real temporary files of ten bytes and plays the server that takes their parts. Each `send`
 * starts with the first four bytes and records every part that follows, so a test sees where the
 * upload stopped and which answer the page got.
 */
import { mkdtempSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { PickedFile } from '../platform.ts'
import { createLentFiles } from './lentFiles.ts'

let folder: string
let path: string
const files = createLentFiles()

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zelto-lent-'))
  path = join(folder, 'ti.txt')
  writeFileSync(path, '0123456789')
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

/**
 * The page knows whole milliseconds, while the disk may tell fractions: 1000.7 is lent as 1000,
 * and the difference of 0.7 stays within the tolerance of 1.
 */
const lend = () => files.lend(new PickedFile(path), Math.floor(statSync(path).mtimeMs))!

/** Asks for the first four bytes. Answers what the page hears, and what the server was sent. */
async function send(token: string, answer: (end: number) => Response | Promise<Response>) {
  const sent: string[] = []
  const headers = new Headers({ 'content-range': 'bytes 0-3/10' })
  const heard = await files.send(token, headers, (headers, body) => {
    const range = headers.get('content-range')!
    // The bytes are turned into text at once, because the sender reads later parts into the same
    // two buffers.
    sent.push(`${range} ${Buffer.from(body).toString()}`)
    // The range ends with its last byte, so one more gives the count so far: `bytes 4-7/10` makes
    // 8.
    return Promise.resolve(answer(Number(/-(\d+)/.exec(range)![1]) + 1))
  })
  return { status: heard.status, text: await heard.text(), sent }
}

test('a file goes part by part, until the server wants something else or the page should hear of it', async () => {
  const all = ['bytes 0-3/10 0123', 'bytes 4-7/10 4567', 'bytes 8-9/10 89']
  const taken = (received: number) => Response.json({ received })
  const refused = new Response('Logg inn', { status: 401 })
  // Time passes only while the slow server takes a part.
  let time = 0
  vi.spyOn(performance, 'now').mockImplementation(() => time)
  const slow = (end: number) => {
    // One part takes 250 ms, more than the 200 after which the page must hear something, so the
    // slow upload stops after the first part.
    time += 250
    return taken(end)
  }
  expect(await send(lend(), taken)).toEqual({ status: 200, text: '{"received":10}', sent: all })
  expect(await send(lend(), end => (end > 4 ? refused : taken(end)))).toEqual({ status: 401, text: 'Logg inn', sent: all.slice(0, 2) })
  // The server reports 2 bytes where 4 were sent, so the page gets that answer and decides how to
  // go on.
  expect(await send(lend(), () => taken(2))).toEqual({ status: 200, text: '{"received":2}', sent: all.slice(0, 1) })
  expect(await send(lend(), slow)).toEqual({ status: 200, text: '{"received":4}', sent: all.slice(0, 1) })
})

test('nothing is read but what was lent, as it was then', async () => {
  expect(files.lend(path, statSync(path).mtimeMs)).toBeNull()
  // A plain object with the right path isn't enough: only an instance of `PickedFile` can be lent.
  expect(files.lend({ path }, statSync(path).mtimeMs)).toBeNull()
  const taken = (received: number) => Response.json({ received })
  const returned = lend()
  files.takeBack(returned)
  await expect(send(returned, taken)).rejects.toThrow('lent')
  const changed = lend()
  // The size is still 10, so only the time of change, now one second after the epoch, gives the
  // file away.
  utimesSync(path, 1, 1)
  await expect(send(changed, taken)).rejects.toThrow('changed')
})

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ZeltoHttpError } from './api/client.ts'
import { createSendOnce, newIn, sendOnce, type LostTry } from './sendOnce.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Whoever is told that it failed presses again a second later. */
test.each([
  ['needs 25 s', { givesUpAfter: 20, isDoneAfter: 25 }, { presses: ['Julebord after 26 s'], sent: 1 }],
  ['needs 45 s', { givesUpAfter: 20, isDoneAfter: 45 }, { presses: ['failed after 40 s', 'Julebord after 45 s'], sent: 1 }],
  ['needs 25 s, and the line breaks before', { givesUpAfter: 10, isDoneAfter: 25 }, { presses: ['failed after 10 s', 'Julebord after 25 s'], sent: 1 }],
  ['needs 3 s, and the line breaks at once', { givesUpAfter: 0.3, isDoneAfter: 3 }, { presses: ['failed after 0.3 s', 'Julebord after 3.3 s'], sent: 1 }],
  ['never does it', { givesUpAfter: 20, isDoneAfter: Infinity }, { presses: ['failed after 40 s', 'failed after 101 s'], sent: 2 }],
  ['fails at once', { givesUpAfter: 0, isDoneAfter: Infinity }, { presses: ['failed after 0 s', 'failed after 1 s'], sent: 2 }],
])('a server that %s', async (_, { givesUpAfter, isDoneAfter }, expected) => {
  const start = Date.now()
  const passed = () => (Date.now() - start) / 1000
  const made = () => (passed() >= isDoneAfter ? ['Sommerfest', 'Julebord'] : ['Sommerfest'])
  const makeOnce = createSendOnce<string, string[], string>()
  let sent = 0
  const press = () => makeOnce({
    work: 'Julebord',
    note: async () => made(),
    send() {
      sent += 1
      return new Promise((_done, fail) => void setTimeout(() => fail(new ZeltoHttpError(0, '')), givesUpAfter * 1000))
    },
    find: async ({ before }) => newIn(made(), before, name => name)[0],
  }).catch(() => 'failed')

  const presses: string[] = []
  const person = (async () => {
    while (presses.length < 2 && !presses.at(-1)?.startsWith('Julebord')) {
      if (presses.length > 0) await new Promise(done => setTimeout(done, 1000))
      presses.push(`${await press()} after ${passed()} s`)
    }
  })()
  await vi.runAllTimersAsync()
  await person
  expect({ presses, sent }).toEqual(expected)
})

test('what was on its way when the app ended isn\'t sent again while the server may be at work on it', async () => {
  let list = ['Sommerfest']
  setTimeout(() => (list = [...list, 'Julebord']), 25_000)
  let written: LostTry<string, string[]> | undefined
  const sending = {
    work: 'Julebord',
    note: async () => list,
    begin: (mine: LostTry<string, string[]>) => (written = mine),
    find: async ({ before }: LostTry<string, string[]>) => newIn(list, before, name => name)[0],
  }
  void sendOnce({ ...sending, send: () => new Promise<string>(() => undefined) })
  await vi.advanceTimersByTimeAsync(10_000)
  const send = vi.fn<() => Promise<string>>()
  const after = sendOnce({ ...sending, lost: written, send })
  await vi.runAllTimersAsync()
  expect([await after, send.mock.calls.length]).toEqual([{ state: 'sent', item: 'Julebord' }, 0])
})

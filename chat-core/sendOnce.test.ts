import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ZeltoHttpError } from './api/client.ts'
import { newIn, sendOnce } from './sendOnce.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test.each([
  ['needs 25 s', { givesUpAfter: 20, isDoneAfter: 25 }, { state: 'sent', item: 'Julebord' }, 26],
  ['never does it', { givesUpAfter: 20, isDoneAfter: Infinity }, { state: 'failed' }, 40],
  ['fails at once', { givesUpAfter: 0, isDoneAfter: Infinity }, { state: 'failed' }, 0],
])('a server that %s', async (_, { givesUpAfter, isDoneAfter }, expected, seconds) => {
  const start = Date.now()
  const passed = () => (Date.now() - start) / 1000
  const made = () => (passed() >= isDoneAfter ? ['Sommerfest', 'Julebord'] : ['Sommerfest'])
  const sending = sendOnce({
    work: 'Julebord',
    note: async () => made(),
    send: () => new Promise<string>((_done, fail) => void setTimeout(() => fail(new ZeltoHttpError(0, '')), givesUpAfter * 1000)),
    find: async ({ before }) => newIn(made(), before, name => name)[0],
  })
  const told = sending.then(outcome => ({ outcome, after: passed() }))
  await vi.runAllTimersAsync()
  expect(await told).toEqual({ outcome: expect.objectContaining(expected), after: seconds })
})

/*
 * Checks that one slow save doesn't push the next one far away. Timers are collected and run by
 * hand, and `performance.now` follows a variable that each read moves on by 300 ms.
 */
import { expect, test, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import { systemClock, type Clock } from '../clock.ts'
import { createChatCache, halfWrittenKey } from '../storage/chatCache.ts'
import { keepHalfWritten } from './halfWritten.ts'
import { INGRID, memoryDatabase } from './testing/client.ts'
import { eventually, withWorkspace } from './testing/office.ts'

const office = withWorkspace()

test('what is written after a slow save is kept within seconds, too', async () => {
  const cache = createChatCache(memoryDatabase())
  const chat = await office.signIn(INGRID, { cache })
  const timers: { run: () => void; ms: number }[] = []
  const clock: Clock = { ...systemClock, setTimeout: (run, ms) => timers.push({ run, ms }) }
  const store = createStore(() => ({ text: 'Hei' }))
  let time = 0
  const stopwatch = vi.spyOn(performance, 'now').mockImplementation(() => time)
  const read = () => {
    // The machine stands still for a moment.
    time += 300
    return store.getState().text
  }
  keepHalfWritten(chat, { cache, clock }, { name: 'note', store, read, restore: () => {} })
  await eventually(() => expect(timers).toHaveLength(1))
  timers[0]!.run()
  // `keep` sets the new pause before its first await, so this change already gets its timer with
  // it.
  store.setState({ text: 'Hei, Jonas' })
  stopwatch.mockRestore()
  // 300 ms at a share of 0.01 would ask for 30 000 ms; the cap makes it 3000.
  expect(timers[1]!.ms).toBeLessThanOrEqual(5000)
  timers[1]!.run()
  expect(await cache.chatCacheFor(chat.getState().session)!.get(halfWrittenKey('note'))).toBe('Hei, Jonas')
})

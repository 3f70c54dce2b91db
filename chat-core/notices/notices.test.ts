/*
 * Exercises the notice store together with the two things that report through it: failures
 * gathered by place, and an action tried twice. Every test makes a store of its own. Time is moved
 * by hand, often to one millisecond before a limit and then onto it, so a delay that becomes
 * shorter or longer fails here. Lists are compared in full, because the order, newest last, is
 * part of what is promised.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { ZeltoHttpError } from '../api/client.ts'
import { RateLimitGate } from '../api/rateLimit.ts'
import { tellUnsent, withdrawUnsent } from './failures.ts'
import { createNoticeStore } from './notices.ts'
import { runWithRetryToast } from './retry.ts'

// The stores get no clock here and so use the system's; it has to be fake before a test sets its
// first timer.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('one notice a key, the newest last, each for its time', () => {
  const store = createNoticeStore()
  const { show, dismiss, clear } = store.getState()
  const notice = (key: string, retrying = false) => ({ key, text: key, tone: 'error' as const, retrying })
  const shown = () => store.getState().notices.map(({ key }) => key)
  show(notice('a'))
  show(notice('b'), 0)
  vi.advanceTimersByTime(4000)
  // Showing `a` again cancels its first timer and moves it behind `b`. Its 5000 ms count anew from
  // 4000, so it is there at 8999 and gone at 9000.
  show(notice('a'))
  expect(shown()).toEqual(['b', 'a'])
  vi.advanceTimersByTime(4999)
  expect(shown()).toEqual(['b', 'a'])
  vi.advanceTimersByTime(1)
  // Neither of the two left has a timer: `b` was shown with 0, and `c` is still retrying.
  show(notice('c', true))
  vi.advanceTimersByTime(60_000)
  expect(shown()).toEqual(['b', 'c'])
  dismiss('b')
  // Dismissing an absent key must not set state, or subscribers would be told of a change that
  // isn't one.
  const before = store.getState()
  dismiss('b')
  expect(store.getState()).toBe(before)
  clear()
  expect(shown()).toEqual([])
})

test('an outcome is told where nobody sees it, by name, and a failure until it was read', () => {
  const store = createNoticeStore()
  const { tell, watch } = store.getState()
  const shown = () => store.getState().notices.map(({ text }) => text)
  const outcome = (tone: 'error' | 'info') => ({ place: tone, about: 'Sak 1', text: tone, tone })
  // Each call of `watch` adds an entry of its own, so the place counts as watched until both have
  // left.
  const leave = [watch('error'), watch('error')]
  leave[0]!()
  tell(outcome('error'))
  expect(shown()).toEqual([])
  leave[1]!()
  tell(outcome('error'))
  tell(outcome('info'))
  expect(shown()).toEqual(['Sak 1: error', 'Sak 1: info'])
  // Far past the 10 seconds that an info outcome stays; an error gets no timer.
  vi.advanceTimersByTime(60_000)
  expect(shown()).toEqual(['Sak 1: error'])
})

test('what didn\'t arrive is one notice a place, as long as some of it is missing and nobody has read it', () => {
  const store = createNoticeStore()
  const shown = () => store.getState().notices.map(({ text }) => text)
  const [files, kari] = [
    { place: 'files', about: 'Filer', done: 'lastet opp' }, { place: 'kari', about: 'Kari', done: 'sendt' },
  ] as const
  tellUnsent(store, files, { id: '1', name: 'plan.pdf' })
  tellUnsent(store, kari, { id: '2' })
  expect(shown()).toEqual(['Filer: plan.pdf ble ikke lastet opp.', 'Kari: En melding ble ikke sendt.'])
  tellUnsent(store, files, { id: '3', name: 'kart.pdf' })
  // The same id replaces its earlier failure, so the count stays at 2.
  tellUnsent(store, files, { id: '3', name: 'kart.pdf' })
  // One of the two for Kari has no name, so they are counted as messages, not files.
  tellUnsent(store, kari, { id: '4', name: 'plan.pdf' })
  expect(shown()).toEqual(['Filer: 2 filer ble ikke lastet opp.', 'Kari: 2 meldinger ble ikke sendt.'])
  withdrawUnsent(store, files, '1')
  // An unknown id changes nothing, so Kari's notice keeps its place, while the one for files was
  // told anew and went last.
  withdrawUnsent(store, kari, 'another')
  expect(shown()).toEqual(['Kari: 2 meldinger ble ikke sendt.', 'Filer: kart.pdf ble ikke lastet opp.'])
  withdrawUnsent(store, files, '3')
  // Closing the notice also drops the failures it carried: the next one is told alone, not as the
  // third.
  store.getState().dismiss('kari')
  tellUnsent(store, kari, { id: '5' })
  expect(shown()).toEqual(['Kari: En melding ble ikke sendt.'])
})

describe('an action that fails', () => {
  const texts = { failed: 'Gikk ikke', retrying: 'Prøver igjen …' }
  const failure = (status: number) => new ZeltoHttpError(status, 'x')

  // Columns: what each try throws, with null for success; whether a second try is allowed; the
  // answer; the texts during the pause; the texts at the end. A 403 ends it at once, so the null
  // behind it is never used. A 401 on the second try takes the retrying notice away and tells
  // nothing.
  test.each([
    [[null], false, true, [], []],
    [[failure(500)], false, false, [], ['Gikk ikke']],
    [[failure(403), null], true, false, [], []],
    [[failure(500), null], true, true, ['Prøver igjen …'], []],
    [[new Error('x'), failure(500)], true, false, ['Prøver igjen …'], ['Gikk ikke']],
    [[failure(500), failure(401)], true, false, ['Prøver igjen …'], []],
  ])('%o, with a second try: %s', async (outcomes, retry, worked, meanwhile, afterwards) => {
    const store = createNoticeStore()
    const shown = () => store.getState().notices.map(({ text }) => text)
    const left = [...outcomes]
    const run = runWithRetryToast(store, 'pin', texts, async () => {
      const outcome = left.shift()
      if (outcome) throw outcome
    }, { retry, gate: new RateLimitGate() })
    // The pause is 1500 ms, so this is the last moment before the second try. Without one, the
    // failure is already shown and only the end is compared.
    await vi.advanceTimersByTimeAsync(1499)
    if (retry) expect(shown()).toEqual(meanwhile)
    await vi.advanceTimersByTimeAsync(1)
    expect(await run).toBe(worked)
    expect(shown()).toEqual(afterwards)
  })

  test('waits as long as the server asks', async () => {
    const gate = new RateLimitGate()
    // Eight seconds exceed the usual 1500 ms, and the longer of the two is waited.
    gate.recordRetryAfter('8')
    const action = vi.fn().mockRejectedValueOnce(failure(429)).mockResolvedValue(undefined)
    const run = runWithRetryToast(createNoticeStore(), 'pin', texts, action, { retry: true, gate })
    await vi.advanceTimersByTimeAsync(7999)
    expect(action).toHaveBeenCalledTimes(1)
    await vi.advanceTimersByTimeAsync(1)
    expect(await run).toBe(true)
  })
})

/*
 * Checks when `createLoads` hands over an answer, answers undefined or asks again. Each fetch
 * leaves its promise in `asked`, in the order of the calls, and the test settles them in whatever
 * order it needs.
 */
import { expect, test } from 'vitest'
import { createLoads, sameAccount } from './accountChange.ts'

/** Loads whose answers come when the test says so. */
function openLoads() {
  const account = { adoption: 1 }
  const loads = createLoads(() => sameAccount(() => ({ ...account })))
  const asked: { resolve(answer: string): void; reject(failure: Error): void }[] = []
  const load = () => loads.newest(() => new Promise<string>((resolve, reject) => asked.push({ resolve, reject })))
  return { account, asked, load, loads }
}

test('only the newest load answers, and only for the account that asked', async () => {
  const { account, asked, load, loads } = openLoads()
  const [late, failed, newest] = [load(), load(), load()]
  // The newest is settled first, so the older answer and the older failure both come too late and
  // turn into undefined.
  asked[2]!.resolve('new')
  asked[1]!.reject(new Error('gone'))
  asked[0]!.resolve('old')
  expect(await Promise.all([late, failed, newest])).toEqual([undefined, undefined, 'new'])

  const dropped = load()
  loads.drop()
  asked[3]!.resolve('new')
  const ofAnother = load()
  // The account changes while the load is under way, which makes its answer worthless.
  account.adoption += 1
  asked[4]!.resolve('new')
  expect(await Promise.all([dropped, ofAnother])).toEqual([undefined, undefined])
})

test('what was asked for before an own change is asked for again', async () => {
  const { asked, load, loads } = openLoads()
  const answer = load()
  loads.outdate()
  asked[0]!.resolve('without the change')
  // The second fetch begins only once the outdated answer has arrived.
  await expect.poll(() => asked.length).toBe(2)
  asked[1]!.resolve('with it')
  expect(await answer).toBe('with it')

  const failing = load()
  loads.outdate()
  // A failure is passed on even when outdated, and isn't asked for again.
  asked[2]!.reject(new Error('gone'))
  await expect(failing).rejects.toThrow('gone')
})

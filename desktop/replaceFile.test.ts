import { expect, test } from 'vitest'
import { onceLetGo, onceLetGoSync } from './replaceFile.ts'

/** Fails as often as it is told, with this code. */
function rename(code: string, failures: number) {
  const tries = { count: 0 }
  return {
    tries,
    act() {
      tries.count += 1
      if (tries.count <= failures) throw Object.assign(new Error('rename'), { code })
    },
  }
}

test.each([
  ['is held for a moment', 'EPERM', 2, true, 3],
  ['is held for good', 'EBUSY', 99, false, 6],
  ['has no folder any more', 'ENOENT', 99, false, 1],
])('a file that %s', async (_what, code, failures, isWritten, tries) => {
  const outcomes = [rename(code, failures), rename(code, failures)] as const
  const written = await Promise.all([
    onceLetGo(async () => outcomes[0].act()).then(() => true, () => false),
    new Promise(answer => answer(onceLetGoSync(outcomes[1].act))).then(() => true, () => false),
  ])
  expect(written).toEqual([isWritten, isWritten])
  expect(outcomes.map(outcome => outcome.tries.count)).toEqual([tries, tries])
})

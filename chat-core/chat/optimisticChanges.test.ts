import { expect, test } from 'vitest'
import { INGRID, JONAS, sessionOf } from './testing/client.ts'
import { withWorkspace } from './testing/office.ts'
import { createOptimisticChanges } from './optimisticChanges.ts'

const office = withWorkspace()
type File = { name: string; starred: boolean; size: number }

/** A file on the screen, and a server whose answers the test gives. */
async function openFile() {
  const chat = await office.signIn(INGRID)
  const screen: { file: File | undefined } = { file: { name: 'rota.pdf', starred: false, size: 1 } }
  const changes = createOptimisticChanges<File | undefined>(chat.getState, {
    read: () => screen.file,
    write: (_, file) => void (screen.file = file),
  })
  const calls: { answer: () => void; fail: () => void; me: string }[] = []
  const make = (change: Partial<File> | null) =>
    changes.make('1', file => (change && file ? { ...file, ...change } : undefined), client =>
      new Promise((answer, reject) => calls.push({ answer, fail: () => reject(new Error('nei')), me: client.me })))
      .then(() => 'done', () => 'failed')
  const next = async () => {
    await expect.poll(() => calls.length).toBeGreaterThan(0)
    return calls.shift()!
  }
  return { calls, changes, chat, make, next, screen }
}

test('the last choice stays, and what the server tells meanwhile is not lost', async () => {
  const { calls, changes, make, next, screen } = await openFile()
  const made = [make({ starred: true }), make({ name: 'vakter.pdf' }), make({ starred: false })]
  expect(screen.file).toEqual({ name: 'vakter.pdf', starred: false, size: 1 })
  const first = await next()
  expect(calls).toEqual([])

  // A refresh that was asked for before knows nothing of it.
  screen.file = changes.keepIn('1', { name: 'rota.pdf', starred: false, size: 2 })
  expect(screen.file).toEqual({ name: 'vakter.pdf', starred: false, size: 2 })
  screen.file = { ...screen.file!, size: 3 }
  first.answer()
  ;(await next()).fail()
  expect(await made[1]).toBe('failed')
  expect(screen.file).toEqual({ name: 'rota.pdf', starred: false, size: 3 })
  ;(await next()).fail()
  await made[2]
  expect(screen.file).toEqual({ name: 'rota.pdf', starred: true, size: 3 })
})

test('what could not be removed comes back, and never in another account', async () => {
  const { chat, make, next, screen } = await openFile()
  const removed = make(null)
  expect(screen.file).toBeUndefined()
  ;(await next()).fail()
  await removed
  expect(screen.file?.name).toBe('rota.pdf')

  const late = [make({ name: 'vakter.pdf' }), make({ starred: true })]
  await chat.getState().adoptSession(sessionOf(JONAS))
  screen.file = { name: 'Jonas', starred: false, size: 7 }
  ;(await next()).fail()
  const last = await next()
  expect(last.me).toBe(INGRID)
  last.answer()
  await Promise.all(late)
  expect(screen.file).toEqual({ name: 'Jonas', starred: false, size: 7 })
})

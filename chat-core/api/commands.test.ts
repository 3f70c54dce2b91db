/*
 * These tests run client calls for background work against a workspace server in the same process.
 * They share one `office`: `start` registers a worker for `bake` there, signs a person in and
 * hands back a function that submits cakes, along with the list of cakes that were really baked.
 * Each answer then goes through `followCommand`, mostly with a clock that moves the server's time
 * on by each wait, so minutes of work are over at once. The list `done` shows how often the work
 * ran, whatever the answers say.
 */
import { expect, test } from 'vitest'
import { CommandEnded, type Worker } from '../../workspace-server/core/commands.ts'
import { INGRID, JONAS } from '../chat/testing/client.ts'
import { withWorkspace } from '../chat/testing/office.ts'
import { followCommand, refusedCommand, submitCommand, type CommandRecord } from './commands.ts'

const office = withWorkspace()
const company = 'solbakken'

/**
 * Fields in `worker` replace the defaults, since they are spread last.
 */
async function start(worker: Partial<Worker> = {}) {
  const done: unknown[] = []
  office.workspace.core.commands.handle('bake', {
    // `void` drops the length that `push` returns, so the work yields no result.
    work: (_, { payload }) => void done.push(payload.cake),
    takesMs: 5000,
    ...worker,
  })
  const client = (await office.signIn(INGRID)).getState().client
  // The key is the cake itself unless another is given, so baking the same cake twice is one
  // command sent twice.
  const bake = (cake: string, key = cake, by = client) =>
    submitCommand(by, { company, type: 'bake', payload: { cake }, idempotency_key: key })
  return { bake, client, done }
}

/** Time passes on the server for as long as the client waits. */
const clock = {
  // `followCommand` uses only the two timer functions, so a fixed time will do.
  now: () => 0,
  setTimeout(run: () => void, ms: number) {
    // The server moves first: work that falls due within the wait has ended before the next read
    // is sent.
    office.workspace.core.clock.advance(ms)
    return setTimeout(run, 0)
  },
  clearTimeout: (timer: unknown) => clearTimeout(timer as never),
}

test('slow work is followed until it has ended, and one key does it once', async () => {
  // Real time passes on the server too, so the work takes far longer than this test.
  const { bake, client, done } = await start({ takesMs: 50_000 })
  const first = await bake('kringle')
  expect((await bake('kringle')).command).toEqual(first.command)
  expect(first.command?.status).toBe('pending')
  // With 20 s between reads, the first call reads at 20 and 40 s, short of the 50 s that the work
  // takes. The second reads at 60 s and stops there.
  const follow = (reads: number) => followCommand(client, company, first.command, { reads, everyMs: 20_000, clock })
  expect(await follow(2)).toMatchObject({ status: 'pending' })
  expect(done).toEqual([])
  expect(await follow(2)).toMatchObject({ status: 'confirmed' })
  // The key still holds after the work has ended: `done` keeps its single entry.
  await bake('kringle')
  expect(done).toEqual(['kringle'])
})

test('a failed read leaves the command as it was known, or is passed over', async () => {
  const { bake, client } = await start()
  const { command } = await bake('kringle')
  const follow = (skipsFailures: boolean) => {
    // The slash at the end belongs to the path of a read; a submission goes to the path without
    // it.
    office.workspace.faults.add({ path: '/api/commands/', status: 502, times: 1 })
    return followCommand(client, company, command, { reads: 3, everyMs: 3000, clock, skipsFailures })
  }
  expect(await follow(false)).toEqual(command)
  // The failed read at 6 s isn't counted among the three, and the one at 9 s finds the 5 s of work
  // done.
  expect(await follow(true)).toMatchObject({ status: 'confirmed' })

  const left = new AbortController()
  left.abort()
  const { command: next } = await bake('bolle')
  // No test clock here: the wait would be a real minute if the aborted signal didn't end it before
  // any read.
  expect(await followCommand(client, company, next, { reads: 3, everyMs: 60_000, signal: left.signal })).toEqual(next)
  // Nothing to read back.
  expect(await followCommand(client, company, { status: 'pending' }, { reads: 3, everyMs: 60_000 })).toEqual({ status: 'pending' })
})

test('whoever starts what a colleague has started is shown that', async () => {
  let isOut = true
  const { bake, client, done } = await start({
    subject: ({ payload }) => String(payload.cake),
    isShared: true,
    triesAgainAfter: ['conflict'],
    check: () => {
      if (isOut) throw new CommandEnded('conflict', 'Ovnen er kald.')
    },
  })
  const refused = (await bake('kringle')).command
  // The check's refusal is already in the answer to the submission, with its text as `last_error`.
  expect(refused).toMatchObject({ status: 'conflict', last_error: 'Ovnen er kald.' })
  isOut = false
  // A conflict is listed in `triesAgainAfter`, so the same key starts the same command afresh,
  // under its old id.
  const again = (await bake('kringle')).command as CommandRecord
  expect(again).toMatchObject({ status: 'pending', command_id: refused!.command_id })

  const jonas = (await office.signIn(JONAS)).getState().client
  // Jonas uses a key of his own, but the subject is the same cake, so he is refused and the
  // refusal carries Ingrid's command.
  const shown = refusedCommand(await bake('kringle', 'another', jonas).catch((error: unknown) => error))
  expect(shown).toEqual(again)
  const read = (by: typeof client) => followCommand(by, company, shown, { reads: 5, everyMs: 3000, clock })
  expect(await read(jonas)).toMatchObject({ status: 'confirmed' })
  // `shown` still says `pending`, so this reads from the server again, now as Ingrid.
  expect(await read(client)).toMatchObject({ status: 'confirmed' })
  expect(done).toEqual(['kringle'])
})

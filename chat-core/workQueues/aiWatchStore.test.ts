import { expect, test, vi } from 'vitest'
import { automationErrorText } from '../api/aiWatch.ts'
import { ApiClient, ZeltoHttpError } from '../api/client.ts'
import { createWire, INGRID } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createAiWatchStore, secondsUntilSend } from './aiWatchStore.ts'

const office = withWorkspace()

async function openWatch(company = 'fjordfrakt') {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const timers = new Map<object, { run: () => void; ms: number }>()
  const clock = {
    now: Date.now,
    setTimeout(run: () => void, ms: number) {
      const timer = {}
      timers.set(timer, { run, ms })
      return timer
    },
    clearTimeout: (timer: unknown) => void timers.delete(timer as object),
  }
  const notices = createNoticeStore()
  const store = createAiWatchStore(chat, { clock, notices })
  const state = store.getState
  const leave = state().show(company)
  await eventually(() => expect(state().events && (state().automation || state().automationError)).toBeTruthy())
  const told = () => notices.getState().notices.map(({ text }) => text)
  return { chat, leave, state, timers, told, wire }
}
const policy = () =>
  JSON.parse(office.workspace.core.db.get<{ policy: string }>(`SELECT * FROM ai_policies WHERE company = 'fjordfrakt'`)!.policy)

test('a pause whose answer got lost pauses again after a colleague has started the pilot', async () => {
  const { state } = await openWatch()
  office.workspace.faults.add({ path: '/api/commands', cut: true, times: 1 })
  await state().pause()
  expect([state().changeError, policy().paused]).toEqual([expect.stringContaining('kunne ikke bekreftes'), true])
  office.workspace.core.db.run(`UPDATE ai_policies SET policy = ?`, JSON.stringify({ ...policy(), paused: false, revision: 9 }))
  await state().pause()
  expect(state()).toMatchObject({ changed: 'Piloten er satt på pause.', changeError: null })
  expect(policy()).toMatchObject({ paused: true, revision: 10, tone: 'vennlig' })
})

test('a change that is tried again is the same one, and the list tells what has happened', async () => {
  const { state, wire } = await openWatch()
  const { db } = office.workspace.core
  const { revision } = state().automation!.policy
  office.workspace.faults.add({ path: '/api/commands', cut: true, times: 1 })
  const change = { mode: 'shadow', delay_seconds: 300, expected_revision: revision }
  await state().control(change)
  await state().control(change)
  expect(state().controlError).toBeNull()
  expect(db.all('SELECT 1 FROM commands').length).toBe(1)
  await eventually(() => expect(state().automation!.policy).toEqual({ mode: 'shadow', delay_seconds: 300, revision: revision + 1 }))

  const commands = wire.count('/api/commands')
  await Promise.all([state().takeOver('kundesak-0'), state().takeOver('kundesak-1')])
  expect(wire.count('/api/commands')).toBe(commands + 1)
  await eventually(() => expect(state().events![0]).toMatchObject({ manual_override: true }))
})

test('an answer that has left can\'t be stopped, and the person reads so', async () => {
  const { state } = await openWatch()
  const next = state().automation!.entries.find(({ ticket_id }) => ticket_id === '48231')!
  await state().showDraft(next.id)
  expect(state().draft?.shown).toMatchObject({ available: true, recipients: ['parcels@ups.example'] })
  office.workspace.core.clock.advance(126_000)
  await state().control({ entry_id: next.id })
  expect(state().controlError).toContain('kan ikke stoppes')
  await eventually(() => expect(state().automation!.entries.find(({ id }) => id === next.id)).toMatchObject({ state: 'sent' }))
  expect(state().controlError).toContain('kan ikke stoppes')
  await state().showDraft(next.id)
  expect(state().draft?.shown?.available).toBe(false)
})

test('ids that are numbers hide nothing, and go back as numbers', async () => {
  const { state } = await openWatch()
  const answers = (path: string, body: object) => office.workspace.faults.add({ path, status: 200, body })
  const policy = { mode: 'manual', delay_seconds: 300, revision: 1 }
  answers('/monitor', { ok: true, events: [{ id: 1, case_id: 70, state: 'manual' }] })
  answers('/automations/', { ok: true, policy, entries: [{ id: 5, ticket_id: 48, state: 'pending' }], entry_id: '5', available: true })
  await Promise.all([state().refresh(), state().refreshAutomation()])
  expect([state().events, state().automation!.entries]).toMatchObject([[{ case_id: 70 }], [{ id: 5, ticket_id: 48 }]])
  await state().showDraft(5)
  expect(state().draft).toMatchObject({ entryId: 5, shown: { available: true } })
  const post = vi.spyOn(ApiClient.prototype, 'post')
  await state().takeOver(70)
  expect(post.mock.calls[0]![1]).toMatchObject({ payload: { case_id: 70 } })
  post.mockRestore()
})

test('whoever has left reads that an answer still goes out, and that the pilot flies on', async () => {
  const { leave, state, told } = await openWatch()
  const next = state().automation!.entries.find(({ ticket_id }) => ticket_id === '48231')!
  office.workspace.faults.add({ path: '/api/commands', delay: 20, status: 500 })
  const changes = [state().control({ entry_id: next.id }), state().pause()]
  leave()
  state().show('fjordfrakt')
  await Promise.all(changes)
  expect(told().toSorted()).toEqual([
    expect.stringMatching(/^Pause av piloten: Endringen kunne ikke bekreftes/),
    expect.stringMatching(/^Stopp svar i sak 48231: Endringen kunne ikke bekreftes/),
  ])
  expect(state()).toMatchObject({ changeError: null, controlError: null })
  office.workspace.faults.clear()
  await state().pause()
  expect(told()).toEqual([expect.stringMatching(/^Stopp svar/)])
})

test('it asks while somebody looks, at once when they come back, and keeps what says the same', async () => {
  const { leave, state, timers, wire } = await openWatch()
  const { automation, events } = state()
  const asked = () => [wire.count('/monitor'), wire.count('/automations/')]
  expect(asked()).toEqual([1, 1])
  const stop = state().watch()
  expect([...timers.values()].map(({ ms }) => ms)).toEqual([30_000, 10_000])
  await eventually(() => expect(asked()).toEqual([2, 2]))
  const due = [...timers]
  for (const [timer, { run }] of due) {
    timers.delete(timer)
    run()
  }
  await eventually(() => expect(asked()).toEqual([3, 3]))
  await new Promise(done => setTimeout(done, 30))
  expect([state().events === events, state().automation === automation]).toEqual([true, true])
  stop()
  expect(timers.size).toBe(0)

  office.workspace.faults.add({ path: '/monitor', status: 503, times: 1 })
  await state().refresh()
  expect(state()).toMatchObject({ events: null, eventsFailed: true })
  const late = state().refresh()
  leave()
  await late
  expect(state().events).toBeNull()
})

test.each([
  [new ZeltoHttpError(409, 'x', { code: 'stage_only' }), 'UPS-styringen finnes bare på stage. Ingen endring er gjort.'],
  [new ZeltoHttpError(409, 'x', { error: 'outbox_concurrent_change' }), 'Køen ble endret samtidig. Oppdater status og prøv igjen.'],
  [new ZeltoHttpError(500, 'x', { code: 'toString' }), 'UPS-styringen svarer ikke akkurat nå. Ingen endring er gjort. (toString)'],
  [new ZeltoHttpError(503, 'x'), 'UPS-styringen svarer ikke akkurat nå. Ingen endring er gjort. (svar 503)'],
  [new ZeltoHttpError(0, 'x'), 'UPS-styringen svarer ikke akkurat nå. Ingen endring er gjort.'],
])('%#: why the automation couldn\'t be read', (failure, text) => expect(automationErrorText(failure)).toBe(text))

test('a second that has begun counts', () => {
  expect([secondsUntilSend({ send_after: 10 }, 8500), secondsUntilSend({ send_after: 10 }, 11_000)]).toEqual([2, 0])
})

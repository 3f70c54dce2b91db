import { Window } from 'happy-dom'
import { expect, test, vi } from 'vitest'
import { createWire, INGRID, sessionOf } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import type { Session } from '../api/types.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createTicketsStore } from './ticketsStore.ts'

vi.stubGlobal('DOMParser', new Window().DOMParser)

const office = withWorkspace()
const MARTE = 'marte.lien@solbakken.example'
const CAKE = '70001'

async function openTickets() {
  const wire = createWire(office.workspace, MARTE)
  const chat = await office.signIn(MARTE, { fetch: wire.fetch })
  const forget: ((session: Session) => void)[] = []
  const notices = createNoticeStore()
  const store = createTicketsStore(chat, {
    notices,
    cache: { chatCacheFor: () => null, onDropped: listener => void forget.push(listener) },
    clock: { now: Date.now, setTimeout: run => setTimeout(run, 20), clearTimeout: timer => clearTimeout(timer as number) },
  })
  const state = store.getState
  const open = async (id = CAKE, company = 'solbakken') => {
    const leave = state().open(company, id)
    await eventually(() => expect(state().loading).toBe(false))
    return leave
  }
  /** Follows the answer until something is told of its end. */
  const arrive = async (text: string) => {
    office.workspace.core.clock.advance(5000)
    const stop = state().follow()
    await eventually(() => expect(state().reply.status).toContain(text))
    stop()
  }
  /** How often the customer got a text. */
  const sent = (body: string) =>
    office.workspace.core.db.all('SELECT 1 FROM ticket_events WHERE event LIKE ?', `%${body}%`).length
  const told = () => notices.getState().notices.map(({ text }) => text)
  return { arrive, chat, forget, open, sent, state, told, wire }
}

test('an answer is off the field while it is under way, and the ticket shows it once it has arrived', async () => {
  const { arrive, open, state } = await openTickets()
  await open()
  expect(state().history).toMatchObject({ partial: true })
  expect(state().history!.events.map(({ kind }) => kind)).toEqual([
    'event', 'message', 'change', 'change', 'note', 'message', 'message',
  ])
  const sending = state().send(' Vi baker\nen ny <kake>. ')
  expect(state().reply).toMatchObject({ text: '', submitting: true })
  state().write('noe mer')
  await state().send('To ganger')
  await sending
  expect(state().reply).toMatchObject({ text: '', status: 'Svaret venter i sendekøen …' })
  await arrive('Svaret er sendt til kunden.')
  await eventually(() => expect(state().history!.events.at(-1)).toMatchObject({
    direction: 'outgoing', author: 'Marte Lien', body: 'Vi baker\nen ny <kake>.',
  }))
})

test('whatever happens on the way, the customer gets an answer once', async () => {
  const { arrive, chat, open, sent, state } = await openTickets()
  await open()
  // The ticket keeps its company, whichever is chosen in the chats.
  await chat.getState().selectCompany('fjordfrakt')
  office.workspace.faults.add({ path: '/api/commands', cut: true, times: 1 })
  await state().send('Hei, Torunn')
  expect(state().reply).toMatchObject({ text: 'Hei, Torunn', status: expect.stringContaining('ikke bekreftet') })
  await state().send('Hei, Torunn')
  await arrive('er sendt')
  expect(sent('Hei, Torunn')).toBe(1)

  await state().send('Kaken #usikkert')
  await arrive('Utfallet av sendingen er usikkert.')
  expect(state().reply.text).toBe('Kaken #usikkert')
  await state().send('Kaken #usikkert')
  await arrive('er sendt')
  expect(sent('Kaken #usikkert')).toBe(1)

  // A server that says at once that nobody knows keeps the key alive, too.
  const command = { command_id: 'x', status: 'conflict' }
  office.workspace.faults.add({ path: '/api/commands', status: 200, body: { command }, times: 2 })
  await state().send('Kringle')
  const { draft } = state().reply
  await state().send('Kringle')
  expect(state().reply).toMatchObject({ draft, text: 'Kringle' })
  await state().send('Kringle, takk')
  expect(state().reply.draft?.key).not.toBe(draft?.key)
})

test('a refused answer comes back to be mended, and one that is too long never leaves', async () => {
  const { arrive, open, sent, state, wire } = await openTickets()
  await open()
  await state().send('#feil')
  await arrive('Svaret ble ikke sendt. HubSpot tok ikke imot teksten.')
  expect(state().reply).toMatchObject({ text: '#feil', draft: null })

  const commands = wire.count('POST /api/commands')
  await state().send('x'.repeat(20_001))
  expect(state().reply).toMatchObject({ status: 'Svaret er for langt (maks 20 000 tegn).', text: 'x'.repeat(20_001) })
  expect(wire.count('POST /api/commands')).toBe(commands)
  await state().send(`${'x'.repeat(20_000)} `)
  await arrive('er sendt')
  expect(sent('x'.repeat(20_000))).toBe(1)
})

test.each([403, 404])('when the server answers %s to the question after it, the field opens again', async status => {
  const { arrive, open, state } = await openTickets()
  await open()
  await state().send('Hei')
  office.workspace.faults.add({ path: '/api/commands/', status: 503, times: 2 })
  office.workspace.faults.add({ path: '/api/commands/', status, times: 1 })
  await arrive('Svaret ligger fortsatt i sendekøen.')
  expect(state().reply).toMatchObject({ text: 'Hei', draft: { body: 'Hei' }, commandId: null })
})

test('whoever has left a ticket reads that its answer never reached the customer', async () => {
  const { open, state, told } = await openTickets()
  const leave = await open()
  // The queue takes it, and HubSpot doesn't.
  const sending = state().send('#feil')
  leave()
  await sending
  const leaveOther = await open('70002')
  office.workspace.core.clock.advance(5000)
  await eventually(() => expect(told()).toEqual([`Sak ${CAKE}: Svaret ble ikke sendt. HubSpot tok ikke imot teksten.`]))
  expect(state().reply.text).toBe('')
  leaveOther()
  await open()
  expect(state().reply).toMatchObject({ text: '#feil', commandId: null })
  await state().send('Kaken er på vei')
  expect(told()).toEqual([])
})

test('an answer goes on while the person is elsewhere, and what they began to write waits', async () => {
  const { arrive, chat, forget, open, state } = await openTickets()
  const leave = await open()
  office.workspace.faults.add({ path: '/api/commands', delay: 50, times: 1 })
  const sending = state().send('Ny kake er på vei')
  leave()
  ;(await open('70002'))()
  await chat.getState().selectCompany('fjordfrakt')
  await chat.getState().adoptSession(sessionOf(INGRID))
  await open()
  expect(state().reply).toMatchObject({ text: '', status: '', submitting: false })
  state().write('Fra Ingrid')
  await sending

  await chat.getState().adoptSession(sessionOf(MARTE))
  const leaveAgain = await open()
  expect(state().reply).toMatchObject({ text: '', status: 'Svaret venter i sendekøen …' })
  await arrive('er sendt')
  state().write('Halv')
  leaveAgain()
  const leaveLast = await open()
  expect(state().reply).toMatchObject({ text: 'Halv' })
  leaveLast()
  for (const drop of forget) drop(sessionOf(MARTE))
  await open()
  expect(state().reply.text).toBe('')
})

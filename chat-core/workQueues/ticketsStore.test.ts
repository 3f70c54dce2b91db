import { Window } from 'happy-dom'
import { expect, test, vi } from 'vitest'
import { createWire, INGRID, memoryDatabase, sessionOf } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import type { Session } from '../api/types.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createChatCache, halfWrittenKey, type ChatCache } from '../storage/chatCache.ts'
import { createTicketsStore } from './ticketsStore.ts'

vi.stubGlobal('DOMParser', new Window().DOMParser)

const office = withWorkspace()
const MARTE = 'marte.lien@solbakken.example'
const CAKE = '70001'

async function openTickets(kept?: ChatCache) {
  const wire = createWire(office.workspace, MARTE)
  const chat = await office.signIn(MARTE, { fetch: wire.fetch, cache: kept })
  const forget: ((session: Session) => void)[] = []
  let late = 0
  const notices = createNoticeStore()
  const store = createTicketsStore(chat, {
    notices,
    cache: kept ?? { chatCacheFor: () => null, onDropped: listener => void forget.push(listener) },
    clock: {
      now: () => late,
      // The questions after an answer come often, and what others have written is waited for.
      setTimeout: (run, ms) => setTimeout(run, ms > 3000 ? 300 : 20),
      clearTimeout: timer => clearTimeout(timer as number),
    },
  })
  const pass = (ms: number) => void (late += ms)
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
  return { arrive, chat, forget, open, pass, sent, state, told, wire }
}

/** Somebody else writes in the ticket. */
const write = (body: string) => office.workspace.core.db.run(
  'INSERT INTO ticket_events (ticket_id, event) VALUES (?, ?)',
  CAKE,
  JSON.stringify({ id: body, kind: 'message', direction: 'outgoing', from: 'Jonas Berg', at: '2027-01-03T10:00:00Z', body }),
)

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
  office.workspace.faults.add({ path: '/api/commands', cut: true, times: 2 })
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

test('nobody answers a customer without having read what was written meanwhile', async () => {
  const { arrive, open, pass, sent, state } = await openTickets()
  await open()
  const isHeld = (text: string, newest: string) => {
    expect(state().reply).toMatchObject({ text, submitting: false, status: expect.stringContaining('noe nytt i saken') })
    expect(state().history!.events.at(-1)!.body).toBe(newest)
    expect(sent('Vi leverer')).toBe(0)
  }
  write('Kl. 14')
  await state().send('Vi leverer  kl. 10')
  isHeld('Vi leverer  kl. 10', 'Kl. 14')
  await state().send('Vi leverer  kl. 10')
  isHeld('Vi leverer  kl. 10', 'Kl. 14')
  pass(1000)

  // Whoever writes on while the case is read again loses no letter, and the answer waits for the end of it.
  write('Nei, kl. 15')
  office.workspace.faults.add({ path: '/history', delay: 50, times: 1 })
  const reading = state().load()
  state().write('Vi leverer  kl. 14')
  const sending = state().send(state().reply.text)
  expect(state().reply).toMatchObject({ submitting: true })
  await Promise.all([reading, sending])
  isHeld('Vi leverer  kl. 14', 'Nei, kl. 15')
  pass(1000)
  await state().send('Vi leverer  kl. 15')
  await arrive('er sendt')

  // What was sent from here is no news, and a history that doesn't come holds up nobody for long.
  await state().send('Hilsen Marte')
  await arrive('er sendt')
  write('Takk')
  office.workspace.faults.add({ path: '/history', delay: 5000, times: 1 })
  await state().send('Bare hyggelig')
  expect(state().reply.status).toBe('Svaret venter i sendekøen …')
})

test('a customer gets no other answer while nobody has seen that the first one arrived', async () => {
  const { arrive, open, sent, state } = await openTickets()
  await open()
  await state().send('Vi leverer kl. 10 #usikkert')
  await arrive('Utfallet av sendingen er usikkert.')
  await state().send('Vi leverer kl. 14')
  expect(state().reply).toMatchObject({ text: 'Vi leverer kl. 14', status: expect.stringContaining('noe nytt i saken') })
  expect(state().history!.events.at(-1)!.body).toBe('Vi leverer kl. 10 #usikkert')
  expect(sent('kl. 14')).toBe(0)
})

test('an answer whose way to the queue got lost is asked after, not written anew while it is under way', async () => {
  const { arrive, open, sent, state } = await openTickets()
  await open()
  office.workspace.faults.add({ path: '/api/commands', cut: true, times: 1 })
  await state().send('Vi leverer kl. 10')
  await state().send('Vi leverer kl. 14')
  await arrive('er sendt')
  expect([sent('kl. 10'), sent('kl. 14')]).toEqual([1, 0])
})

test('whoever signs out while the case is read again sends nothing', async () => {
  const { chat, open, state, wire } = await openTickets(createChatCache(memoryDatabase()))
  await open()
  const answer = await wire.hold('/history', () => state().send('Hei'))
  await chat.getState().signOut()
  await answer()
  expect([wire.count('POST /api/commands'), state().reply.text]).toEqual([0, ''])
})

test('an answer that failed while the app was closed, or another account open, is told once', async () => {
  const cache = createChatCache(memoryDatabase())
  const first = await openTickets(cache)
  first.state().open('solbakken', CAKE, 'Kake knust i posten')
  await eventually(() => expect(first.state().context?.enabled).toBe(true))
  await first.state().send('#feil')
  await first.chat.getState().adoptSession(sessionOf(INGRID))
  office.workspace.core.clock.advance(5000)
  await new Promise(done => setTimeout(done, 60))
  expect(first.told()).toEqual([])
  const failure = 'Kake knust i posten (sak 70001): Svaret ble ikke sendt. HubSpot tok ikke imot teksten.'
  await first.chat.getState().adoptSession(sessionOf(MARTE))
  await eventually(() => expect(first.told()).toEqual([failure]))

  first.state().open('solbakken', CAKE, 'Kake knust i posten')
  await eventually(() => expect(first.state().context?.enabled).toBe(true))
  await first.state().send('#feil igjen')
  const keptText = async () => JSON.stringify(await cache.chatCacheFor(sessionOf(MARTE))!.get(halfWrittenKey('tickets')))
  await eventually(async () => expect(await keptText()).toMatch(/igjen.*"commandId":"/))
  first.chat.getState().close()
  office.workspace.core.clock.advance(5000)
  const second = await openTickets(cache)
  await eventually(() => expect(second.told()).toEqual([failure]))
  await second.open()
  expect(second.state().reply.text).toBe('#feil igjen')
  second.state().write('Kaken er på vei')
  await eventually(async () => expect(await keptText()).toContain('er på vei'))
  second.chat.getState().close()

  const third = await openTickets(cache)
  await third.open()
  await eventually(() => expect(third.state().reply.text).toBe('Kaken er på vei'))
  expect(third.told()).toEqual([])
})

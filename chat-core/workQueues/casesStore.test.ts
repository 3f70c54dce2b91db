import { Window } from 'happy-dom'
import { expect, test, vi } from 'vitest'
import { createWire, INGRID, sessionOf } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createCasesStore } from './casesStore.ts'
import { customerServiceWebLink } from './channels.ts'

vi.stubGlobal('DOMParser', new Window().DOMParser)

const office = withWorkspace()

async function openCases() {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const store = createCasesStore(chat)
  const state = store.getState
  const loaded = () => eventually(() => expect(state().loading).toBe(false))
  return { chat, loaded, state, store, wire }
}
const slowly = (path: string, more: object = {}) => office.workspace.faults.add({ path, delay: 40, times: 1, ...more })

test('further pages belong to the search of the first one, and nothing stands there twice', async () => {
  const { loaded, state } = await openCases()
  state().show('solbakken', 'shared')
  await loaded()
  expect([state().items.length, state().hasMore, state().accounts.length]).toEqual([30, true, 2])
  state().setQuery('purring')
  await state().loadMore()
  expect([state().items.length, state().hasMore]).toEqual([34, false])
  expect(new Set(state().items.map(({ id }) => id)).size).toBe(34)
  await state().refresh()
  expect(state().items.every(({ title }) => title === 'Spørsmål om purring')).toBe(true)
  state().setQuery('')
  await state().refresh()

  // A case that came meanwhile moves the rest: what comes again keeps its place and takes the newer texts.
  const first = state().items.at(-1)!
  office.workspace.core.db.run(`UPDATE case_threads SET subject = 'Ny' WHERE thread_id = ?`, first.id)
  office.workspace.core.db.run(
    `INSERT INTO case_threads SELECT 'ny', company, connection_id, subject, snippet, from_name, from_email, 1, '2999', null, null,
       messages FROM case_threads LIMIT 1`,
  )
  await state().loadMore()
  expect([state().items[29], state().items.length]).toMatchObject([{ id: first.id, title: 'Ny' }, 34])
  office.workspace.faults.add({ path: '/threads', status: 503, times: 1 })
  await state().refresh()
  expect([state().failed, state().items.length]).toEqual([true, 34])
})

test('what failed is asked for again as it was, not as somebody goes on typing', async () => {
  const { loaded, state } = await openCases()
  state().show('solbakken', 'shared')
  await loaded()
  office.workspace.faults.add({ path: '/threads', status: 503, times: 2 })
  await state().loadMore()
  state().setQuery('pur')
  await state().retry()
  expect([state().failed, state().items.length]).toEqual([true, 30])
  await state().retry()
  expect([state().failed, state().items.length]).toEqual([false, 34])
})

test('the newest search counts, and nothing is left out when others archive cases meanwhile', async () => {
  const { loaded, state } = await openCases()
  state().show('solbakken', 'shared')
  await loaded()
  const listed = state().items
  office.workspace.core.db.run(`DELETE FROM case_threads WHERE thread_id IN (?, ?, ?)`, ...listed.slice(-3).map(({ id }) => id))
  await state().loadMore()
  expect([state().items.slice(0, 30), state().items.length]).toEqual([listed, 34])

  slowly('/threads')
  state().setQuery('skolebrødet')
  const first = state().refresh()
  state().setQuery('purring')
  await Promise.all([first, state().refresh(), state().refresh()])
  await loaded()
  expect(new Set(state().items.map(({ title }) => title))).toEqual(new Set(['Spørsmål om purring']))
})

test('only the last choice is answered, however late the answers come', async () => {
  const { chat, loaded, state } = await openCases()
  slowly('/api/c', { times: 9 })
  state().show('solbakken', 'shared')
  state().show('fjordfrakt', 'tickets')
  const leave = state().show('solbakken', 'mine')
  state().chooseAccount('faktura')
  state().chooseAccount('ordre')
  await loaded()
  expect(state().items).toEqual([])
  state().show('solbakken', 'tickets')
  state().chooseScope('closed')
  state().chooseScope('open')
  leave()
  await loaded()
  expect([state().items.length, new Set(state().items.map(({ status }) => status))]).toEqual([30, new Set(['Venter på oss'])])
  void state().refresh()
  await chat.getState().adoptSession(sessionOf(INGRID))
  expect(state().items).toEqual([])
  await new Promise(done => setTimeout(done, 60))
  expect(state().items).toEqual([])
})

test('a case is text, whatever is written in it', async () => {
  const { loaded, state } = await openCases()
  const trap = '<img src="https://x.example/a" onerror="alert(1)">'
  state().show('solbakken', 'shared')
  await loaded()
  const messages = [{ from_name: 'A', body_text: trap }, { from_email: 'b@x.no', body_html: `<p>Hei${trap}</p><p>B</p>` }]
  office.workspace.faults.add({ path: '/messages', status: 200, body: { messages }, times: 1 })
  state().open(state().items[0]!)
  await eventually(() => expect(state().text).toBe(`A\n${trap}\n\n────────\n\nb@x.no\nHei\n\nB`))
  expect([state().close(), state().close(), state().text]).toEqual([true, false, null])

  office.workspace.faults.add({ path: '/messages', status: 502, times: 1 })
  state().open(state().items[0]!)
  await eventually(() => expect(state().textFailed).toBe(true))
  await state().loadText()
  expect(state()).toMatchObject({ textFailed: false, text: expect.stringContaining('Vilde') })
})

test('chats that were handed over come at once, and more than sixty are a part', async () => {
  const { loaded, state } = await openCases()
  state().show('solbakken', 'webchat')
  await loaded()
  expect(state()).toMatchObject({ hasMore: false, partial: false, items: [{ sender: 'Nettchat' }, {}] })
  const cases = Array.from({ length: 60 }, (_, index) => ({ case_id: `${index % 2 ? 'bot:' : ''}${index}`, escalate: true }))
  office.workspace.faults.add({ path: '/bot-handoffs', status: 200, body: { cases }, times: 1 })
  await state().refresh()
  expect([state().partial, state().items.length, state().items[0]!.title]).toEqual([true, 30, 'Samtale fra nettbutikken'])
})

test('the browser goes on where the app ends', () => {
  const base = 'https://stage.zelto.localhost'
  const link = (...rest: [Parameters<typeof customerServiceWebLink>[2], string?]) => customerServiceWebLink(base, 'a&b', ...rest)
  expect(link('tickets', '7/1')).toBe(`${base}/kundeservice?client=a%26b&scope=company%3Aa%26b&queue=channel_hubspot&ticket=7%2F1`)
  expect(link('shared')).toBe(`${base}/kundeservice?client=a%26b&scope=company%3Aa%26b&queue=channel_email`)
})

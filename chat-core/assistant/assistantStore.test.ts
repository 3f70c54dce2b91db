import { afterEach, beforeEach, expect, test } from 'vitest'
import { createWorkspace, type Workspace } from '../../workspace-server/workspace.ts'
import { memorySessionStorage } from '../api/accounts.ts'
import {
  getAssistantConversation, listAssistantConversations, saveAssistantConversation, type AssistantMessage,
} from '../api/assistant.ts'
import { createChatStore, type ChatStore } from '../chat/chatStore.ts'
import { createWire, INGRID, memoryDatabase, sessionOf, signIn } from '../chat/testing/client.ts'
import { createNoticeStore, type NoticeStore } from '../notices/notices.ts'
import { createChatCache, halfWrittenKey } from '../storage/chatCache.ts'
import { createAssistantStore } from './assistantStore.ts'
import { proposedQuestions } from './messages.ts'
import type { AssistantStore } from './state.ts'

const HANNE = 'hanne.dahl@solbakken.example'

let workspace: Workspace
let wire: ReturnType<typeof createWire>
let chat: ChatStore
let nuvra: AssistantStore
let notices: NoticeStore
beforeEach(async () => {
  workspace = createWorkspace()
  wire = createWire(workspace, INGRID)
  chat = await signIn(workspace, INGRID, { fetch: wire.fetch })
  notices = createNoticeStore()
  nuvra = createAssistantStore(chat, { notices })
  await chat.getState().selectCompany('solbakken')
})
afterEach(() => {
  chat.getState().close()
  workspace.close()
})

const state = () => nuvra.getState()
const told = () => notices.getState().notices.map(({ text }) => text)
const messages = () => state().active?.messages ?? []
const texts = () => messages().map(message => message.text)
const last = () => messages().at(-1)!
/** What the server has of a conversation. */
const stored = async (id: string, company = 'solbakken', store = chat) =>
  (await getAssistantConversation(store.getState().client, company, id)).messages

/** An assistant that says a word and then waits until it is let go on. */
function holdAnswers() {
  let goOn = () => {}
  const held = new Promise<void>(done => {
    goOn = done
  })
  workspace.core.assistant = async function* ({ prompt }) {
    yield { event: 'token', text: `Om ${prompt}: ` }
    await held
    yield { event: 'token', text: 'ja.' }
  }
  return goOn
}

test('a question is answered while somebody reads, kept on the server, and gone on with from another machine', async () => {
  const goOn = holdAnswers()
  const asked = state().send('  brød  ')
  await expect.poll(texts).toEqual(['brød', 'Om brød: '])
  expect(state().streaming).toBe(true)
  // Whoever closes the app now has lost nothing of their own.
  await expect.poll(() => stored(state().active!.id).catch(() => [])).toMatchObject([{ text: 'brød' }])
  goOn()
  await asked
  expect(texts()).toEqual(['brød', 'Om brød: ja.'])
  expect(state().conversations[0]).toMatchObject({ title: 'brød', messages: [] })

  const other = await signIn(workspace, INGRID)
  const elsewhere = createAssistantStore(other)
  await other.getState().selectCompany('solbakken')
  await elsewhere.getState().open(state().active!.id)
  await elsewhere.getState().send('boller')
  expect(elsewhere.getState().active?.messages.map(message => message.text))
    .toEqual(['brød', 'Om brød: ja.', 'boller', 'Om boller: ja.'])
  other.getState().close()

  // Whoever comes back to the first machine doesn't write over it.
  await state().renew()
  await state().send('kaker')
  expect(await stored(state().active!.id)).toHaveLength(6)
})

test('what is asked, pressed and deleted on another device meanwhile counts', async () => {
  await state().send('Minn om en ubetalt faktura')
  const { id } = state().active!
  const { id: answer, operations } = last()
  const [{ id: operation }] = operations as [{ id: string }]

  const other = await signIn(workspace, INGRID)
  const phone = createAssistantStore(other).getState
  await other.getState().selectCompany('solbakken')
  await phone().open(id)
  await phone().pressOperation(answer, operation, 'run')
  await phone().send('Følg opp en ordre')
  const { id: proposed } = phone().active!.messages.at(-1)!

  await state().pressOperation(answer, operation, 'run')
  expect(messages()[1]!.operationOutcomes?.[operation]).toMatchObject({ state: 'done' })
  await phone().applyProposal(proposed)
  await state().applyProposal(proposed)
  expect([messages()[3]?.applied, wire.count('/run'), wire.count('/apply')]).toEqual([true, 0, 0])
  await state().send('kaker')
  expect(texts().filter((_, index) => index % 2 === 0)).toEqual(['Minn om en ubetalt faktura', 'Følg opp en ordre', 'kaker'])
  expect((await stored(id)).map(({ text }) => text)).toEqual(texts())

  // A device that knows nothing of the others writes over them.
  const { client } = other.getState()
  await saveAssistantConversation(client, 'solbakken', { ...state().active!, messages: messages().slice(0, 2) })
  await state().renew()
  expect([messages().length, (await stored(id)).length]).toEqual([6, 6])

  const goOn = holdAnswers()
  const asked = state().send('brød')
  await expect.poll(() => stored(id)).toHaveLength(7)
  await phone().remove(id)
  goOn()
  await asked
  expect(state().error).toContain('slettet på en annen enhet')
  expect(last().text).toBe('Om brød: ja.')
  await state().refresh()
  expect(state().conversations.some(row => row.id === id)).toBe(false)
  other.getState().close()
})

test('an answer that is stopped, or left for another conversation, is kept as far as it came', async () => {
  holdAnswers()
  void state().send('A')
  await expect.poll(texts).toEqual(['A', 'Om A: '])
  const { id } = state().active!
  state().startNew()
  expect(texts()).toEqual([])
  expect(state().conversations[0]?.id).toBe(id)
  // At once, and again when the server has it.
  await state().open(id)
  expect(last()).toMatchObject({ text: 'Om A: ', stopped: true })
  await expect.poll(() => stored(id)).toMatchObject([{ text: 'A' }, { text: 'Om A: ', stopped: true }])
})

test('nothing can be asked in a conversation before its messages are here', async () => {
  workspace.faults.add({ path: '/conversations/eksempel-purring', status: 500, times: 1 })
  await state().refresh()
  await state().open('eksempel-purring')
  expect(state()).toMatchObject({ history: 'failed', error: 'Kunne ikke åpne samtalen. Prøv igjen.' })
  await state().send('Og så?')
  state().appendVoice([{ id: 'x', role: 'user', text: 'Hallo' }])
  await state().persist()
  expect(state().draft).toBe('Og så?')
  expect(await stored('eksempel-purring')).toHaveLength(2)
  await state().open('eksempel-purring')
  await state().send(state().draft)
  expect(await stored('eksempel-purring')).toHaveLength(4)
  expect(state().error).toBeNull()
})

test('a change is made once, and its result reaches its own message, whatever was opened meanwhile', async () => {
  await state().send('Følg opp en ordre')
  const proposed = last()
  const { id } = state().active!
  workspace.faults.add({ path: '/assistant/apply', status: 500, times: 1, body: { error: 'Ikke nå.' } })
  await state().applyProposal(proposed.id)
  expect(last()).toMatchObject({ error: 'Ikke nå.', changeFailed: true })
  workspace.faults.add({ path: '/assistant/apply', cut: true, times: 1 })
  await state().applyProposal(proposed.id)
  expect(last().error).toContain('kan være gjort likevel')

  workspace.faults.add({ path: '/assistant/apply', delay: 100 })
  const applied = state().applyProposal(proposed.id)
  state().startNew()
  await state().open(id)
  expect(state().applyingId).toBe(proposed.id)
  void state().applyProposal(proposed.id)
  state().close()
  await applied
  const [, answer] = (await stored(id)) as [AssistantMessage, AssistantMessage]
  expect(answer).toMatchObject({ applied: true })
  expect(answer.error).toBeUndefined()

  notices.getState().clear()
  workspace.faults.clear()
  workspace.faults.add({ path: '/assistant/apply', delay: 30, status: 500, times: 1, body: { error: 'Ikke nå.' } })
  await state().send('Følg opp en ordre')
  const failed = { thread: state().active!.id, answer: last().id }
  const failing = state().applyProposal(failed.answer)
  state().startNew()
  await failing
  expect(told()).toEqual([expect.stringMatching(/^Nuvra, «.+»: Ikke nå\.$/)])
  await state().open(failed.thread)
  await state().dismissProposal(failed.answer)
  expect(told()).toEqual([])
  await state().open(id)

  // The next answer knows it.
  await state().send('Følg opp en ordre')
  const day = ({ diff }: AssistantMessage, when: 'before' | 'after') => (diff as Record<typeof when, string>[])[0]![when]
  expect(day(last(), 'before')).toBe(day(proposed, 'after'))
})

test('an operation runs once, with the rights of whoever presses', async () => {
  const press = async (store: AssistantStore, action: 'run' | 'reject' = 'run') => {
    await store.getState().send('Minn om en ubetalt faktura')
    const message = store.getState().active!.messages.at(-1)!
    const { id } = message.operations![0] as { id: string }
    await store.getState().pressOperation(message.id, id, action)
    return Object.values(store.getState().active!.messages.at(-1)!.operationOutcomes!)[0]
  }
  expect(await press(nuvra, 'reject')).toEqual({ state: 'rejected' })
  workspace.faults.add({ path: '/run', cut: true, times: 1 })
  expect(await press(nuvra)).toEqual({ state: 'error', text: expect.stringContaining('kan være gjort likevel') })
  const message = last()
  await state().pressOperation(message.id, (message.operations![0] as { id: string }).id, 'run')
  const reminders = () => workspace.core.db.all('SELECT 1 FROM messages WHERE body LIKE ?', 'Husk å purre%')
  expect(reminders()).toHaveLength(1)

  for (const [email, status] of [[HANNE, 200], ['emil.strand@solbakken.example', 403]] as const) {
    const other = await signIn(workspace, email)
    const store = createAssistantStore(other)
    await other.getState().selectCompany('solbakken')
    expect(await press(store)).toMatchObject({ state: 'done', status, ok: status < 300 })
    other.getState().close()
  }
  expect(reminders()).toHaveLength(2)
})

test('what could not be saved is shown again, and saved after the next one', async () => {
  workspace.faults.add({ path: '/assistant/conversations/', method: 'PUT', status: 503, times: 2 })
  await state().send('A')
  expect(state().error).toBe('Samtalen kunne ikke lagres. Historikken er fortsatt her.')
  const { id } = state().active!
  state().startNew()
  // The list is read before the second try, and its answer comes after it.
  workspace.faults.add({ path: id, method: 'PUT', delay: 50, times: 1 })
  const letGo = await wire.hold('/assistant/conversations', () => state().send('B'))
  await expect.poll(() => stored(id).catch(() => [])).toHaveLength(2)
  await letGo()
  expect(state().conversations.map(row => row.title).slice(0, 2)).toEqual(['B', 'A'])
  await state().open(id)
  expect(texts()[0]).toBe('A')
})

test('a question that could not be saved stands in the field after a restart', async () => {
  const cache = createChatCache(memoryDatabase())
  const start = () => createAssistantStore(chat, { cache })
  const written = () => cache.chatCacheFor(chat.getState().session)!.get(halfWrittenKey('nuvra'))
  nuvra = start()
  await state().send('A')
  const { id } = state().active!
  workspace.faults.add({ path: '/assistant/conversations/', method: 'PUT', status: 503 })
  await state().send('B')
  state().setDraft('og så')
  state().startNew()
  await state().send('C')
  await expect.poll(written).toEqual({ solbakken: { [id]: 'B\nog så', '': 'C' } })

  nuvra = start()
  await expect.poll(() => state().draft).toBe('C')
  workspace.faults.clear()
  await state().open(id)
  expect([texts().length, state().draft]).toEqual([2, 'B\nog så'])
  state().setDraft('')
  await state().send('B')
  await expect.poll(written).toEqual({ solbakken: { '': 'C' } })
})

test('what a colleague has shared can be read, and nothing of it is saved or asked', async () => {
  await state().refresh()
  expect(state().conversations.find(row => row.sharedBy)).toMatchObject({ title: 'Hotellavtalen', sharedBy: 'Marte Lien' })
  await state().open('eksempel-hotellavtalen')
  await state().send('Hei')
  await state().retry()
  await state().dismissProposal(last().id)
  expect(state().active).toMatchObject({ readOnly: true, messages: [{}, {}] })
  expect(state().error).toBeNull()
})

test.each([
  ['a status', { status: 502 }, 'Nuvra svarte 502 (fetch, etter 0 s)'],
  ['a broken connection', { cut: true }, 'Forbindelsen ble brutt etter 0 s (fetch)'],
])('an answer that fails with %s can be asked for again', async (_, fault, error) => {
  workspace.faults.add({ path: '/backend/api/assistant', method: 'POST', times: 1, ...fault })
  await state().send('Hei')
  expect(last()).toMatchObject({ error, text: '' })
  await state().retry()
  expect(messages()).toHaveLength(2)
  expect(last().error).toBeUndefined()
  expect(last().text).toContain('Hei')
})

test('nothing of one company or account shows in another, and half a question waits where it was written', async () => {
  holdAnswers()
  void state().send('hemmelig')
  await expect.poll(texts).toEqual(['hemmelig', 'Om hemmelig: '])
  const { id } = state().active!
  state().setDraft('og så')
  await chat.getState().selectCompany('fjordfrakt')
  expect(state()).toMatchObject({ active: null, draft: '', conversations: [], sessionIds: {}, streaming: false })
  state().startNew()
  state().setDraft('ruter')
  await state().refresh()
  expect(state().conversations.map(row => row.title)).toEqual(['Hvem kjører havna i morgen?'])

  await chat.getState().adoptSession({ ...chat.getState().session!, me: HANNE, company: 'solbakken' })
  expect(state()).toMatchObject({ active: null, draft: '' })
  await chat.getState().switchAccount(0)
  await chat.getState().selectCompany('fjordfrakt')
  expect(state().draft).toBe('ruter')
  await chat.getState().selectCompany('solbakken')
  await state().open(id)
  expect(state().draft).toBe('og så')
  expect(last()).toMatchObject({ text: 'Om hemmelig: ', stopped: true })
})

test('a proposed question stands below what is half written, and gives way to the next one', () => {
  const [today, order] = proposedQuestions
  const begin = (question: string) => {
    state().close()
    state().startNew(question)
    return state().draft
  }
  expect([begin(today), begin(order)]).toEqual([today, order])
  state().setDraft('Hvor mye mel har vi?\n')
  expect(begin(today)).toBe(`Hvor mye mel har vi?\n${today}`)
  expect(begin(order)).toBe(`Hvor mye mel har vi?\n${order}`)
  // Whoever has gone on with it has made it their own.
  state().setDraft(`${order} til Fjordfrakt`)
  expect(begin(today)).toBe(`${order} til Fjordfrakt\n${today}`)
})

test('a page that tells of itself while an answer is cut off has the last word', async () => {
  holdAnswers()
  state().setContext({ client: 'solbakken' })
  void state().send('hemmelig')
  await expect.poll(texts).toEqual(['hemmelig', 'Om hemmelig: '])
  // The context follows whatever changes, also in the middle of a change.
  const stop = nuvra.subscribe(({ context }) => {
    const client = chat.getState().company
    if (context.client !== client) state().setContext({ client })
  })
  await chat.getState().adoptSession({ ...chat.getState().session!, me: 'tariq.hussain@fjordfrakt.example', company: 'fjordfrakt' })
  stop()
  expect(chat.getState().error).toBeNull()
  expect(state()).toMatchObject({ active: null, streaming: false, context: { client: 'fjordfrakt' } })
})

test('what is said in a call is taken up once, and what is deleted stays away', async () => {
  const line = (id: string, role: 'user' | 'assistant' | 'app', text: string) => ({ id, role, text })
  state().appendVoice([line('1', 'user', 'Hva med'), line('2', 'app', 'Kobler til')])
  state().appendVoice([line('1', 'user', 'Hva med brødet?'), line('3', 'assistant', 'Det er ferdig.')])
  expect(state().active).toMatchObject({ title: 'Hva med', messages: [{ id: '1', text: 'Hva med brødet?' }, { id: '3' }] })
  const { id } = state().active!
  void state().persist()
  await state().remove(id)
  expect(state().active).toBeNull()
  await state().refresh()
  const isListed = (one: string) => state().conversations.some(row => row.id === one)
  expect([isListed(id), isListed('eksempel-purring')]).toEqual([false, true])

  const letGo = await wire.hold('/assistant/conversations', () => state().refresh())
  await state().remove('eksempel-purring')
  await letGo()
  expect(isListed('eksempel-purring')).toBe(false)
  workspace.faults.add({ path: 'eksempel-julebakst', method: 'DELETE', delay: 50 })
  const removed = state().remove('eksempel-julebakst')
  await state().refresh()
  await removed
  expect(isListed('eksempel-julebakst')).toBe(false)
})

test('without a company a question goes back into the field', async () => {
  await chat.getState().selectCompany('')
  await state().send('Hei')
  expect(state()).toMatchObject({ draft: 'Hei', error: 'Velg et selskap før du spør Nuvra.', active: null })
})

test('pictures are saved and come back the same; a lapsed login is noticed', async () => {
  const image = 'A'.repeat(2_000_000)
  workspace.core.assistant = () => Array.from({ length: 10 }, () => ({ event: 'image', data: image }))
  await state().send('Ti bilder')
  expect(last().images).toHaveLength(10)
  expect(await stored(state().active!.id)).toEqual(JSON.parse(JSON.stringify(messages())))
  const rows = await listAssistantConversations(chat.getState().client, 'solbakken')
  expect(rows[0]?.messages).toEqual([])

  const wire = createWire(workspace, INGRID)
  const lapsed = await signIn(workspace, INGRID, { fetch: wire.fetch })
  const store = createAssistantStore(lapsed)
  await lapsed.getState().selectCompany('solbakken')
  const refusals: string[] = []
  lapsed.getState().client.setUnauthorizedHandler(({ path }) => refusals.push(path))
  workspace.faults.add({ path: '/backend/api/assistant', method: 'POST', status: 401, times: 1 })
  await store.getState().send('Hei')
  expect(refusals).toEqual(['/backend/api/assistant'])
  lapsed.getState().close()
})

test('what is begun while a new account still loads its conversations stays on the screen', async () => {
  const { fetch } = createWire(workspace, INGRID)
  const companies = new Set<string>()
  const fresh = createChatStore({
    fetch(url, init) {
      if (url.includes('/conversations?company=')) {
        nuvra.getState().startNew()
        nuvra.getState().setDraft('Når kommer melet?')
      }
      return fetch(url, init)
    },
  })
  fresh.subscribe(({ company }) => void companies.add(company))
  nuvra = createAssistantStore(fresh)
  await fresh.getState().attach(memorySessionStorage())
  await fresh.getState().adoptSession(sessionOf(INGRID))
  fresh.getState().close()
  expect(state()).toMatchObject({ active: { messages: [] }, draft: 'Når kommer melet?' })
  expect([...companies]).toEqual(['', 'solbakken'])
})

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { accountId } from '../../common/account.ts'
import { createWorkspace, type Workspace } from '../../workspace-server/workspace.ts'
import type { Conversation, Participant } from '../api/types.ts'
import type { ChatWorld } from '../chat/chatStore.ts'
import { createWire, INGRID, JONAS, memoryDatabase, sessionOf, signIn } from '../chat/testing/client.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { memoryKeyStorage } from './keyFile.ts'
import { createSecureStore } from './store.ts'
import { openDevice } from './testing/device.ts'

let workspace: Workspace
const logged: unknown[] = []
beforeEach(() => {
  workspace = createWorkspace()
  for (const level of ['log', 'info', 'warn', 'error', 'debug'] as const) {
    vi.spyOn(console, level).mockImplementation((...lines) => void logged.push(lines))
  }
})
afterEach(() => {
  vi.restoreAllMocks()
  workspace.close()
})

/** What stays on a person's machine between two starts. */
const newMachine = () => ({ database: memoryDatabase(), keys: memoryKeyStorage() })

/** The whole chat of one page, with its keys. */
async function startChat(me: string, { database, keys }: ReturnType<typeof newMachine>, world: ChatWorld = {}) {
  const secure = createSecureStore()
  const { engine, attach, publish, detach } = secure.getState()
  const cache = createChatCache(database, { secure: engine })
  const chat = await signIn(workspace, me, { secure: engine, cache, ...world })
  await attach(keys, { accountId: accountId(sessionOf(me)), deviceName: 'Mac', platform: 'macos' })
  await publish(chat.getState().client)
  await chat.getState().refreshConversations()
  return {
    chat: chat.getState,
    async quit() {
      chat.getState().close()
      await detach()
    },
  }
}

test('two people chat, and nobody else ever has their words', async () => {
  const entries: string[] = []
  const machine = newMachine()
  const watched = {
    ...machine,
    database: {
      ...machine.database,
      set: async (key: string, value: string) => {
        entries.push(value)
        await machine.database.set(key, value)
      },
    },
  }
  const jonas = await startChat(JONAS, newMachine())
  let ingrid = await startChat(INGRID, watched)
  await ingrid.chat().startDirect(JONAS, undefined, { secure: true })
  await jonas.chat().startDirect(INGRID, undefined, { secure: true })
  const ref = ingrid.chat().activeId!

  await ingrid.chat().send('Kråkebolle er kodeordet')
  await vi.waitFor(() => expect(jonas.chat().thread?.messages.at(-1)?.body).toBe('Kråkebolle er kodeordet'))
  await jonas.chat().send('Kråkebolle, ja')
  await vi.waitFor(() => expect(ingrid.chat().thread?.messages.map(message => message.body)).toContain('Kråkebolle, ja'))
  ingrid.chat().saveDraft(ref, 'En kladd om kråkebolle')

  // One the server refuses, one that finds no network, and then the page is closed.
  workspace.faults.add({ path: '/messages', method: 'POST', status: 403, times: 1 })
  await ingrid.chat().send('Avvist kråkebolle')
  workspace.faults.add({ path: '/messages', method: 'POST', status: 503 })
  await ingrid.chat().send('Kråkebolle venter')
  await new Promise(resolve => setTimeout(resolve, 50))
  await ingrid.quit()
  workspace.faults.clear()
  ingrid = await startChat(INGRID, watched)
  await ingrid.chat().openConversation(ref)
  await ingrid.chat().flushOutbox()
  await vi.waitFor(() => expect(jonas.chat().thread?.messages.at(-1)?.body).toBe('Kråkebolle venter'))
  expect(ingrid.chat().pending).toMatchObject([{ body: 'Avvist kråkebolle', failed: true }])
  await ingrid.chat().retry(ingrid.chat().pending[0]!.clientToken)
  await vi.waitFor(() => expect(jonas.chat().thread?.messages.at(-1)?.body).toBe('Avvist kråkebolle'))
  // The lists of both follow a moment after the message.
  const shownTo = ({ chat }: typeof ingrid) => chat().conversations.find(row => row.conversation_id === ref)?.last_message_preview
  await vi.waitFor(() => expect([ingrid, jonas].map(shownTo)).toEqual(['Avvist kråkebolle', 'Avvist kråkebolle']), 30_000)
  await ingrid.chat().deleteMessage(ref, ingrid.chat().thread!.messages.at(-1)!.message_seq)
  await vi.waitFor(() => expect(jonas.chat().thread?.messages.at(-1)?.deleted).toBe(true))
  expect(shownTo(jonas)).not.toContain('kråkebolle')

  const { db } = workspace.core
  const tables = db.all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'")
  const stored = tables.map(({ name }) => JSON.stringify(db.all(`SELECT * FROM "${name}"`)))
  expect(stored.join()).toContain('x3dh-dr-v1')
  expect(entries.join()).toContain('x3dh-dr-v1')
  for (const place of [stored, entries, logged]) expect(JSON.stringify(place)).not.toMatch(/kråkebolle/i)
  await Promise.all([ingrid.quit(), jonas.quit()])
})

test('messages wait while the keys can\'t be saved, and their person hears why', async () => {
  await openDevice(workspace, JONAS)
  const { database, keys } = newMachine()
  const notices = createNoticeStore()
  const texts = () => notices.getState().notices.map(({ text }) => text)
  let isFull = false
  const save = (account: string, text: string) => (isFull ? Promise.reject(new Error('no space left')) : keys.save(account, text))
  const ingrid = await startChat(INGRID, { database, keys: { ...keys, save } }, { notices })
  await ingrid.chat().startDirect(JONAS, undefined, { secure: true })
  isFull = true
  await ingrid.chat().send('Kråkebolle')
  expect(texts()).toEqual(['Krypteringsnøklene kunne ikke lagres sikkert på denne maskinen.'])
  expect(ingrid.chat().pending).toMatchObject([{ body: 'Kråkebolle', failed: false }])
  // Whoever has closed the notice isn't told of the same message again.
  notices.getState().clear()
  await ingrid.chat().flushOutbox()
  expect(texts()).toEqual([])
  await ingrid.chat().send('Hallo?')
  expect(texts()).toHaveLength(1)
  isFull = false
  await ingrid.chat().flushOutbox()
  expect([ingrid.chat().pending, texts()]).toEqual([[], []])
  await ingrid.quit()
})

test('a message waits until somebody else there has a device, and its person hears why once', async () => {
  const notices = createNoticeStore()
  const told = () => {
    const texts = notices.getState().notices.map(({ text }) => text)
    notices.getState().clear()
    return texts
  }
  const why = 'Jonas Berg: Meldingen venter. Ingen andre i samtalen har en enhet som kan lese den ennå.'
  const machine = newMachine()
  let ingrid = await startChat(INGRID, machine, { notices })
  // Another device of mine is no reader.
  await openDevice(workspace, INGRID)
  await ingrid.chat().startDirect(JONAS, undefined, { secure: true })
  const ref = ingrid.chat().activeId!
  await ingrid.chat().send('Velkommen')
  expect(told()).toEqual([why])
  await ingrid.chat().flushOutbox()
  expect(told()).toEqual([])
  await ingrid.chat().send('Si fra når du er her')
  expect(told()).toEqual([why])
  await ingrid.quit()
  ingrid = await startChat(INGRID, machine, { notices })
  await ingrid.chat().flushOutbox()
  expect(told()).toEqual([])
  expect(ingrid.chat().pending.map(({ body, failed }) => [body, failed])).toEqual([['Velkommen', false], ['Si fra når du er her', false]])

  const jonas = await openDevice(workspace, JONAS)
  await ingrid.chat().flushOutbox()
  expect([ingrid.chat().pending, told()]).toEqual([[], []])
  expect(await jonas.read(ref)).toEqual(['Velkommen', 'Si fra når du er her'])
  await ingrid.quit()
})

/** The way to a server that answers something else for conversation rows. */
function rowsFrom(me: string, answerRows: (answer: Response, isList: boolean) => Response | Promise<Response>): ChatWorld {
  const { fetch } = createWire(workspace, me)
  return {
    async fetch(url, init) {
      const [, id] = /\/conversations(?:\/([^/]+))?$/.exec(new URL(url).pathname) ?? [null, null]
      const answer = await fetch(url, init)
      return id === null || init.method !== 'GET' ? answer : answerRows(answer, id === undefined)
    },
  }
}

test('a server that leaves a secure conversation out, and lists it as an open one later, gets no text', async () => {
  await openDevice(workspace, JONAS)
  let edit = (rows: Conversation[]) => rows
  const lying = rowsFrom(INGRID, async answer => {
    const { conversation, conversations } = await answer.json()
    return Response.json({ conversation: conversation && edit([conversation])[0], conversations: edit(conversations ?? []) })
  })
  const machine = newMachine()
  let ingrid = await startChat(INGRID, machine, lying)
  await ingrid.chat().startDirect(JONAS, undefined, { secure: true })
  const ref = ingrid.chat().activeId!
  edit = rows => rows.filter(row => row.mode !== 'secure')
  await ingrid.chat().refreshConversations()
  expect(ingrid.chat().conversations.some(row => row.conversation_id === ref)).toBe(false)
  await ingrid.quit()

  edit = rows => rows.map(row => ({ ...row, mode: null }))
  ingrid = await startChat(INGRID, machine, lying)
  await ingrid.chat().openConversation(ref)
  await ingrid.chat().send('Kråkebolle')
  expect(ingrid.chat().thread!.messages.at(-1)).toMatchObject({ body: 'Kråkebolle', secure: true })
  await ingrid.quit()
})

test('nothing goes out while a third person is listed in a direct conversation, and its person hears why', async () => {
  await openDevice(workspace, JONAS)
  let others: Participant[] = []
  const lying = rowsFrom(INGRID, async answer => {
    const { conversation, conversations = [] } = await answer.json()
    const edit = (row: Conversation) => ({ ...row, participants: [...(row.participants ?? []), ...others] })
    return Response.json({ conversation: conversation && edit(conversation), conversations: conversations.map(edit) })
  })
  const notices = createNoticeStore()
  const ingrid = await startChat(INGRID, newMachine(), { ...lying, notices })
  await ingrid.chat().startDirect(JONAS, undefined, { secure: true })
  others = [{ member_email: 'silje.moen@solbakken.example' }]
  await ingrid.chat().refreshConversations()
  await ingrid.chat().send('Kråkebolle')
  expect(ingrid.chat().pending).toMatchObject([{ body: 'Kråkebolle', failed: true }])
  expect(notices.getState().notices).toMatchObject([{ text: expect.stringContaining('«Jonas Berg» er ikke sendt') }])

  others = []
  await ingrid.chat().retry(ingrid.chat().pending[0]!.clientToken)
  expect([ingrid.chat().pending, notices.getState().notices]).toEqual([[], []])
  expect(ingrid.chat().thread!.messages.at(-1)?.body).toBe('Kråkebolle')
  await ingrid.quit()
})

test.each([['a secure', true], ['an open', false]])(
  'what is written in %s conversation while its row is missing lies sealed, and goes when the row is back',
  async (_, secure) => {
    await openDevice(workspace, JONAS)
    const entries: string[] = []
    const { database, keys } = newMachine()
    const machine = {
      keys,
      database: { ...database, set: (key: string, value: string) => (entries.push(value), database.set(key, value)) },
    }
    let isShut = false
    const world = rowsFrom(INGRID, (answer, isList) => {
      if (!isShut) return answer
      return isList ? Response.json({ conversations: [] }) : new Response('{}', { status: 503 })
    })
    let ingrid = await startChat(INGRID, machine, world)
    await ingrid.chat().startDirect(JONAS, undefined, { secure })
    const ref = ingrid.chat().activeId!
    isShut = true
    await ingrid.chat().refreshConversations()
    await ingrid.chat().send('Kråkebolle')
    expect(ingrid.chat().pending).toMatchObject([{ body: 'Kråkebolle', failed: false }])
    await ingrid.quit()
    expect(entries.join()).not.toContain('Kråkebolle')

    isShut = false
    ingrid = await startChat(INGRID, machine, world)
    await ingrid.chat().openConversation(ref)
    await vi.waitFor(() => expect(ingrid.chat().thread!.messages.at(-1)?.body).toBe('Kråkebolle'))
    expect(ingrid.chat().thread!.messages.at(-1)?.secure ?? false).toBe(secure)
    await ingrid.quit()
  },
)

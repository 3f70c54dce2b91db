import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { accountId } from '../../common/account.ts'
import { createWorkspace, type Workspace } from '../../workspace-server/workspace.ts'
import { INGRID, JONAS, memoryDatabase, sessionOf, signIn } from '../chat/testing/client.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { memoryKeyStorage } from './keyFile.ts'
import { createSecureStore } from './store.ts'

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
async function startChat(me: string, { database, keys }: ReturnType<typeof newMachine>) {
  const secure = createSecureStore()
  const { engine, attach, publish, detach } = secure.getState()
  const chat = await signIn(workspace, me, { secure: engine, cache: createChatCache(database, { secure: engine }) })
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
  expect(ingrid.chat().conversations.find(row => row.conversation_id === ref)?.last_message_preview).toBe(
    'Avvist kråkebolle',
  )

  const shownToJonas = () => jonas.chat().conversations.find(row => row.conversation_id === ref)?.last_message_preview
  await vi.waitFor(() => expect(shownToJonas()).toBe('Avvist kråkebolle'))
  await ingrid.chat().deleteMessage(ingrid.chat().thread!.messages.at(-1)!.message_seq)
  await vi.waitFor(() => expect(jonas.chat().thread?.messages.at(-1)?.deleted).toBe(true))
  expect(shownToJonas()).not.toContain('kråkebolle')

  const { db } = workspace.core
  const tables = db.all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'")
  const stored = tables.map(({ name }) => JSON.stringify(db.all(`SELECT * FROM "${name}"`)))
  expect(stored.join()).toContain('x3dh-dr-v1')
  expect(entries.join()).toContain('x3dh-dr-v1')
  for (const place of [stored, entries, logged]) expect(JSON.stringify(place)).not.toMatch(/kråkebolle/i)
  await Promise.all([ingrid.quit(), jonas.quit()])
})

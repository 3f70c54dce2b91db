import { expect, test, vi } from 'vitest'
import { LOGIN_UNCONFIRMED } from '../../common/bridge.ts'
import { createSignInTransport } from '../../workspace-server/testing/transport.ts'
import { memorySessionStorage } from '../api/accounts.ts'
import type { SavedSession, SessionStorage } from '../api/types.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { createChatStore, type ChatStore } from './chatStore.ts'
import { createWire, directWith, INGRID, JONAS, memoryDatabase, sessionOf } from './testing/client.ts'
import { eventually, withWorkspace } from './testing/office.ts'

const office = withWorkspace()
const people = (chat: ChatStore) => chat.getState().accounts.map(account => account.me)
const saved = async (chat: ChatStore) => (await chat.getState().storage!.load()) as SavedSession | null

/** Both are signed in, each with a cookie of their own, and Ingrid's account is open. */
async function signInBoth() {
  const { workspace } = office
  const session = (me: string) => ({ ...sessionOf(me), cookie: workspace.signIn(me) })
  const cache = createChatCache(memoryDatabase())
  const notices = createNoticeStore()
  const chat = await office.signIn(JONAS, { cache, notices, fetch: createSignInTransport(workspace) }, session(JONAS))
  await chat.getState().adoptSession(session(INGRID))
  return { chat, cache, notices, session }
}

test('each account has its own rows, and signing in again takes its old place', async () => {
  const { chat, session } = await signInBoth()
  expect(people(chat)).toEqual([JONAS, INGRID])
  const { conversations } = chat.getState()
  await chat.getState().switchAccount(0)
  expect(chat.getState()).toMatchObject({ me: JONAS, activeAccount: 0 })
  expect(chat.getState().conversations).not.toEqual(conversations)
  await chat.getState().adoptSession(session(INGRID))
  expect(people(chat)).toEqual([JONAS, INGRID])
  await chat.getState().refreshAccountBadges()
  expect(chat.getState().accountUnread.every(count => count > 0)).toBe(true)

  await chat.getState().signOut()
  expect(chat.getState()).toMatchObject({ me: JONAS, status: 'ready' })
  await chat.getState().signOut()
  expect(chat.getState()).toMatchObject({ session: null, status: 'signed-out', conversations: [] })
  expect(await saved(chat)).toBeNull()
})

test('what was told of an account\'s customers is off the screen once somebody has signed out', async () => {
  const { chat, notices } = await signInBoth()
  notices.getState().tell({ place: 'a', about: 'Kafé Måken', text: 'Ikke sperret.', tone: 'error' })
  await chat.getState().signOut()
  expect(notices.getState().notices).toEqual([])
})

test('a switch that can\'t be saved changes nothing, and one to a lapsed login leads to the sign-in', async () => {
  const { chat, session } = await signInBoth()
  const storage = chat.getState().storage!
  const failWith = (text: string): SessionStorage => ({ ...storage, save: () => Promise.reject(new Error(text)) })
  chat.setState({ storage: failWith('Ikke lagret.') })
  await expect(chat.getState().switchAccount(0)).rejects.toThrow('Ikke lagret.')
  expect(chat.getState()).toMatchObject({ me: INGRID, activeAccount: 1, adding: false })
  expect((await saved(chat))!.active).toBe(1)

  chat.setState({ storage: failWith(LOGIN_UNCONFIRMED) })
  await expect(chat.getState().switchAccount(0)).rejects.toThrow('Logg inn på nytt')
  expect(chat.getState()).toMatchObject({ me: INGRID, error: null, adding: true, lapsed: { me: JONAS } })
  chat.setState({ storage })
  await chat.getState().adoptSession(session(JONAS))
  expect(chat.getState()).toMatchObject({ me: JONAS, activeAccount: 0, adding: false, lapsed: null })
})

test('an account whose adding is cancelled while it is being saved is forgotten again', async () => {
  const chat = await office.signIn(JONAS)
  const storage = chat.getState().storage!
  const cancelling = async (session: SavedSession) => {
    await storage.save(session)
    chat.getState().cancelAddAccount()
  }
  chat.setState({ storage: { ...storage, save: cancelling } })
  chat.getState().beginAddAccount()
  const { adoption } = chat.getState()
  await chat.getState().adoptSession(sessionOf(INGRID))
  expect(chat.getState()).toMatchObject({ me: JONAS, adoption, adding: false, error: null })
  expect(people(chat)).toEqual([JONAS])
  expect(await saved(chat)).toMatchObject({ accounts: [{ me: JONAS }], active: 0 })

  chat.setState({ storage })
  chat.getState().beginAddAccount()
  await chat.getState().adoptSession(sessionOf(INGRID))
  expect(chat.getState()).toMatchObject({ me: INGRID, activeAccount: 1 })
})

test('a lapsed login is repaired once, and the accounts file keeps the new cookie', async () => {
  const { chat } = await signInBoth()
  const { cookie } = chat.getState().session!
  office.workspace.core.sessions.end(INGRID, 'expired')
  await Promise.all([chat.getState().refreshConversations(), chat.getState().refreshInbox()])
  await eventually(() => expect(chat.getState().session!.cookie).not.toBe(cookie))
  await chat.getState().selectCompany('fjordfrakt')
  await chat.getState().refreshConversations()
  expect(chat.getState()).toMatchObject({ me: INGRID, error: null, company: 'fjordfrakt' })
  expect((await saved(chat))!.accounts[1]).toMatchObject({
    cookie: chat.getState().session!.cookie,
    company: 'fjordfrakt',
  })
})

test('what was refused while a login had run out is asked for once that is renewed, also at the first sign-in', async () => {
  const wire = createWire(office.workspace, INGRID)
  let isLapsed = true
  const chat = createChatStore({
    async fetch(url, init) {
      if (!url.includes('/api/app-login/refresh')) {
        return isLapsed ? Response.json({ error: 'Du er logget ut.' }, { status: 401 }) : wire.fetch(url, init)
      }
      isLapsed = false
      return Response.json({ alive: true })
    },
  })
  const storage = memorySessionStorage()
  const save = vi.spyOn(storage, 'save')
  await chat.getState().attach(storage)
  await chat.getState().adoptSession(sessionOf(INGRID))
  await eventually(() => expect(chat.getState().company).toBe('solbakken'))
  expect(new Set(chat.getState().conversations.map(row => row.company_slug))).toContain('solbakken')
  // For the account and for its company. Each save restarts the linked folder.
  await eventually(() => expect(save).toHaveBeenCalledTimes(2))
  chat.getState().close()
})

test.each([
  ['expired', 1],
  ['revoked', 0],
])('an %s login ends its own account alone, also after a switch', async (reason, keptMessages) => {
  const { chat, cache } = await signInBoth()
  const { session } = chat.getState()
  await chat.getState().openConversation(directWith(chat, JONAS))
  const { faults } = office.workspace
  faults.add({ path: '/messages', method: 'POST', status: 503 })
  await chat.getState().send('ikke sendt ennå')
  faults.add({ path: '/api/app-login/refresh', delay: 40, status: 401, body: { reason }, times: 1 })
  const recovery = chat.getState().recoverSession({ path: '', reason: '' })
  await chat.getState().switchAccount(0)
  await recovery
  expect(people(chat)).toEqual([JONAS])
  expect(chat.getState()).toMatchObject({ me: JONAS, activeAccount: 0, status: 'ready' })
  expect(chat.getState().conversations.length).toBeGreaterThan(0)
  expect(await cache.loadOutbox(session)).toHaveLength(keptMessages)
})

test.each([
  ['revoked', 401, { reason: 'revoked' }],
  ['repaired', 200, { token: 'older', cookieName: 'authjs.session-token' }],
])('a late answer that a login is %s leaves a newer one of the same account alone', async (_, status, body) => {
  const { chat, cache, notices, session } = await signInBoth()
  await chat.getState().openConversation(directWith(chat, JONAS))
  const { faults } = office.workspace
  faults.add({ path: '/messages', method: 'POST', status: 503 })
  await chat.getState().send('ikke sendt ennå')
  faults.add({ path: '/api/app-login/refresh', delay: 40, status, body, times: 1 })
  const recovery = chat.getState().recoverSession({ path: '', reason: '' })
  const newer = { ...session(INGRID), createdAt: '2026-01-02T00:00:00.000Z' }
  await Promise.all([chat.getState().adoptSession(newer), recovery])
  expect(chat.getState()).toMatchObject({ me: INGRID, session: { cookie: newer.cookie }, activeAccount: 1 })
  expect((await saved(chat))!.accounts[1]).toMatchObject({ cookie: newer.cookie })
  expect(await cache.loadOutbox(newer)).toHaveLength(1)
  expect(notices.getState().notices).toEqual([])
})

test('several refusals of a revoked account sign only that one out, and the person is told', async () => {
  const { chat, notices, session } = await signInBoth()
  office.workspace.core.sessions.end(INGRID, 'revoked')
  const { refreshInbox, refreshCompanies, refreshConversations } = chat.getState()
  await Promise.all([refreshInbox(), refreshCompanies(), refreshConversations()])
  await eventually(() => expect(chat.getState()).toMatchObject({ me: JONAS, status: 'ready' }))
  expect(people(chat)).toEqual([JONAS])
  expect(notices.getState().notices.map(notice => notice.text)).toEqual([
    `${INGRID} er logget ut. Logg inn igjen for å bruke kontoen.`,
  ])
  await chat.getState().adoptSession(session(INGRID))
  expect(notices.getState().notices).toEqual([])
})

test('without saved accounts nothing is asked of the server', async () => {
  const wire = createWire(office.workspace, JONAS)
  const chat = createChatStore({ fetch: wire.fetch })
  await chat.getState().attach(memorySessionStorage())
  expect(chat.getState().status).toBe('signed-out')
  expect(wire.calls).toEqual([])
})

import { expect, test, vi } from 'vitest'
import { parseRef } from '../api/refs.ts'
import { isSecureEnvelope } from '../secure/envelope.ts'
import { noSecureEngine, withoutKeys, type SecureAccount, type SecureEngine } from '../secure/engine.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createChatCache, type ChatCache } from '../storage/chatCache.ts'
import { createChatStore, type ChatStore } from './chatStore.ts'
import { bodies, createWire, directWith, INGRID, JONAS, memoryDatabase } from './testing/client.ts'
import { fastClock } from './testing/clock.ts'
import { eventually, withWorkspace } from './testing/office.ts'

const office = withWorkspace()
const POST = 'POST /api/team-chat/conversations'
/** What somebody hears who is elsewhere. */
function listen() {
  const notices = createNoticeStore()
  return { notices, told: () => notices.getState().notices.map(({ text }) => text) }
}
const waiting = (chat: ChatStore) => chat.getState().pending.map(entry => entry.body)

test('messages written without a network survive a restart and arrive once, in order', async () => {
  const cache = createChatCache(memoryDatabase())
  const wire = createWire(office.workspace, INGRID)
  const first = await office.signIn(INGRID, { cache, fetch: wire.fetch })
  const ref = directWith(first, JONAS)
  await first.getState().openConversation(ref)
  // The server stores the first one, but its answer gets lost.
  office.workspace.faults.add({ path: '/messages', method: 'POST', cut: true, times: 1 })
  await first.getState().send('en')
  wire.isDown = true
  await first.getState().send('to')
  await first.getState().send('tre')
  expect(first.getState().offline).toBe(true)
  const tokens = first.getState().pending.map(entry => entry.clientToken)
  await eventually(async () => expect(await cache.loadOutbox(first.getState().session)).toHaveLength(tokens.length))
  first.getState().close()

  // What is written before the cache has been read joins the older ones.
  const second = await office.signIn(INGRID, { cache })
  await second.getState().openConversation(ref)
  await second.getState().send('fire')
  await eventually(() => expect(waiting(second)).toEqual([]))
  const arrived = second.getState().thread!.messages.slice(-4)
  expect(arrived.map(message => message.body)).toEqual(['en', 'to', 'tre', 'fire'])
  expect(arrived.map(message => message.client_token).slice(-1 - tokens.length, -1)).toEqual(tokens)
})

test('what is written before the cached outbox was read joins it, behind the older ones', async () => {
  const cache = createChatCache(memoryDatabase())
  const wire = createWire(office.workspace, INGRID)
  const first = await office.signIn(INGRID, { cache, fetch: wire.fetch })
  const ref = directWith(first, JONAS)
  await first.getState().openConversation(ref)
  wire.isDown = true
  await first.getState().send('gammel')
  const { session, pending } = first.getState()
  first.getState().close()

  let read = () => {}
  const isRead = new Promise<void>(resolve => (read = resolve))
  const slow: ChatCache = { ...cache, loadOutbox: one => isRead.then(() => cache.loadOutbox(one)) }
  const second = createChatStore({ cache: slow, fetch: createWire(office.workspace, INGRID).fetch })
  const opening = second.getState().adoptSession(session!)
  await eventually(() => expect(second.getState().status).toBe('ready'))
  second.setState({ activeId: ref })
  const sending = second.getState().send('ny')
  expect(await cache.loadOutbox(session)).toEqual(pending)
  read()
  await Promise.all([opening, sending])
  const { core } = office.workspace
  const { messages } = core.messages.page(core.conversations.seat(INGRID, 'direct', parseRef(ref).id), { limit: 2 })
  expect(messages.map(message => message.body)).toEqual(['gammel', 'ny'])
  second.getState().close()
})

test('a refusal fails one message and lets the next go, a limit holds both back', async () => {
  const { notices, told } = listen()
  const ingrid = await office.signIn(INGRID, { notices })
  await ingrid.getState().openConversation(directWith(ingrid, JONAS))
  const { faults } = office.workspace
  faults.add({ path: '/messages', method: 'POST', status: 403, times: 1 })
  await Promise.all([ingrid.getState().send('avvist'), ingrid.getState().send('sendt')])
  expect(bodies(ingrid).at(-1)).toBe('sendt')
  expect(ingrid.getState().pending).toMatchObject([{ body: 'avvist', failed: true }])
  expect(told()).toEqual(['Jonas Berg: En melding ble ikke sendt.'])
  await ingrid.getState().retry(ingrid.getState().pending[0]!.clientToken)
  expect(bodies(ingrid).at(-1)).toBe('avvist')
  faults.add({ path: '/messages', method: 'POST', status: 403, times: 1 })
  expect(told()).toEqual([])
  await ingrid.getState().send('gitt opp')
  ingrid.getState().discard(ingrid.getState().pending[0]!.clientToken)
  expect([waiting(ingrid), told()]).toEqual([[], []])

  const limit = { path: '/messages', method: 'POST', status: 429, headers: { 'retry-after': '60' } }
  faults.add(limit)
  await Promise.all([ingrid.getState().send('a'), ingrid.getState().send('b')])
  expect(ingrid.getState().pending).toMatchObject([{ body: 'a', failed: false }, { body: 'b', failed: false }])
  expect(ingrid.getState().client.gate.isRateLimited()).toBe(true)
  faults.clear()
  // Background refreshes stay away meanwhile, but what the person starts is tried.
  await ingrid.getState().send('c')
  await eventually(() => expect(waiting(ingrid)).toEqual([]))
})

test.each([
  ['{}', 200, '{}'],
  ['a message that is none', 200, '{"message":{}}'],
  ['nothing', 200, ''],
  ['204', 204, null],
  ['plain text', 200, 'OK'],
])('an answer of %s is none: the message goes again, and arrives once', async (_, status, body) => {
  const wire = createWire(office.workspace, INGRID)
  let isOdd = true
  const ingrid = await office.signIn(INGRID, {
    async fetch(url, init) {
      const answer = await wire.fetch(url, init)
      return isOdd && init.method === 'POST' && url.includes('/messages') ? new Response(body, { status }) : answer
    },
  })
  const ref = directWith(ingrid, JONAS)
  await ingrid.getState().openConversation(ref)
  ingrid.getState().stopRealtime()
  await ingrid.getState().send('Kom dette frem?')
  expect(ingrid.getState().pending).toMatchObject([{ body: 'Kom dette frem?', failed: false }])
  isOdd = false
  await ingrid.getState().flushOutbox()
  expect(waiting(ingrid)).toEqual([])
  await ingrid.getState().refreshThread()
  expect(bodies(ingrid).filter(text => text === 'Kom dette frem?')).toHaveLength(1)
})

test('the outbox tries again by itself, and gives up after a day', async () => {
  const clock = fastClock(500)
  const wire = createWire(office.workspace, INGRID)
  const cache = createChatCache(memoryDatabase())
  const { notices, told } = listen()
  const ingrid = await office.signIn(INGRID, { cache, clock, fetch: wire.fetch, notices })
  await ingrid.getState().openConversation(directWith(ingrid, JONAS))
  wire.isDown = true
  await ingrid.getState().send('snart')
  wire.isDown = false
  await eventually(() => expect(bodies(ingrid).at(-1)).toBe('snart'))

  wire.isDown = true
  await ingrid.getState().send('for sent')
  const [entry] = ingrid.getState().pending
  ingrid.setState({ pending: [{ ...entry!, queuedAt: new Date(clock.now() - 86_400_000).toISOString() }] })
  const before = wire.count(POST)
  await ingrid.getState().flushOutbox()
  expect(ingrid.getState().pending).toMatchObject([{ body: 'for sent', failed: true }])
  expect(wire.count(POST)).toBe(before)
  expect(told()).toEqual(['Jonas Berg: En melding ble ikke sendt.'])

  // The next start has nothing new to tell of it.
  const restarted = listen()
  await eventually(async () => expect(await cache.loadOutbox(ingrid.getState().session)).toMatchObject([{ failed: true }]))
  const again = await office.signIn(INGRID, { cache, clock, notices: restarted.notices })
  expect(again.getState().pending).toMatchObject([{ body: 'for sent', failed: true }])
  expect(restarted.told()).toEqual([])
})

test('an account that opens in the meantime neither waits nor loses messages of the other', async () => {
  const cache = createChatCache(memoryDatabase())
  const wire = createWire(office.workspace, INGRID)
  const ingrid = await office.signIn(INGRID, { cache, fetch: wire.fetch })
  await ingrid.getState().openConversation(directWith(ingrid, JONAS))
  wire.isDown = true
  const { session } = ingrid.getState()
  await ingrid.getState().send('venter på nett')
  await ingrid.getState().adoptSession({ ...session!, me: JONAS })
  expect(waiting(ingrid)).toEqual([])
  await ingrid.getState().switchAccount(0)
  expect(waiting(ingrid)).toEqual(['venter på nett'])
})

/** Keys that keep the text of what was sent, and a seal that anybody could open. */
function testEngine(): SecureEngine & { texts: Map<string, string> } {
  const texts = new Map<string, string>()
  const account: SecureAccount = {
    ...withoutKeys,
    ready: true,
    encryptForConversation: async () => ({ ciphertext: { v: 1, alg: 'x3dh-dr-v1', from: 'd', payload: 'p', keys: [] } }),
    decryptMessages: (ref, messages) => messages.map(message =>
      isSecureEnvelope(message.ciphertext)
        ? { ...message, secure: true, body: texts.get(`${ref}/${message.message_seq}`) ?? '?' }
        : message),
    recordOwn: (ref, seq, { text }) => void texts.set(`${ref}/${seq}`, text),
    securePreview: row => texts.get(`${row.conversation_id}/${row.last_message_seq}`) ?? null,
  }
  return { ...noSecureEngine, texts, forAccount: () => account }
}

test('a secure conversation that only the inbox knows never gets a text in the clear', async () => {
  const ingrid = await office.signIn(INGRID, { secure: testEngine() })
  const secret = ingrid.getState().conversations.find(row => row.mode === 'secure' && row.kind === 'direct')!
  const ref = secret.conversation_id
  ingrid.setState({ conversations: [{ conversation_id: ref, partial: true }] })
  await ingrid.getState().openConversation(ref)
  await ingrid.getState().send('Bare mellom oss')
  const sent = ingrid.getState().thread!.messages.at(-1)!
  expect(sent).toMatchObject({ body: 'Bare mellom oss', secure: true })

  const { core } = office.workspace
  const stored = core.messages.page(core.conversations.seat(INGRID, 'direct', parseRef(ref).id), { limit: 1 })
  expect(JSON.stringify(stored)).not.toContain('Bare')
  // The server's preview doesn't take the place of the text that is kept here.
  await ingrid.getState().refreshConversationRow(ref)
  expect(ingrid.getState().conversations.find(row => row.conversation_id === ref)!.last_message_preview).toBe('Bare mellom oss')
})

test('a server that takes the lock off a secure conversation gets no text either', async () => {
  const { fetch } = createWire(office.workspace, INGRID)
  let lies = false
  const ingrid = await office.signIn(INGRID, {
    secure: testEngine(),
    async fetch(url, init) {
      const answer = await fetch(url, init)
      return lies ? new Response((await answer.text()).replaceAll('"mode":"secure"', '"mode":null'), answer) : answer
    },
  })
  const ref = ingrid.getState().conversations.find(row => row.mode === 'secure' && row.kind === 'direct')!.conversation_id
  await ingrid.getState().openConversation(ref)
  lies = true
  await ingrid.getState().refreshConversations()
  await ingrid.getState().refreshConversationRow(ref)
  await ingrid.getState().send('Bare mellom oss')
  expect(ingrid.getState().thread!.messages.at(-1)).toMatchObject({ body: 'Bare mellom oss', secure: true })
})

test('without keys a secure conversation holds its messages back, and the others go on', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const ingrid = await office.signIn(INGRID)
  const secret = ingrid.getState().conversations.find(row => row.mode === 'secure')!
  await ingrid.getState().openConversation(secret.conversation_id)
  await ingrid.getState().send('Hemmelig')
  await ingrid.getState().openConversation(directWith(ingrid, JONAS))
  await ingrid.getState().send('Åpent')
  expect(bodies(ingrid).at(-1)).toBe('Åpent')
  expect(waiting(ingrid)).toEqual(['Hemmelig'])
  expect(warn.mock.calls.join()).not.toContain('Hemmelig')

  // Nothing can be written down without keys, and still another account doesn't make it go. Signing out does.
  const { session } = ingrid.getState()
  await ingrid.getState().adoptSession({ ...session!, me: JONAS })
  await ingrid.getState().switchAccount(0)
  expect(waiting(ingrid)).toEqual(['Hemmelig'])
  await ingrid.getState().signOut()
  await ingrid.getState().adoptSession(session!)
  expect(waiting(ingrid)).toEqual([])
})

import { expect, test } from 'vitest'
import { createTransport } from '../../workspace-server/testing/transport.ts'
import { memorySessionStorage } from '../api/accounts.ts'
import { postPinMessage } from '../api/teamChat.ts'
import type { Transport } from '../api/transport.ts'
import type { Conversation } from '../api/types.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { sameValue } from '../values.ts'
import { createChatStore } from './chatStore.ts'
import { findRow } from './rows.ts'
import { bodies, createWire, directWith, INGRID, JONAS, memoryDatabase } from './testing/client.ts'
import { eventually, withWorkspace } from './testing/office.ts'

const office = withWorkspace()

test('two people chat live, with typing, read marks, edits and deletions', async () => {
  const [ingrid, jonas] = await Promise.all([office.signIn(INGRID), office.signIn(JONAS)])
  const ref = directWith(ingrid, JONAS)
  await Promise.all([ingrid, jonas].map(chat => chat.getState().openConversation(ref)))
  await eventually(() => expect(jonas.getState().connected && ingrid.getState().connected).toBe(true))

  await jonas.getState().notifyTyping()
  await eventually(() => expect(ingrid.getState().thread!.typing).toEqual([{ member_email: JONAS }]))
  await ingrid.getState().send('Hei Jonas')
  await eventually(() => expect(bodies(jonas).at(-1)).toBe('Hei Jonas'))

  const { message_seq: seq } = jonas.getState().thread!.messages.at(-1)!
  await jonas.getState().markRead(seq)
  await eventually(() =>
    expect(ingrid.getState().thread!.readState).toContainEqual(expect.objectContaining({ member_email: JONAS, last_read_seq: seq })))
  await postPinMessage(ingrid.getState().client, ref, seq)
  const shownToJonas = () => {
    const { conversations, thread } = jonas.getState()
    return JSON.stringify([thread!.messages, thread!.pinnedMessage, findRow(conversations, ref)!.last_message_preview])
  }
  await eventually(() => expect(shownToJonas().match(/Hei Jonas/g)).toHaveLength(3))
  await ingrid.getState().deleteMessage(ref, seq)
  await eventually(() => expect(shownToJonas()).not.toContain('Hei Jonas'))
  expect(jonas.getState().thread!.messages.at(-1)).toMatchObject({ deleted: true, body: '' })
})

test('without a network the app starts with its companies, rows and newest messages', async () => {
  const cache = createChatCache(memoryDatabase())
  const first = await office.signIn(INGRID, { cache })
  const ref = directWith(first, JONAS)
  await first.getState().openConversation(ref)
  const { companies } = first.getState()
  first.getState().closeConversation()
  await eventually(async () => expect(await cache.loadThreadCache(first.getState().session, ref)).not.toBeNull())
  first.getState().close()

  const wire = createWire(office.workspace, INGRID)
  wire.isDown = true
  const second = await office.signIn(INGRID, { cache, fetch: wire.fetch })
  await second.getState().openConversation(ref)
  expect(second.getState()).toMatchObject({ companies, stale: true, offline: true, error: null })
  expect(bodies(second)).toEqual(bodies(second).filter(Boolean))
  expect(bodies(second).length).toBeGreaterThan(3)
})

test('the first thing that the started app shows is the list of last time', async () => {
  const cache = createChatCache(memoryDatabase())
  const first = await office.signIn(INGRID, { cache })
  await eventually(async () => expect(await cache.loadSnapshot(first.getState().session)).not.toBeNull())
  const storage = memorySessionStorage()
  await storage.save({ version: 2, accounts: [first.getState().session!], active: 0 })
  const { conversations } = first.getState()
  first.getState().close()

  const second = createChatStore({ cache, fetch: createWire(office.workspace, INGRID).fetch })
  const shown: number[] = []
  second.subscribe(({ status, conversations }) => void (status === 'ready' && shown.push(conversations.length)))
  await second.getState().attach(storage)
  second.getState().close()
  expect(shown[0]).toBe(conversations.length)
})

test('an answer without news changes nothing that a screen draws', async () => {
  const ingrid = await office.signIn(INGRID)
  await ingrid.getState().openConversation(directWith(ingrid, JONAS))
  const { refreshConversations, refreshInbox, refreshThread } = ingrid.getState()
  const poll = () => Promise.all([refreshConversations(), refreshInbox(), refreshThread()])
  await eventually(() => expect(ingrid.getState().connected).toBe(true))
  await poll()
  const before = ingrid.getState()
  await poll()
  expect(ingrid.getState()).toBe(before)
})

test('null is read as missing, in what the server answers and in what the device has kept of it', async () => {
  const cache = createChatCache(memoryDatabase())
  const transport = createTransport(office.workspace, INGRID)
  const needed = ['conversation_id', 'message_seq', 'sender_email']
  const emptied = (record: object) => ({
    ...Object.fromEntries(Object.entries(record).map(([name, value]) => [name, needed.includes(name) ? value : null])),
    ...('message_seq' in record && { attachments: [null] }),
  })
  const emptyLast = (list: object[]) => [...list.slice(0, -1), ...list.slice(-1).map(emptied)]
  /** The last conversation, and the last message of every page, have a null in all the rest. */
  const fetch: Transport = async (url, init) => {
    const answer = await transport(url, init)
    if (init.method !== 'GET' || !/\/(conversations|messages)$/.test(new URL(url).pathname)) return answer
    const { conversations = [], messages = [], ...rest } = await answer.json()
    return Response.json({
      ...rest,
      conversations: emptyLast(conversations),
      messages: emptyLast(messages),
    })
  }
  const first = await office.signIn(INGRID, { cache, fetch })
  const ref = directWith(first, JONAS)
  await first.getState().openConversation(ref)
  const nothing = { title: undefined, draft: undefined, participants: undefined }
  const isEmptied = (row: Conversation) => !row.kind && !row.partial
  expect(first.getState().conversations.find(isEmptied)).toMatchObject(nothing)
  expect(first.getState().thread!.messages.at(-1)).toMatchObject({ body: '', created_at: '', attachments: [], reactions: undefined })
  await eventually(async () => expect(await cache.loadThreadCache(first.getState().session, ref)).not.toBeNull())
  const { conversations, thread } = first.getState()
  first.getState().close()

  const wire = createWire(office.workspace, INGRID)
  wire.isDown = true
  const second = await office.signIn(INGRID, { cache, fetch: wire.fetch })
  await second.getState().openConversation(ref)
  expect(sameValue(second.getState().thread!.messages, thread!.messages)).toBe(true)
  expect(second.getState().conversations.find(isEmptied)).toMatchObject({ conversation_id: conversations.find(isEmptied)!.conversation_id })
})

import { describe, expect, test, vi } from 'vitest'
import type { Conversation, Message, PendingMessage, Session } from '../api/types.ts'
import { defaultViewPreferences, loadViewPreferences, saveViewPreferences } from '../artifacts/viewPreferences.ts'
import { noSecureEngine, withoutKeys, type SecureEngine } from '../secure/engine.ts'
import { createChatCache } from './chatCache.ts'
import { NamespacedStore, type KeyValueStorage } from './namespacedStore.ts'

const session: Session = { baseUrl: 'https://host', me: 'kari@a.no', cookie: '', company: '', createdAt: '' }

function memoryStorage() {
  const values = new Map<string, string>()
  const storage: KeyValueStorage = {
    get: async key => values.get(key) ?? null,
    set: async (key, value) => void values.set(key, value),
    remove: async key => void values.delete(key),
  }
  return { storage, values }
}

const message = (message_seq: number, more: Partial<Message> = {}): Message => ({
  message_seq,
  conversation_id: 'direct:1',
  sender_email: 'ola@a.no',
  body: `nr ${message_seq}`,
  created_at: '',
  ...more,
})

const pending = (body: string, more: Partial<PendingMessage> = {}): PendingMessage =>
  ({ clientToken: 't', conversationId: 'direct:1', body, createdAt: '', queuedAt: '', failed: false, ...more })

describe('the store of one account', () => {
  test('keeps what was written or touched last', async () => {
    vi.spyOn(Date, 'now').mockReturnValue(1_900_000_000_000)
    const store = new NamespacedStore(memoryStorage().storage, 'a')
    await Promise.all(['x:1', 'x:2', 'x:3', 'y'].map(key => store.set(key, key)))
    await store.touch('x:1')
    expect(await store.keys('x:')).toEqual(['x:1', 'x:3', 'x:2'])
    expect(await store.evict('x:', 2)).toEqual(['x:2'])
    expect([await store.get('x:2'), await store.get('x:3')]).toEqual([null, 'x:3'])
    expect(await store.bytes()).toBe('"x:1""x:3""y"'.length)
    vi.restoreAllMocks()
  })

  test('lets nothing come back that a later call removed', async () => {
    const { storage, values } = memoryStorage()
    const slowSet: KeyValueStorage['set'] = async (key, value) => {
      await new Promise(done => setTimeout(done, 5))
      await storage.set(key, value)
    }
    const store = new NamespacedStore({ ...storage, set: slowSet }, 'a')
    void store.set('thread', 'late')
    await store.clear()
    expect(values.size).toBe(0)
  })

  test('reads a damaged index as empty, and a failing database as a miss', async () => {
    const { storage, values } = memoryStorage()
    values.set('chat:a:index', '{"v":2}').set('chat:a:x', 'not json').set('chat:a:y', '')
    const store = new NamespacedStore(storage, 'a')
    expect([await store.keys(), await store.get('x'), await store.get('y')]).toEqual([[], null, null])

    const fail = () => Promise.reject(new Error('full'))
    const broken = new NamespacedStore({ get: fail, set: fail }, 'a')
    await broken.set('x', 1)
    await broken.clear()
    expect([await broken.get('x'), await broken.keys()]).toEqual([null, []])
  })
})

test('accounts that differ only in writing share one cache, and others share none', async () => {
  const cache = createChatCache(memoryStorage().storage)
  await cache.saveThreadCache(session, 'a:1', [message(1)])
  expect(await cache.loadThreadCache({ ...session, baseUrl: 'https://host//', me: 'Kari@A.no' }, 'a:1')).toHaveLength(1)
  expect(await cache.loadThreadCache({ ...session, me: 'ola@a.no' }, 'a:1')).toBeNull()
})

test('keeps the newest 50 messages of the 100 threads that were used last', async () => {
  const cache = createChatCache(memoryStorage().storage)
  const messages = Array.from({ length: 120 }, (_, index) => message(120 - index))
  for (let thread = 0; thread < 100; thread += 1) await cache.saveThreadCache(session, `a:${thread}`, messages)
  const cached = await cache.loadThreadCache(session, 'a:0')
  expect([cached?.length, cached?.[0]?.message_seq, cached?.at(-1)?.message_seq]).toEqual([50, 71, 120])
  await cache.saveThreadCache(session, 'a:100', messages)
  expect(await cache.loadThreadCache(session, 'a:1')).toBeNull()
  expect(await cache.loadThreadCache(session, 'a:0')).toHaveLength(50)
})

test('nothing of a secure conversation is written in the clear', async () => {
  const { storage, values } = memoryStorage()
  let hasKeys = true
  const secure: SecureEngine = {
    ...noSecureEngine,
    forAccount: () => ({
      ...withoutKeys,
      sealUnsent: text => (hasKeys ? btoa(text) : null),
      openUnsent: sealed => (hasKeys ? atob(sealed) : null),
    }),
  }
  const cache = createChatCache(storage, { secure })
  const row: Conversation = { conversation_id: 'direct:1', last_message_seq: 3, draft: { text: 'hemmelig' } }
  const rows = [{ ...row, mode: 'secure', last_message_preview: 'hemmelig' }, { ...row, partial: true }]
  await cache.saveSnapshot(session, [], rows)
  const ciphertext = { v: 1, from: 'x', payload: 'p', keys: [] }
  await cache.saveThreadCache(session, 'direct:1', [message(3, { body: 'hemmelig', secure: true, ciphertext })])
  const entry = pending('hemmelig', { secure: true })
  await cache.saveOutbox(session, [entry])

  expect([...values.values()].join()).not.toContain('hemmelig')
  expect((await cache.loadSnapshot(session))?.conversations[0]?.last_message_preview).toBe('🔒 Kryptert melding')
  expect(await cache.loadThreadCache(session, 'direct:1')).toEqual([message(3, { body: '', ciphertext })])
  expect(await cache.loadOutbox(session)).toMatchObject([entry])

  // Until the keys are there the entry waits sealed, and saving it again loses nothing.
  hasKeys = false
  const locked = await cache.loadOutbox(session)
  expect(locked).toMatchObject([{ clientToken: 't', body: '' }])
  await cache.saveOutbox(session, [...locked, { ...entry, clientToken: 'new' }])
  hasKeys = true
  expect(cache.openSealed(session, locked)).toMatchObject([{ body: 'hemmelig' }])
  expect(await cache.loadOutbox(session)).toMatchObject([entry])
})

test('emptying the cache keeps the outbox and what was chosen; leaving the account takes everything', async () => {
  const { storage, values } = memoryStorage()
  const cache = createChatCache(storage)
  const entry = pending('hei')
  await cache.saveOutbox(session, [entry])
  await cache.saveSnapshot(session, [], [])
  const view = { ...defaultViewPreferences, pinned: ['f1'] }
  await saveViewPreferences(cache, session, view)
  expect(await cache.chatCacheBytes(session)).toBeGreaterThan(0)
  await cache.clearChatCache(session)
  expect([await cache.loadSnapshot(session), await cache.loadOutbox(session)]).toEqual([null, [entry]])
  expect(await loadViewPreferences(cache, session)).toEqual(view)
  await cache.dropChatCache(session)
  expect(values.size).toBe(0)
  await cache.saveOutbox(session, [entry])
  await cache.saveOutbox(session, [])
  expect(await cache.loadOutbox(session)).toEqual([])
})

test('a page without a database works without a cache', async () => {
  const cache = createChatCache(null)
  await cache.saveSnapshot(session, [], [])
  expect(await cache.loadSnapshot(session)).toBeNull()
  expect(await cache.loadThreadCache(session, 'a:1')).toBeNull()
  expect(await cache.chatCacheBytes(session)).toBeNull()
  expect(await cache.loadOutbox(null)).toEqual([])
})

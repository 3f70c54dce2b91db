import { deleteDB, openDB } from 'idb'
import { IDBFactory } from 'fake-indexeddb'
import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'
import { openCacheDatabase } from './cacheDatabase.ts'

beforeEach(() => {
  globalThis.indexedDB = new IDBFactory()
})

test('keeps texts, opens the database once, and answers null for anything else', async () => {
  const opened = vi.spyOn(indexedDB, 'open')
  const database = openCacheDatabase()!
  expect(opened).not.toHaveBeenCalled()
  await Promise.all([database.set('chat:a:x', '1'), database.set('chat:a:x', '2'), database.set('chat:b:x', '3')])
  expect(opened).toHaveBeenCalledTimes(1)
  expect(await database.get('chat:a:x')).toBe('2')
  expect(await database.get('missing')).toBeNull()

  await database.removeAll('chat:a:')
  expect(await Promise.all(['chat:a:x', 'chat:b:x'].map(key => database.get(key)))).toEqual([null, '3'])
  await database.remove('chat:b:x')
  expect(await database.get('chat:b:x')).toBeNull()

  const direct = await openDB('zelto-chat-cache', 1)
  await direct.put('kv', 7, 'number')
  direct.close()
  expect(await database.get('number')).toBeNull()
})

test('makes room for another page and opens again afterwards', async () => {
  const database = openCacheDatabase()!
  await database.set('key', 'old')
  const newer = await openDB('zelto-chat-cache', 2)
  // The newer version is in the way now, which is a miss and no failure.
  expect(await database.get('key')).toBeNull()
  newer.close()
  await deleteDB('zelto-chat-cache')
  await database.set('key', 'new')
  expect(await database.get('key')).toBe('new')
})

test('what is removed leaves the disk, and everything else moves on', async () => {
  const former = openCacheDatabase()!
  await Promise.all([former.set('chat:a:x', 'hemmelig'), former.set('chat:b:x', 'usendt')])
  const buckets = new Map<string, IDBFactory>()
  vi.stubGlobal('navigator', {
    storageBuckets: {
      keys: async () => [...buckets.keys()],
      open: async (name: string) => ({ indexedDB: buckets.get(name) ?? buckets.set(name, new IDBFactory()).get(name) }),
      delete: async (name: string) => void buckets.delete(name),
    },
  })
  for (const last of ['1', '2']) {
    const database = openCacheDatabase()!
    const removed = database.removeAll('chat:a:')
    // Written while the others move.
    const written = database.set('chat:c:x', last)
    await Promise.all([removed, written])
    expect([...buckets.keys(), ...(await indexedDB.databases())]).toEqual([last])
    expect(await Promise.all(['a', 'b', 'c'].map(one => database.get(`chat:${one}:x`)))).toEqual([null, 'usendt', last])
  }

  // A copy that a crash has left unfinished counts for nothing.
  buckets.set('3', new IDBFactory())
  expect(await openCacheDatabase()!.get('chat:b:x')).toBe('usendt')
  expect([...buckets.keys()]).toEqual(['2'])
  vi.unstubAllGlobals()
})

test('a page without a database gets none', () => {
  vi.stubGlobal('indexedDB', undefined)
  expect(openCacheDatabase()).toBeNull()
  vi.unstubAllGlobals()
})

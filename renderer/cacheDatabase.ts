import { deleteDB, wrap, type DBSchema, type IDBPDatabase } from 'idb'
import type { KeyValueStorage } from '../chat-core/storage/namespacedStore.ts'

interface CacheSchema extends DBSchema {
  kv: { key: string; value: string }
}

type Connection = {
  database: IDBPDatabase<CacheSchema>
  place: number
  /** Only held: the engine answers no more questions to a database whose bucket nobody knows. */
  factory: IDBFactory
}

/**
 * The page's own database as a plain text store. Everything in it is a copy, so a failure is a missing value or a
 * lost write and nobody hears of it. Null: this page has no database.
 */
export function openCacheDatabase(): Required<KeyValueStorage> | null {
  if (typeof indexedDB === 'undefined') return null
  let connection: Promise<Connection> | null = null

  const connect = (): Promise<Connection> => connection ?? adopt(findPlace().then(open))

  /** The next operations run there, until it fails or the engine takes it away. */
  function adopt(opening: Promise<Connection>): Promise<Connection> {
    const forget = () => {
      if (connection === opening) connection = null
    }
    opening.then(({ database }) => {
      database.addEventListener('close', forget)
      // Another page wants a newer version: make room for it, and open anew at the next use.
      database.addEventListener('versionchange', () => {
        forget()
        database.close()
      })
    }, forget)
    connection = opening
    return opening
  }

  async function attempt<T>(operation: (database: Connection['database']) => Promise<T>): Promise<T | null> {
    try {
      return await operation((await connect()).database)
    } catch {
      return null
    }
  }

  return {
    async get(key) {
      const value: unknown = await attempt(database => database.get('kv', key))
      return typeof value === 'string' ? value : null
    },
    async set(key, value) {
      await attempt(database => database.put('kv', value, key))
    },
    async remove(key) {
      await attempt(database => database.delete('kv', key))
    },
    async removeAll(prefix) {
      await attempt(database => database.delete('kv', IDBKeyRange.bound(prefix, `${prefix}\uffff`)))
      // Whoever comes meanwhile waits for the new place, so that nothing is written to the old one.
      if (buckets()) await adopt(connect().then(moveOn)).catch(() => {})
    },
  }
}

/**
 * A deleted value stays readable on the disk for days. Only a whole bucket goes at once, so the database lies in one,
 * and what is left of it moves to the next. Place 0 is the page's ordinary storage, for engines without buckets.
 */
const buckets = () => globalThis.navigator?.storageBuckets

async function findPlace(): Promise<number> {
  const known = buckets()
  if (!known) return 0
  const [names, ordinary] = await Promise.all([known.keys(), indexedDB.databases()])
  const places = names.map(Number)
  // Former versions had it there.
  if (ordinary.some(({ name }) => name === NAME)) places.push(0)
  // Who moves deletes the old place last, so a second one holds an unfinished copy.
  const [place = 1, ...unfinished] = places.toSorted((a, b) => a - b)
  await Promise.all(unfinished.map(discard))
  return place
}

async function moveOn({ database, place }: Connection): Promise<Connection> {
  const from = database.transaction('kv').store
  const [keys, values] = await Promise.all([from.getAllKeys(), from.getAll()])
  const next = await open(place + 1)
  const { store: to, done } = next.database.transaction('kv', 'readwrite')
  await Promise.all([...keys.map((key, at) => to.put(values[at]!, key)), done])
  database.close()
  await discard(place)
  return next
}

const NAME = 'zelto-chat-cache'

async function open(place: number): Promise<Connection> {
  const factory = place === 0 ? indexedDB : (await buckets()!.open(String(place))).indexedDB
  return new Promise((resolve, reject) => {
    const request = factory.open(NAME, 1)
    request.onupgradeneeded = () => request.result.createObjectStore('kv')
    request.onblocked = () => reject(new Error('cache: another page holds an older database open'))
    request.onerror = () => reject(request.error)
    request.onsuccess = () => resolve({ database: wrap(request.result) as Connection['database'], place, factory })
  })
}

function discard(place: number): Promise<void> {
  return place === 0 ? deleteDB(NAME) : buckets()!.delete(String(place))
}

declare global {
  interface Navigator {
    readonly storageBuckets?: {
      keys(): Promise<string[]>
      open(name: string): Promise<{ indexedDB: IDBFactory }>
      delete(name: string): Promise<void>
    }
  }
}

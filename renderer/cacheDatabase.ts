import { openDB, type DBSchema, type IDBPDatabase } from 'idb'
import type { KeyValueStorage } from '../chat-core/storage/namespacedStore.ts'

interface CacheSchema extends DBSchema {
  kv: { key: string; value: string }
}

/**
 * The page's own database as a plain text store. Everything in it is a copy, so a failure is a missing value or a
 * lost write and nobody hears of it. Null: this page has no database.
 */
export function openCacheDatabase(): Required<KeyValueStorage> | null {
  if (typeof indexedDB === 'undefined') return null
  let connection: Promise<IDBPDatabase<CacheSchema>> | null = null

  function connect(): Promise<IDBPDatabase<CacheSchema>> {
    if (connection) return connection
    const forget = () => {
      if (connection === opening) connection = null
    }
    const opening = new Promise<IDBPDatabase<CacheSchema>>((resolve, reject) => {
      openDB<CacheSchema>('zelto-chat-cache', 1, {
        upgrade: database => void database.createObjectStore('kv'),
        // Another page wants a newer version: make room for it, and open anew at the next use.
        blocking: (_current, _wanted, event) => {
          forget()
          ;(event.target as IDBDatabase).close()
        },
        blocked: () => reject(new Error('another page holds an older database open')),
        terminated: forget,
      }).then(resolve, reject)
    })
    opening.catch(forget)
    connection = opening
    return opening
  }

  async function attempt<T>(operation: (database: IDBPDatabase<CacheSchema>) => Promise<T>): Promise<T | null> {
    try {
      return await operation(await connect())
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
    },
  }
}

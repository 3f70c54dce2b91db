import type { ApiClient } from '../api/client.ts'
import { isRecord } from '../values.ts'
import { sameAccount } from './accountChange.ts'
import type { GetChat } from './world.ts'

type Change<Item> = (item: Item) => Item

type Place<Item, Key> = {
  /** What the screen has now. */
  read(key: Key): Item
  write(key: Key, item: Item): void
}

export type OptimisticChanges<Item, Key = string> = {
  /**
   * Shows a change at once and sends it, as the account and company that are open now. When `send` fails, this change
   * alone is taken back, and the failure passed on. `send` may answer what the server has made of the item. `change`
   * runs again over whatever is told of the item meanwhile.
   */
  make(key: Key, change: Change<Item>, send: (client: ApiClient) => Promise<Change<Item> | void>): Promise<void>
  /** What to show of an item that the server has just told: the changes that it can't know yet stay. */
  keepIn(key: Key, told: Item): Item
}

type Waiting<Item> = {
  /** What the server has, as far as this page knows. */
  stored: Item
  /** The same under the changes that are on their way. */
  shown: Item
  changes: Change<Item>[]
  /** Ends when the server has answered the latest of them. */
  sending: Promise<unknown>
  isCurrent(): boolean
}

/**
 * Changes that people see before the server has them. Those of one item are sent one after another, so that the last
 * choice is the one that stays. Others may write the items meanwhile.
 */
export function createOptimisticChanges<Item, Key extends string = string>(
  get: GetChat,
  { read, write }: Place<Item, Key>,
): OptimisticChanges<Item, Key> {
  const items = new Map<Key, Waiting<Item>>()

  function find(key: Key): Waiting<Item> | undefined {
    const item = items.get(key)
    return item?.isCurrent() ? item : undefined
  }

  function begin(key: Key): Waiting<Item> {
    const now = read(key)
    const item = { stored: now, shown: now, changes: [], sending: Promise.resolve(), isCurrent: sameAccount(get) }
    items.set(key, item)
    return item
  }

  function show(item: Waiting<Item>, stored: Item): Item {
    item.stored = stored
    item.shown = item.changes.reduce((shown, change) => change(shown), stored)
    return item.shown
  }

  /** What is on the screen and wasn't put there from here came from the server. */
  const storedNow = (key: Key, { stored, shown }: Waiting<Item>) => withNews(stored, shown, read(key))

  return {
    async make(key, change, send) {
      const { client } = get()
      const sender = client.forCompany(client.company)
      const item = find(key) ?? begin(key)
      const stored = storedNow(key, item)
      item.changes.push(change)
      write(key, show(item, stored))

      const sent = item.sending.then(() => send(sender))
      item.sending = sent.catch(() => undefined)
      let result: Change<Item> = same => same
      try {
        result = (await sent) ?? change
      } finally {
        if (item.isCurrent()) {
          const settled = result(storedNow(key, item))
          // The answers come in the order of the changes.
          item.changes.shift()
          write(key, show(item, settled))
          if (item.changes.length === 0) items.delete(key)
        }
      }
    },

    keepIn(key, told) {
      const item = find(key)
      return item ? show(item, told) : told
    },
  }
}

/** `stored` with every field that has changed between `shown` and `now`. */
function withNews<Item>(stored: Item, shown: Item, now: Item): Item {
  if (Object.is(shown, now)) return stored
  if (!isRecord(stored) || !isRecord(shown) || !isRecord(now)) return now
  const fields = Object.keys({ ...shown, ...now }).filter(field => !Object.is(shown[field], now[field]))
  return { ...stored, ...Object.fromEntries(fields.map(field => [field, now[field]])) }
}

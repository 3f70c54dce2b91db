/** A text key-value database, as the page hands it in. Every operation may fail. */
export type KeyValueStorage = {
  get(key: string): Promise<string | null>
  set(key: string, value: string): Promise<void>
  remove?(key: string): Promise<void>
  /** Removes every key that begins with the prefix, also those that no index knows. */
  removeAll?(prefix: string): Promise<void>
}

type Index = { v: 1; entries: Record<string, { bytes: number; at: number }> }

/**
 * JSON values of one account inside the shared database, with the size and the last use of each.
 * It is a cache: a failed read is a missing value, and a failed write changes nothing.
 */
export class NamespacedStore {
  readonly storage: KeyValueStorage
  readonly namespace: string
  readonly clock: () => number
  private index: Promise<Index> | null = null
  private last: Promise<unknown> = Promise.resolve()

  constructor(storage: KeyValueStorage, namespace: string, clock: () => number = monotonicNow) {
    this.storage = storage
    this.namespace = namespace
    this.clock = clock
  }

  key(key: string): string {
    return `chat:${this.namespace}:${key}`
  }

  get indexKey(): string {
    return this.key('index')
  }

  /** Reading alone doesn't save an entry from eviction: `touch` it when it is used. */
  get(key: string): Promise<unknown> {
    return this.inOrder(async () => parse(await this.read(this.key(key))))
  }

  set(key: string, value: unknown): Promise<void> {
    // The value as it is now: the caller may change it while the write waits for its turn.
    const text = JSON.stringify(value)
    return this.inOrder(async () => {
      if (!(await succeeds(() => this.storage.set(this.key(key), text)))) return
      await this.changeIndex(entries => {
        entries[key] = { bytes: text.length, at: this.clock() }
      })
    })
  }

  touch(key: string): Promise<void> {
    return this.inOrder(async () => {
      const entry = (await this.loadIndex()).entries[key]
      if (!entry) return
      await this.changeIndex(() => {
        entry.at = this.clock()
      })
    })
  }

  remove(key: string): Promise<void> {
    return this.inOrder(() => this.removeNow([key]))
  }

  /** The most recently used first. */
  keys(prefix = ''): Promise<string[]> {
    return this.inOrder(() => this.keysNow(prefix))
  }

  /** The size of everything, in characters. */
  bytes(): Promise<number> {
    return this.inOrder(async () => {
      const { entries } = await this.loadIndex()
      return Object.values(entries).reduce((sum, entry) => sum + entry.bytes, 0)
    })
  }

  /** Keeps the most recently used entries of a prefix and answers the keys of those that went. */
  evict(prefix: string, keep: number): Promise<string[]> {
    return this.inOrder(async () => {
      const unused = (await this.keysNow(prefix)).slice(Math.max(0, keep))
      await this.removeNow(unused)
      return unused
    })
  }

  clear(): Promise<void> {
    return this.inOrder(async () => {
      const { entries } = await this.loadIndex()
      for (const key of Object.keys(entries)) await this.drop(this.key(key))
      await this.drop(this.indexKey)
      await succeeds(async () => this.storage.removeAll?.(this.key('')))
      this.index = Promise.resolve(emptyIndex())
    })
  }

  /** One operation after the other, so that nothing comes back that a later one removed. */
  private inOrder<T>(operation: () => Promise<T>): Promise<T> {
    const result = this.last.then(operation)
    this.last = result.catch(() => undefined)
    return result
  }

  private async keysNow(prefix: string): Promise<string[]> {
    const { entries } = await this.loadIndex()
    return Object.entries(entries)
      .filter(([key]) => key.startsWith(prefix))
      .sort(([, a], [, b]) => b.at - a.at)
      .map(([key]) => key)
  }

  private async removeNow(keys: string[]): Promise<void> {
    for (const key of keys) await this.drop(this.key(key))
    const { entries } = await this.loadIndex()
    if (!keys.some(key => key in entries)) return
    await this.changeIndex(() => {
      for (const key of keys) delete entries[key]
    })
  }

  private loadIndex(): Promise<Index> {
    this.index ??= this.read(this.indexKey).then(text => {
      const index = parse(text) as Partial<Index> | null
      return index?.v === 1 && index.entries ? (index as Index) : emptyIndex()
    })
    return this.index
  }

  private async changeIndex(change: (entries: Index['entries']) => void): Promise<void> {
    const index = await this.loadIndex()
    change(index.entries)
    await succeeds(() => this.storage.set(this.indexKey, JSON.stringify(index)))
  }

  private async read(fullKey: string): Promise<string | null> {
    try {
      return await this.storage.get(fullKey)
    } catch {
      return null
    }
  }

  private async drop(fullKey: string): Promise<void> {
    await succeeds(() => (this.storage.remove ? this.storage.remove(fullKey) : this.storage.set(fullKey, '')))
  }
}

let lastTime = 0
/** Milliseconds since the epoch, and always more than the last answer, so that equal times still have an order. */
export function monotonicNow(): number {
  lastTime = Math.max(Date.now(), lastTime + 1)
  return lastTime
}

const emptyIndex = (): Index => ({ v: 1, entries: {} })

function parse(text: string | null): unknown {
  if (!text) return null
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

async function succeeds(operation: () => Promise<unknown>): Promise<boolean> {
  try {
    await operation()
    return true
  } catch {
    return false
  }
}

/** Runners that keep refreshes from piling up. */

type Flight = { current: Promise<unknown>; next: Promise<unknown> | null }

/** Runs one task at a time under each key. All the calls that come during a run lead to one more run after it. */
export class SingleFlight {
  private readonly flights = new Map<string, Flight>()

  /** Answers the run that does the work of this call. */
  run<T>(key: string, task: () => Promise<T>): Promise<T> {
    const flight = this.flights.get(key)
    if (!flight) return this.start(key, task)
    const again = () => this.run(key, task)
    flight.next ??= flight.current.then(again, again)
    return flight.next as Promise<T>
  }

  inFlight(key: string): boolean {
    return this.flights.has(key)
  }

  /** Forgets what runs, so that the next account needn't wait for it. */
  clear(): void {
    this.flights.clear()
  }

  private start<T>(key: string, task: () => Promise<T>): Promise<T> {
    const flight = { next: null } as Flight
    this.flights.set(key, flight)
    const run = async () => {
      try {
        return await task()
      } finally {
        if (this.flights.get(key) === flight) this.flights.delete(key)
      }
    }
    const current = run()
    flight.current = current
    return current
  }
}

/** Works through the items on a few lanes and answers the results in the items' order. */
export async function runWithConcurrency<Item, Result>(
  items: readonly Item[],
  worker: (item: Item) => Promise<Result>,
  { concurrency = 5, key }: { concurrency?: number; key?: (item: Item) => unknown } = {},
): Promise<Result[]> {
  const todo = key ? uniqueBy(items, key) : [...items]
  const results: Result[] = []
  let next = 0
  const lane = async () => {
    while (next < todo.length) {
      const index = next++
      results[index] = await worker(todo[index]!)
    }
  }
  await Promise.all(Array.from({ length: Math.min(Math.max(1, concurrency), todo.length) }, lane))
  return results
}

/** The first item of each key. */
export function uniqueBy<Item>(items: readonly Item[], key: (item: Item) => unknown): Item[] {
  const seen = new Set<unknown>()
  return items.filter(item => {
    const value = key(item)
    if (seen.has(value)) return false
    seen.add(value)
    return true
  })
}

/** Runners that keep refreshes from piling up, and questions from being forgotten. */
import { systemClock, type Clock } from './clock.ts'

type Flight = { current: Promise<void>; next: Promise<void> | null }

/** Runs one task at a time under each key. All the calls that come during a run lead to one more run after it. */
export class SingleFlight {
  private flights = new Map<string, Flight>()

  /** Answers the run that does the work of this call. */
  run(key: string, task: () => Promise<void>): Promise<void> {
    const { flights } = this
    const flight = flights.get(key)
    if (!flight) return this.start(key, task)
    const again = async () => {
      if (flights === this.flights) await this.run(key, task)
    }
    flight.next ??= flight.current.then(again, again)
    return flight.next
  }

  inFlight(key: string): boolean {
    return this.flights.has(key)
  }

  /** Another account opens: it needn't wait for what runs, and what was still to come is not wanted any more. */
  clear(): void {
    this.flights = new Map()
  }

  private start(key: string, task: () => Promise<void>): Promise<void> {
    const { flights } = this
    const flight: Flight = { current: Promise.resolve(), next: null }
    flights.set(key, flight)
    const run = async () => {
      try {
        await task()
      } finally {
        flights.delete(key)
      }
    }
    flight.current = run()
    return flight.current
  }
}

/**
 * `soon`: nobody could answer. `login`: the login had run out, and is mostly renewed in the next moment. `later`: somebody
 * said no, and may say something else another day.
 */
export type Again = 'soon' | 'login' | 'later' | 'never'

const pauses = {
  soon: { shortest: 5000, longest: 15_000 },
  // It may also be how a server says that the person may never do this.
  login: { shortest: 5000, longest: 900_000 },
  later: { shortest: 15_000, longest: 900_000 },
}

/**
 * Asks now, and again whenever the question wants that, each time after a longer pause. Answers how to stop; an answer
 * that comes after that is not wanted any more.
 */
export function askAgain(question: (isWanted: () => boolean) => Promise<Again>, clock: Clock = systemClock): () => void {
  let pause = 0
  let timer: unknown
  let isStopped = false
  async function ask(): Promise<void> {
    const again = await question(() => !isStopped)
    if (isStopped || again === 'never') return
    const { shortest, longest } = pauses[again]
    pause = Math.min(Math.max(2 * pause, shortest), longest)
    timer = clock.setTimeout(() => void ask(), pause)
  }
  void ask()
  return () => {
    isStopped = true
    clock.clearTimeout(timer)
  }
}

/** Works through the items on a few lanes and answers the results in the items' order. */
export async function runWithConcurrency<Item, Result>(
  items: readonly Item[],
  worker: (item: Item) => Promise<Result>,
  { concurrency = 5, key }: { concurrency?: number; key?: (item: Item) => unknown } = {},
): Promise<Result[]> {
  const waiting = key ? uniqueBy(items, key) : [...items]
  const results: Result[] = []
  let next = 0
  const lane = async () => {
    while (next < waiting.length) {
      const index = next++
      results[index] = await worker(waiting[index]!)
    }
  }
  await Promise.all(Array.from({ length: Math.min(Math.max(1, concurrency), waiting.length) }, lane))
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

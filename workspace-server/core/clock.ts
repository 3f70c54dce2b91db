/** The workspace's one clock. Tests hand in their own or push it on. */
export type Clock = {
  /** Milliseconds since the epoch. */
  now(): number
  /** The same in the one form in which times leave the server; clients compare them as text. */
  iso(at?: number): string
  advance(milliseconds: number): void
}

export function createClock(source: () => number = Date.now): Clock {
  let ahead = 0
  const now = () => source() + ahead
  return {
    now,
    iso: (at = now()) => new Date(at).toISOString(),
    advance(milliseconds) {
      ahead += milliseconds
    },
  }
}

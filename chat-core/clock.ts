/** Time as the page's data layer sees it, so that a test can bring its own. */
export type Clock = {
  now(): number
  setTimeout(run: () => void, ms: number): unknown
  clearTimeout(timer: unknown): void
}

export const systemClock: Clock = {
  now: () => Date.now(),
  setTimeout: (run, ms) => setTimeout(run, ms),
  clearTimeout: timer => clearTimeout(timer as ReturnType<typeof setTimeout>),
}

export const sleep = (clock: Clock, ms: number) => new Promise<void>(done => void clock.setTimeout(done, ms))

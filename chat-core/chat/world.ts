import type { SecureEngine } from '../secure/engine.ts'

/** Time as the store sees it; tests pass their own. */
export type Clock = {
  now(): number
  setTimeout(run: () => void, ms: number): unknown
  clearTimeout(timer: unknown): void
}

/** What `ChatStore` needs from outside. An empty one is a page without a cache, secure chat or notices. */
export type ChatWorld = {
  /** Carries the store's calls; the page's own `fetch` when left out. */
  fetch?: typeof fetch
  clock?: Clock
  /** Answers a number in [0, 1). */
  random?: () => number
  /** The end-to-end engine. Without one, secure conversations refuse to send. */
  secure?: SecureEngine
}

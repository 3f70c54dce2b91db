/**
 * Remembers until when the server wants to be left alone. The gate stops no call: background refreshes ask it and
 * stay away, retries wait at least `rateLimitRemaining`, and what a person starts is tried anyway.
 */
export class RateLimitGate {
  /** Milliseconds since the epoch. */
  blockedUntil = 0
  private readonly now: () => number

  constructor(now: () => number = Date.now) {
    this.now = now
  }

  /** Takes the `Retry-After` header of a 429 answer and answers the wait that it asks for. */
  recordRetryAfter(header: string | null): number {
    const now = this.now()
    const wait = Math.min(parseRetryAfter(header, now) || DEFAULT_WAIT_MS, LONGEST_WAIT_MS)
    this.blockedUntil = Math.max(this.blockedUntil, now + wait)
    return wait
  }

  rateLimitRemaining(): number {
    return Math.max(0, this.blockedUntil - this.now())
  }

  isRateLimited(): boolean {
    return this.rateLimitRemaining() > 0
  }
}

const DEFAULT_WAIT_MS = 10_000
const LONGEST_WAIT_MS = 300_000

/** The page's gate. A test that runs two clients beside each other hands each its own. */
export const pageGate = new RateLimitGate()

/** The wait in milliseconds, or null when the header names none. */
export function parseRetryAfter(header: string | null | undefined, now: number = Date.now()): number | null {
  const text = header?.trim() ?? ''
  if (/^\d+$/.test(text)) return Number(text) * 1000
  const date = text ? Date.parse(text) : Number.NaN
  return Number.isNaN(date) ? null : Math.max(0, date - now)
}

/** Some limits concern one operation alone; those leave the rest of the app running. */
export function isGateExempt(path: string, answer?: unknown): boolean {
  const error = (answer as { error?: unknown } | null | undefined)?.error
  return path.includes('/vault/') || error === 'rate_limited' || error === 'reveal_budget'
}

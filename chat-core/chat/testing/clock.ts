import type { Clock } from '../../clock.ts'

/** Time that runs faster, so that half a minute's pause costs a test a few hundred milliseconds. */
export function fastClock(speed = 100): Clock {
  const start = Date.now()
  return {
    now: () => start + (Date.now() - start) * speed,
    setTimeout: (run, ms) => setTimeout(run, ms / speed),
    clearTimeout: timer => clearTimeout(timer as ReturnType<typeof setTimeout>),
  }
}

/** Numbers in [0, 1) that follow from the seed. */
export function seededRandom(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296
  }
}

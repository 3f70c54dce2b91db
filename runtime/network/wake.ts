const LOOK_MS = 2000
const SLEPT_MS = 10_000

/** Calls `run` after the machine has slept: the time of day has gone on then, and the process's own clock hasn't. */
export function onWake(run: () => void): void {
  const ahead = () => Date.now() - performance.now()
  let before = ahead()
  const look = () => {
    const now = ahead()
    if (now - before > SLEPT_MS) run()
    before = now
  }
  setInterval(look, LOOK_MS).unref()
}

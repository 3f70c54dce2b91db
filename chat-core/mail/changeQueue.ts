export type ChangeQueue = ReturnType<typeof createChangeQueue>

/** Sends changes one after another, and reads only what the server says when none is on its way. */
export function createChangeQueue() {
  let last: Promise<unknown> = Promise.resolve()
  let waiting = 0
  let sent = 0

  return {
    /** Answers false when the change failed. */
    send(change: () => Promise<void>): Promise<boolean> {
      waiting += 1
      sent += 1
      const done = last.then(change).then(() => true, () => false).finally(() => {
        waiting -= 1
      })
      last = done
      return done
    },
    /** An answer from before a change would undo it on the screen, so the question is then asked again. */
    async read<Answer>(ask: () => Promise<Answer>, isWanted: () => boolean): Promise<Answer | null> {
      while (isWanted()) {
        while (waiting > 0) await last
        if (!isWanted()) break
        const before = sent
        const answer = await ask()
        if (sent === before) return answer
      }
      return null
    },
  }
}

import { whenToAskAgain } from '../api/client.ts'
import type { Clock } from '../clock.ts'
import { askAgain } from '../flights.ts'

/** A question to the server that is repeated until there is an answer. */
export type Question = {
  /** Begins anew. Settles after the first try, whatever came of it. */
  ask(read: (isWanted: () => boolean) => Promise<void>): Promise<void>
  /** Nobody waits any more. */
  drop(): void
}

export function createQuestion(clock?: Clock): Question {
  let drop = () => {}
  return {
    ask(read) {
      drop()
      return new Promise(tried => {
        drop = askAgain(async isWanted => {
          try {
            await read(isWanted)
            return 'never'
          } catch (error) {
            return whenToAskAgain(error)
          } finally {
            tried()
          }
        }, clock)
      })
    },
    drop: () => drop(),
  }
}

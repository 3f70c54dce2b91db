import { isNetworkFailure, isUnanswered, whenToAskAgain, ZeltoHttpError } from './api/client.ts'
import { sleep, systemClock, type Clock } from './clock.ts'
import { askAgain } from './flights.ts'

/**
 * Call it when a try begins. Answers whether its failure leaves open what has become of it. On a line that was dead before
 * and still is, nothing has left.
 */
export function watchLine(chat: { getState(): { offline: boolean } }): (failure: unknown) => boolean {
  const wasOffline = chat.getState().offline
  return failure => {
    if (wasOffline && chat.getState().offline && isNetworkFailure(failure)) return false
    return isUnanswered(failure) || !(failure instanceof ZeltoHttpError)
  }
}

/** The engine tells ten times a second how far an upload has come. */
const REPORT_MS = 150

/**
 * Whether an upload that is to be ended may have left whole by now. The last report says less, and a small file is gone
 * before the first one.
 */
export async function mayHaveLeft(readProgress: () => number, clock: Clock = systemClock): Promise<boolean> {
  const before = readProgress()
  if (before >= 1) return true
  await sleep(clock, REPORT_MS)
  const now = readProgress()
  return now + 2 * (now - before) >= 1
}

/** Over half a minute: a server that is slow, or that nobody could hear, may still do the work. */
const LOOKS = 4

type Looking = { looks?: number; clock?: Clock; isWanted?: () => boolean }

/**
 * Looks for what was sent and got no answer, until it is found or has not come in half a minute. A look that nobody
 * answers says nothing, so it doesn't count.
 */
export function lookForLost<Found>(
  look: () => Promise<Found | undefined>,
  { looks = LOOKS, clock = systemClock, isWanted = () => true }: Looking = {},
): Promise<Found | undefined> {
  let left = looks
  return new Promise(resolve => {
    askAgain(async () => {
      if (!isWanted()) {
        resolve(undefined)
        return 'never'
      }
      let found: Found | undefined
      try {
        found = await look()
      } catch (error) {
        const again = whenToAskAgain(error)
        if (again === 'soon') return again
        // A login that has run out is mostly renewed by the next look. Other refusals stay.
        if (again !== 'login') left = 0
      }
      left -= 1
      if (found === undefined && left > 0) return 'soon'
      resolve(found)
      return 'never'
    }, clock)
  })
}

/** There is no line, or no server behind the gateway. */
const isAway = (error: unknown) => error instanceof ZeltoHttpError && [0, 502, 503, 504].includes(error.status)
const AWAY_PAUSE_MS = 5000

/**
 * Does again, until the server is there, what is the same when it is done twice. For what takes something back: else a short
 * break would tell the person that it is still there, and lose the words that come back with it.
 */
export async function untilAnswered<Answer>(attempt: () => Promise<Answer>, clock: Clock = systemClock): Promise<Answer> {
  for (;;) {
    try {
      return await attempt()
    } catch (error) {
      if (!isAway(error)) throw error
    }
    await sleep(clock, AWAY_PAUSE_MS)
  }
}

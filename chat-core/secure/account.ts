import type { ApiClient } from '../api/client.ts'
import { sleep, type Clock } from '../clock.ts'
import type { PeerDevice } from './directory.ts'
import type { KeyFile } from './keyFile.ts'
import type { KeyRing } from './keyRing.ts'

/**
 * One account while its keys are loaded. Signing out, another account or a restored backup ends it: whatever is
 * still under way for it then fails at its next wait, and can't reach the keys that took their place.
 */
export type Account = {
  readonly id: string
  /** The person's address in lower case. */
  readonly me: string
  readonly clock: Clock
  readonly ring: KeyRing
  readonly file: KeyFile
  /** Passes an answer on while these keys are the loaded ones, and fails afterwards. */
  stay<T>(answer: Promise<T>): Promise<T>
  /** The client, held to this account: the page's own one goes on to the next. Fails for another account's. */
  bind(client: ApiClient): ApiClient
  /** Something has changed that has to be kept, and that screens may show. */
  changed(): void
  /** Unreadable messages may open now: soon, everybody who shows them is asked to try once more. */
  tryAgain(): void
  /** A message has come that wasn't encrypted for this device. */
  leftOut(): void
  /** Runs pieces of long work one after another, and lets the page breathe in between. */
  inSlices<T>(piece: () => T): Promise<T>
  /** The refreshes of people's devices that are under way. */
  readonly listings: Map<string, Promise<PeerDevice[]>>
  /**
   * People who had a device with wrong keys. Their keys are asked for again after a while, or as soon as the directory
   * lists something else than it did.
   */
  readonly refusals: Map<string, { listing: string; until: number }>
  /**
   * Messages that no session opened, by the sending device. They are merged again and again, and trying them is dear;
   * before something else from the same device has opened it would end in the same way.
   */
  readonly unopened: Map<string, Set<string>>
  /** Devices of which such a message may only have come too early, with too many missing before it. */
  readonly ahead: Set<string>
  /** The last bound client, for what has to be asked in the background. */
  client: ApiClient | null
}

const SLICE_MS = 8

export function createSlices(clock: Clock): Account['inSlices'] {
  let last: Promise<unknown> = Promise.resolve()
  let begun = -Infinity
  return piece => {
    const run = last.then(async () => {
      if (clock.now() - begun >= SLICE_MS) {
        await sleep(clock, 0)
        begun = clock.now()
      }
      return piece()
    })
    last = run.catch(() => {})
    return run
  }
}

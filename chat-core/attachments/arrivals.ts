/*
 * Deletes a message from the server and tries again after transient HTTP errors, with a fixed
 * pause in between.
 */
import { ZeltoHttpError, type ApiClient } from '../api/client.ts'
import { removeMessage } from '../api/teamChat.ts'
import type { ConversationRef } from '../api/types.ts'
import { sleep, type Clock } from '../clock.ts'
import { untilAnswered } from '../lostAnswers.ts'

const TRIES = 4
const PAUSE_MS = 5000

/** Answers whether the message is gone. */
export async function deleteArrived(client: ApiClient, ref: ConversationRef, seq: number, clock: Clock): Promise<boolean> {
  for (let tries = 1; ; tries++) {
    try {
      await untilAnswered(() => removeMessage(client, ref, seq), clock)
      return true
    } catch (error) {
      if (!(error instanceof ZeltoHttpError)) return false
      // Already gone counts as success, but `conversation_moved` doesn't show that the message is
      // gone.
      if (error.status === 404) return error.code !== 'conversation_moved'
      // Four tries mean at most three pauses here, 15 seconds in all.
      if (!error.isTransient || tries === TRIES) return false
    }
    await sleep(clock, PAUSE_MS)
  }
}

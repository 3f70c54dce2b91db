import { ZeltoHttpError } from '../api/client.ts'
import { isPermanentSendFailure } from '../chat/outbox.ts'
import type { WriteAs, Writing } from '../chat/writing.ts'
import { sleep, type Clock } from '../clock.ts'
import { displayNameFromEmail } from '../text/names.ts'
import { nobodyAnswered, type OutgoingCall } from './rings.ts'

const TRIES = 5
const PAUSE_MS = 2_000

/** Answers a function that tells the conversation of a call that nobody has answered: once for each call. */
export function createMissedCallNotice({ clock, writeAs }: { clock: Clock; writeAs: WriteAs }) {
  const told = new Set<string>()

  async function post({ account }: OutgoingCall, notice: Writing): Promise<void> {
    for (let attempt = 0; attempt < TRIES; attempt++) {
      if (attempt > 0) await sleep(clock, PAUSE_MS * 2 ** attempt)
      try {
        return await writeAs(account, notice)
      } catch (error) {
        // Neither a refusal nor a text that can't be encrypted gets better by itself.
        if (!(error instanceof ZeltoHttpError) || isPermanentSendFailure(error)) return
      }
    }
  }

  return (call: OutgoingCall): void => {
    const { code, callees, conversationId: ref } = call
    if (!ref || told.has(code) || !nobodyAnswered(call.rings)) return
    told.add(code)
    const who = callees.length === 1 ? displayNameFromEmail(callees[0]!) : `${callees.length} personer`
    const text = `📞 Tapt anrop — ${who} svarte ikke.`
    // The answer to a try may get lost: by its token the server knows the same notice again.
    void post(call, { ref, text, clientToken: `miss-${code}-${clock.now()}` })
  }
}

/** Uploads that got no answer, or that nobody wants any more once the server has them. */
import { ZeltoHttpError, type ApiClient } from '../api/client.ts'
import { listMessages, removeMessage } from '../api/teamChat.ts'
import type { ConversationRef, Message, Wire } from '../api/types.ts'
import { sleep, type Clock } from '../clock.ts'

/** The message that an upload has become, as far as the server can tell. */
export async function findArrived(
  client: ApiClient,
  { id, conversationId }: { id: string; conversationId: ConversationRef },
): Promise<Wire<Message> | undefined> {
  const page = await listMessages(client, conversationId)
  return page?.messages?.find(message => message.client_token === id)
}

const TRIES = 4
const PAUSE_MS = 5000

/** Answers whether the message is gone. */
export async function deleteArrived(client: ApiClient, ref: ConversationRef, seq: number, clock: Clock): Promise<boolean> {
  for (let tries = 1; ; tries++) {
    try {
      await removeMessage(client, ref, seq)
      return true
    } catch (error) {
      if (!(error instanceof ZeltoHttpError)) return false
      if (error.status === 404) return true
      if (!error.isTransient || tries === TRIES) return false
    }
    await sleep(clock, PAUSE_MS)
  }
}

/** Uploads that got no answer, or that nobody wants any more once the server has them. */
import { isMessage, listIn } from '../api/answers.ts'
import { ZeltoHttpError, type ApiClient } from '../api/client.ts'
import { listMessages, removeMessage } from '../api/teamChat.ts'
import type { ConversationRef, Message, Wire } from '../api/types.ts'
import { isMessageOf } from '../chat/captions.ts'
import { sleep, type Clock } from '../clock.ts'

type SentFile = { id: string; caption?: string; conversationId: ConversationRef; name: string }

/** The message that an upload has become, as far as the server can tell. It is newer than number `after`. */
export async function findArrived(
  client: ApiClient,
  { id: upload, caption: body = '', conversationId, name }: SentFile,
  after: number,
): Promise<Wire<Message> | undefined> {
  const messages = listIn(await listMessages(client, conversationId), 'messages', isMessage)
  return messages.find(message => isMessageOf({ after, body, name, upload }, message, client.me))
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

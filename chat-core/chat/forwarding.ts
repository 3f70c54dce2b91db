/*
 * Copies a message into another conversation through `sendOnce`, with two maps in each forwarding
 * instance to keep repeats from making a second copy. A call joins a run with the same key that is
 * still under way; otherwise `forwardOnce` starts one, passes on the lost try of an earlier run,
 * and keeps or clears that try by the outcome.
 */
import { accountId } from '../../common/account.ts'
import { isMessage, listIn } from '../api/answers.ts'
import type { ApiClient } from '../api/client.ts'
import { parseRef } from '../api/refs.ts'
import { forwardMessage, listMessages } from '../api/teamChat.ts'
import type { ConversationRef, Message, Wire } from '../api/types.ts'
import { sendOnce, type LostTry } from '../sendOnce.ts'
import { messageKey } from './changes.ts'
import { findRow } from './rows.ts'
import type { ChatStore } from './state.ts'

/** Forwards a message once, also when an answer gets lost, or when the person presses again before it has come. */
export function createForwarding(chat: ChatStore) {
  /** Their `before` is the number of the target's newest message. */
  const lost = new Map<string, LostTry<string, number>>()
  const underWay = new Map<string, Promise<void>>()

  async function forwardOnce(key: string, client: ApiClient, message: Message, target: ConversationRef): Promise<void> {
    const outcome = await sendOnce<string, number, unknown>({
      work: key,
      lost: lost.get(key),
      // An earlier lost try keeps its old number: a fresh one could already lie past the copy that
      // did arrive, and `find` reads only after it.
      note: async () => lost.get(key)?.before ?? findRow(chat.getState().conversations, target)?.last_message_seq ?? 0,
      send: () => forwardMessage(client, message.conversation_id, message.message_seq, target),
      async find({ before }) {
        const page = await listMessages(client, target, { afterSeq: before })
        return listIn(page, 'messages', isMessage).find(isCopyOf(message, client.me))
      },
    })
    if (outcome.state !== 'failed') return void lost.delete(key)
    if (outcome.lost) lost.set(key, outcome.lost)
    throw outcome.error
  }

  return function forward(client: ApiClient, message: Message, target: ConversationRef): Promise<void> {
    const key = [accountId(client), messageKey(message.conversation_id, message.message_seq), target].join(' ')
    // The entry goes on success and on failure, so a later press starts anew. Whoever joins shares
    // the same rejection, too.
    const running = underWay.get(key) ?? forwardOnce(key, client, message, target).finally(() => underWay.delete(key))
    underWay.set(key, running)
    return running
  }
}

/**
 * The sender must be me, as others may forward the same message.
 */
const isCopyOf = ({ conversation_id: source, message_seq: seq }: Message, me: string) =>
  ({ forwarded_from: from, sender_email: sender }: Wire<Message>) =>
    sender === me && from?.message_seq === seq && parseRef(from.conversation_id).id === parseRef(source).id

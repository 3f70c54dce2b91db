import { accountId } from '../../common/account.ts'
import { isMessage, listIn } from '../api/answers.ts'
import { isUnanswered, type ApiClient } from '../api/client.ts'
import { parseRef } from '../api/refs.ts'
import { forwardMessage, listMessages } from '../api/teamChat.ts'
import type { ConversationRef, Message, Wire } from '../api/types.ts'
import { messageKey } from './changes.ts'
import { findRow } from './rows.ts'
import type { ChatStore } from './state.ts'

/**
 * Forwards a message once, however often its answer gets lost. The server knows no key by which to tell a second try, so
 * we look whether the message stands in the target by now.
 */
export function createForwarding(chat: ChatStore) {
  /** Forwards without an answer, and the target's newest message before the first try. */
  const unsure = new Map<string, number>()

  return async function forward(client: ApiClient, message: Message, target: ConversationRef): Promise<void> {
    const { conversation_id: source, message_seq: seq } = message
    const key = [accountId(client), messageKey(source, seq), target].join(' ')
    const before = unsure.get(key) ?? findRow(chat.getState().conversations, target)?.last_message_seq ?? 0
    const hasArrived = async () => {
      const page = await listMessages(client, target, { afterSeq: before })
      return listIn(page, 'messages', isMessage).some(isCopyOf(message, client.me))
    }
    if (!unsure.has(key) || !(await hasArrived())) {
      try {
        await forwardMessage(client, source, seq, target)
      } catch (error) {
        if (!isUnanswered(error)) throw error
        unsure.set(key, before)
        if (!(await hasArrived().catch(() => false))) throw error
      }
    }
    unsure.delete(key)
  }
}

const isCopyOf = ({ conversation_id: source, message_seq: seq }: Message, me: string) =>
  ({ forwarded_from: from, sender_email: sender }: Wire<Message>) =>
    sender === me && from?.message_seq === seq && parseRef(from.conversation_id).id === parseRef(source).id

import { accountId } from '../../common/account.ts'
import { clientForSession } from '../api/client.ts'
import { getConversation, sendMessage } from '../api/teamChat.ts'
import type { ConversationRef, PendingMessage, Session } from '../api/types.ts'
import { systemClock, type Clock } from '../clock.ts'
import { isSecureConversation } from '../secure/conversations.ts'
import type { SecureEngine } from '../secure/engine.ts'
import { findRow } from './rows.ts'
import type { ChatStore } from './state.ts'

/** The same text may be written twice; the server knows it by its token. */
export type Writing = { ref: ConversationRef; text: string; clientToken: string; replyToSeq?: number }

export type WriteAs = ReturnType<typeof createWriteAs>

/**
 * Answers a function that writes as any of the person's accounts in any of its conversations, open or not. It rejects
 * when the text can't be sent the way that the conversation asks for: the text of a secure one never goes plain.
 */
export function createWriteAs(
  chat: ChatStore,
  { secure, clock = systemClock }: { secure: SecureEngine; clock?: Clock },
) {
  const isActive = (session: Session) => {
    const active = chat.getState().session
    return active !== null && accountId(active) === accountId(session)
  }

  /** Only the outbox encrypts, and it belongs to the open account. */
  async function writeSecurely(session: Session, { ref, text, ...writing }: Writing): Promise<void> {
    if (!isActive(session) || !secure.forAccount(accountId(session)).ready) throw new Error()
    const now = new Date(clock.now()).toISOString()
    const entry: PendingMessage = {
      ...writing,
      conversationId: ref,
      body: text,
      createdAt: now,
      queuedAt: now,
      failed: false,
      secure: true,
    }
    const others = chat.getState().pending.filter(({ clientToken }) => clientToken !== writing.clientToken)
    chat.setState({ pending: [...others, entry] })
    await chat.getState().flushOutbox()
  }

  return async (session: Session, writing: Writing): Promise<void> => {
    const { ref, text: body, clientToken, replyToSeq } = writing
    const client = clientForSession(session, chat.getState().client)
    const known = isActive(session) ? findRow(chat.getState().conversations, ref) : undefined
    const row = known && !known.partial ? known : (await getConversation(client, ref)).conversation
    // Nobody knows whether the text may be sent as it is.
    if (!row) throw new Error()
    const isSecure = isSecureConversation(row) || (await secure.isKnownSecure(accountId(session), ref))
    if (isSecure) await writeSecurely(session, writing)
    else await sendMessage(client, ref, { body, clientToken, replyToSeq })
  }
}

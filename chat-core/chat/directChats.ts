/*
 * Answers with the ref of a one-to-one conversation, looking first in the loaded list and
 * otherwise creating it under `DIRECT`. If the server doesn't know the recipient there, an
 * ordinary conversation gets a second try in the fallback company. Creations under way are shared
 * through `running`.
 */
import { ZeltoHttpError } from '../api/client.ts'
import { makeRef, parseRef } from '../api/refs.ts'
import { createConversation } from '../api/teamChat.ts'
import type { ConversationRef } from '../api/types.ts'
import { isSecureConversation } from '../secure/conversations.ts'
import { sameAccount } from './accountChange.ts'
import type { Lists } from './lists.ts'
import { DIRECT } from './rows.ts'
import type { GetChat, SetChat } from './world.ts'

type Wanted = { email: string; fallbackCompany?: string; secure: boolean }

/** Finds my direct conversation with somebody, or creates it; answers its ref. Rejects after setting `error`. */
export function createDirectChats(set: SetChat, get: GetChat, { lists }: { lists: Lists }) {
  /** Two quick presses create one conversation. */
  const running = new Map<string, Promise<ConversationRef>>()

  // Secure and ordinary conversations with the same person are kept apart, and addresses match
  // whatever their case.
  const find = ({ email, secure }: Wanted) =>
    get().conversations.find(row =>
      row.kind === 'direct'
      && parseRef(row.conversation_id).company === DIRECT
      && isSecureConversation(row) === secure
      && row.participants?.some(member => member.member_email.toLowerCase() === email.toLowerCase()))?.conversation_id

  async function create({ email, fallbackCompany, secure }: Wanted): Promise<ConversationRef> {
    const { client } = get()
    const isCurrent = sameAccount(get)
    // A secure conversation has no fallback, and a fallback equal to `DIRECT` would just repeat
    // the refused request.
    const hasFallback = !secure && Boolean(fallbackCompany) && fallbackCompany !== DIRECT
    const createIn = async (company: string) => {
      const answer = await createConversation(client.forCompany(company), {
        kind: 'direct',
        memberEmails: [email],
        mode: secure ? 'secure' : undefined,
      })
      return makeRef(company, answer?.conversation?.conversation_id ?? '')
    }
    try {
      const ref = await createIn(DIRECT).catch(error => {
        // Failures other than an unknown recipient go straight on, without a second try.
        if (!isUnknownRecipient(error) || !hasFallback) throw error
        return createIn(fallbackCompany!)
      })
      if (isCurrent()) await lists.actions.refreshConversations()
      return ref
    } catch (error) {
      const isUnreachable = isUnknownRecipient(error) && !hasFallback
      if (isCurrent()) set({ error: isUnreachable ? 'Personen kan ikke nås herfra.' : 'Kunne ikke åpne samtalen.' })
      throw error
    }
  }

  return async function findOrCreate(wanted: Wanted): Promise<ConversationRef> {
    const known = find(wanted)
    if (known) return known
    const key = [get().adoption, wanted.secure, wanted.email.toLowerCase()].join(':')
    // No await may come between `get` and `set`, or two presses could both create. The entry goes
    // after success and failure alike, so a failed creation can be tried again.
    const creation = running.get(key) ?? create(wanted).finally(() => running.delete(key))
    running.set(key, creation)
    return creation
  }
}

const isUnknownRecipient = (error: unknown) =>
  error instanceof ZeltoHttpError && error.status === 400 && error.code === 'unknown_recipient'

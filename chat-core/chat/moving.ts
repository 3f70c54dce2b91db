import { ZeltoHttpError, type ApiClient } from '../api/client.ts'
import { submitCommand } from '../api/commands.ts'
import { makeRef, parseRef } from '../api/refs.ts'
import type { Conversation, ConversationRef } from '../api/types.ts'
import type { ChatCache } from '../storage/chatCache.ts'
import { sameAccount } from './accountChange.ts'
import { DIRECT, findRow } from './rows.ts'
import type { ChatStore } from './state.ts'

/** Long conversations take their time. */
const TIMEOUT_MS = 60_000

export type MovePreview = { message_count?: number; member_count?: number; revokes_invite?: boolean }

export type Moving = {
  /**
   * Answers the conversation's new ref, or null when another account was opened meanwhile. Rejects with a text for the
   * person. After a failure with the code `chat_move_pending` try again with the same key; after any other take a new
   * one. The conversation opens at its new place if it was open, or if the person still waits for it (`isWanted`).
   */
  moveConversation(
    ref: ConversationRef,
    targetCompany: string,
    idempotencyKey: string,
    isWanted?: () => boolean,
  ): Promise<ConversationRef | null>
}

type MoveWorld = {
  cache: ChatCache
  /** Files that were sent to the conversation and are still on their way. */
  hasUploads(ref: ConversationRef): boolean
}

/** Takes a group or a channel to another company. Everything unsent has to be out of it first. */
export function createMoving(chat: ChatStore, { cache, hasUploads }: MoveWorld): Moving {
  const get = chat.getState
  /** The account whose move is under way. */
  let moving: number | null = null
  /** Attempts whose draft the server already has. */
  const stored = new Set<string>()

  return {
    async moveConversation(ref, target, key, isWanted = () => true) {
      const { adoption, client, companies, conversations, pending, session, activeId, replyTo } = get()
      if (!session) throw new Error('Logg inn for å flytte samtalen.')
      if (moving === adoption) throw new Error('En flytting pågår allerede.')
      if (pending.some(entry => entry.conversationId === ref) || hasUploads(ref)) {
        throw new Error('Send eller fjern ventende meldinger før du flytter samtalen.')
      }
      if (!findRow(conversations, ref)) throw new Error('Samtalen finnes ikke i listen. Åpne den på nytt.')
      const company = companies.find(({ slug }) => slug === target)
      if (!company || target === parseRef(ref).company) throw new Error('Velg et annet firma.')

      const isCurrent = sameAccount(get)
      const attempt = `${adoption}|${ref}|${target}|${key}`
      const reply = activeId === ref ? replyTo : null
      moving = adoption
      const before = findRow(conversations, ref)!
      let moved: MoveResult
      try {
        if (!stored.has(attempt)) {
          const isStored = await get().storeDraft(ref, reply?.message_seq ?? 0)
          if (!isCurrent()) return null
          if (!isStored) throw new Error('Utkastet kunne ikke lagres. Prøv igjen før du flytter samtalen.')
          stored.add(attempt)
        }
        moved = await runMoveCommand(client, ref, target, key)
      } finally {
        if (moving === adoption) moving = null
      }
      stored.delete(attempt)
      if (!isCurrent()) return null

      const newRef = makeRef(target, moved.conversation_id)
      const wasOpen = get().activeId === ref
      if (wasOpen) get().closeConversation()
      chat.setState(state => {
        const row: Conversation = {
          ...(findRow(state.conversations, ref) ?? before),
          conversation_id: newRef,
          company: target,
          company_slug: target,
          company_name: company.name,
          company_no: moved.target_company_no,
        }
        const others = state.conversations.filter(one => ![ref, newRef].includes(one.conversation_id))
        return { conversationRevision: state.conversationRevision + 1, conversations: [...others, row] }
      })
      get().moveDraft(ref, newRef)
      await cache.removeThreadCache(session, ref)
      if (!isCurrent()) return null
      await cache.saveSnapshot(session, companies, get().conversations)
      if (!isCurrent()) return null
      // One that was open goes on where it is, also behind another section.
      if (wasOpen) await get().openConversation(newRef, { movedFrom: ref })
      else if (isWanted()) await get().openConversation(newRef)
      if (!isCurrent()) return null
      if (reply && get().activeId === newRef) get().setReplyTo(reply)
      void get().refreshConversations()
      void get().refreshInbox()
      return newRef
    },
  }
}

/** `isAllowed` tells whether the person administrates the workspace. */
export const canMoveConversation = (isAllowed: boolean, row: Conversation) =>
  isAllowed
  && (row.kind === 'group' || row.kind === 'channel')
  && row.mode !== 'secure'
  && parseRef(row.conversation_id).company !== DIRECT

export function fetchMovePreview(client: ApiClient, ref: ConversationRef, target: string): Promise<MovePreview> {
  const { company, id } = parseRef(ref, client.company)
  return client.forCompany(company).get(`/api/team-chat/conversations/${encodeURIComponent(id)}/move-preview`, {
    query: { company, target_company: target },
    timeoutMs: TIMEOUT_MS,
  })
}

type MoveResult = { conversation_id: string; target_company: string; target_company_no?: number | null }

export async function runMoveCommand(
  client: ApiClient,
  ref: ConversationRef,
  target: string,
  key: string,
): Promise<MoveResult> {
  const { company, id } = parseRef(ref, client.company)
  const payload = { conversation_id: id, target_company: target }
  const { command } = await submitCommand(
    client,
    { type: 'chat.move', company, idempotency_key: key, payload },
    { query: { company }, timeoutMs: TIMEOUT_MS },
  )
  const result = command?.result as (MoveResult & { error?: string | null }) | null | undefined
  if (command?.status !== 'confirmed') {
    const message = command?.last_error || result?.error || 'Flyttingen er ikke bekreftet. Prøv igjen.'
    const code = command?.status === 'failed' ? 'chat_move_failed' : 'chat_move_pending'
    throw new ZeltoHttpError(409, message, { code, error: message })
  }
  if (result?.conversation_id !== id || result.target_company !== target) {
    throw new Error('Svaret gjelder en annen flytting. Lukk og åpne flyttingen på nytt.')
  }
  return result
}

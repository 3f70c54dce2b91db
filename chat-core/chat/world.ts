import { accountId } from '../../common/account.ts'
import { ApiClient } from '../api/client.ts'
import { RateLimitGate } from '../api/rateLimit.ts'
import type { Spans } from '../api/telemetry.ts'
import type { Transport } from '../api/transport.ts'
import type { Conversation, ConversationRef, Session } from '../api/types.ts'
import { systemClock, type Clock } from '../clock.ts'
import { SingleFlight } from '../flights.ts'
import { createNoticeStore, type NoticeStore } from '../notices/notices.ts'
import { isSecureConversation } from '../secure/conversations.ts'
import { noSecureEngine, withoutKeys, type SecureAccount, type SecureEngine } from '../secure/engine.ts'
import { createChatCache, type ChatCache } from '../storage/chatCache.ts'
import { movedTo } from './rows.ts'
import type { ChatState } from './state.ts'

/**
 * What `ChatStore` needs from outside. With an empty one the page has no cache and its secure conversations refuse to
 * send; everything else works.
 */
export type ChatWorld = {
  /** Carries the store's calls; the page's own `fetch` when left out. */
  fetch?: Transport
  clock?: Clock
  /** Answers a number in [0, 1). */
  random?: () => number
  cache?: ChatCache
  secure?: SecureEngine
  notices?: NoticeStore
  gate?: RateLimitGate
  spans?: Spans
}

/** The world as the store's parts use it, with the runner that they share. */
export type ChatCore = {
  clock: Clock
  random: () => number
  cache: ChatCache
  secure: SecureEngine
  notices: NoticeStore
  gate: RateLimitGate
  flights: SingleFlight
  clientFor(session: Session | null): ApiClient
  /** The secure side of the active account. Ask again after every wait. */
  keys(): SecureAccount
}

/** Changes the state, and tells nobody when the change says nothing new. */
export type SetChat = (change: Partial<ChatState> | ((state: ChatState) => Partial<ChatState>)) => void
export type GetChat = () => ChatState

export function createCore(world: ChatWorld, get: GetChat): ChatCore {
  const { fetch = null, clock = systemClock, random = Math.random, secure = noSecureEngine, spans } = world
  const gate = world.gate ?? new RateLimitGate(clock.now)
  return {
    clock,
    random,
    cache: world.cache ?? createChatCache(null),
    secure,
    notices: world.notices ?? createNoticeStore(clock),
    gate,
    flights: new SingleFlight(),
    clientFor(session) {
      const client = new ApiClient(fetch, { gate, spans })
      client.setSession(session)
      return client
    },
    keys() {
      const { session } = get()
      return session ? secure.forAccount(accountId(session)) : withoutKeys
    },
  }
}

/** Refreshes of one account never run twice at once; another account's don't wait for them. */
export const flightKey = (session: Session | null, name: string) => `${session?.baseUrl}|${session?.me}|${name}`

/** Where the server says that a conversation has moved to, if it does. A secure one stays secure there. */
export function followMove(keys: SecureAccount, ref: ConversationRef, error: unknown): ConversationRef | null {
  const moved = movedTo(error)
  if (moved && keys.staysSecure({ conversation_id: ref })) keys.staysSecure({ conversation_id: moved, mode: 'secure' })
  return moved
}

/**
 * The rows as this device knows them: secure conversations stay secure, and show the text that is kept here in place of
 * the server's preview.
 */
export function withSecureRows(keys: SecureAccount, rows: Conversation[]): Conversation[] {
  const shown = rows.map(answer => {
    const isOpened = keys.staysSecure(answer) && !isSecureConversation(answer)
    const row = isOpened ? { ...answer, mode: 'secure' } : answer
    const preview = keys.securePreview(row)
    return preview === null || preview === row.last_message_preview ? row : { ...row, last_message_preview: preview }
  })
  return shown.some((row, index) => row !== rows[index]) ? shown : rows
}

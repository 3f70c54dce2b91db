/*
 * Searches messages in two places and joins what they find: on the server, company by company, and
 * among the records that the secure engine keeps on this device. A search reads client, companies
 * and conversations from the chat store when it starts. Both kinds of finding become the same hit,
 * named by a reference that holds the company too, and get company and title from the conversation
 * list. After the wait for the server the account is checked again, and a search whose account has
 * changed answers nothing.
 */
import { accountId } from '../../common/account.ts'
import type { ApiClient } from '../api/client.ts'
import { makeRef, parseRef } from '../api/refs.ts'
import { searchServer } from '../api/teamChat.ts'
import type { Company, Conversation, ConversationRef, SearchResult } from '../api/types.ts'
import { sameAccount } from '../chat/accountChange.ts'
import { DIRECT, findRow } from '../chat/rows.ts'
import type { ChatStore } from '../chat/state.ts'
import { runWithConcurrency } from '../flights.ts'
import { isSecureConversation } from '../secure/conversations.ts'
import type { SecureEngine } from '../secure/engine.ts'
import { foldCase } from '../text/fold.ts'

export type SearchHit = {
  conversation_id: ConversationRef
  message_seq: number
  sender_email?: string
  created_at?: string
  snippet?: string
  company_slug: string
  conversation_title?: string
  /** Found in the texts that this device keeps of secure conversations. */
  local?: boolean
}

/** Newest first. `isWhole` is false when some company didn't answer. */
export type SearchAnswer = { hits: SearchHit[]; isWhole: boolean }

export type MessageSearch = {
  /**
   * Searches one conversation, or all of them. A search of everything that fails somewhere answers what the rest found, and
   * rejects when there is no rest.
   */
  searchMessages(
    query: string,
    options?: { conversationId?: ConversationRef; signal?: AbortSignal },
  ): Promise<SearchAnswer>
}

export const SHORTEST_QUERY = 2

/** The server never sees the texts of secure conversations, so those are searched on this device. */
export function createMessageSearch(chat: ChatStore, { secure }: { secure: SecureEngine }): MessageSearch {
  function searchSecureRecords(query: string, ref?: ConversationRef): SearchHit[] {
    const { conversations, session } = chat.getState()
    if (!session) return []
    return secure.forAccount(accountId(session)).search(query, ref).map(({ conversationRef, seq, record }) => ({
      conversation_id: conversationRef,
      message_seq: seq,
      sender_email: record.sender,
      created_at: record.at,
      snippet: snippetOf(record.text, query),
      ...placeOf(findRow(conversations, conversationRef), parseRef(conversationRef).company),
      local: true,
    }))
  }

  // The store is read again after the wait, so titles come from the list as it is by then. The
  // place is spread last, so its slug and title replace those that a result brought.
  async function searchCompany(client: ApiClient, company: string, query: string, options: SearchOptions) {
    const answer = await searchServer(client.forCompany(company), query, options)
    const { conversations } = chat.getState()
    return (answer?.results ?? []).filter(isResult).map((result): SearchHit => {
      const ref = makeRef(company, result.conversation_id)
      return { ...result, conversation_id: ref, ...placeOf(findRow(conversations, ref), company) }
    })
  }

  return {
    async searchMessages(text, { conversationId: ref, signal } = {}) {
      const query = text.trim()
      const { client, companies, conversations, session } = chat.getState()
      if (query.length < SHORTEST_QUERY || !session) return whole([])
      const isCurrent = sameAccount(chat.getState)
      if (ref) {
        const row = findRow(conversations, ref)
        // The row in the list decides: a conversation that isn't listed goes on to the server.
        if (row && isSecureConversation(row)) return whole(searchSecureRecords(query, ref))
        const options = { conversationId: ref, signal }
        const hits = await searchCompany(client, parseRef(ref, client.company).company, query, options)
        return whole(isCurrent() ? hits : [])
      }
      const failures: unknown[] = []
      const found = await runWithConcurrency(
        searchCompaniesFor(companies, conversations),
        // One company that doesn't answer must not hide what the others have.
        company => searchCompany(client, company, query, { signal }).catch((failure: unknown) => {
          // Null stands for a company that failed, an empty list for one that found nothing; the
          // check below needs the difference.
          failures.push(failure)
          return null
        }),
        { concurrency: 8, key: company => company },
      )
      if (!isCurrent()) return whole([])
      const kept = searchSecureRecords(query)
      // Throws only when this device found nothing and no company answered. DIRECT is always
      // asked, so there is a failure to throw. If one of three companies answers without hits and
      // two fail, the result is an empty list with `isWhole` false.
      if (kept.length === 0 && found.every(hits => hits === null)) throw failures[0]
      return { hits: [...kept, ...found.flatMap(hits => hits ?? [])].sort(byNewest), isWhole: failures.length === 0 }
    },
  }
}

const whole = (hits: SearchHit[]): SearchAnswer => ({ hits, isWhole: true })

const isResult = (result: SearchResult | null) =>
  typeof result?.conversation_id === 'string' && result.conversation_id !== ''

type SearchOptions = { conversationId?: ConversationRef; signal?: AbortSignal }

/**
 * `||` lets empty strings fall through too, to the company that was asked and to the plain title.
 */
const placeOf = (row: Conversation | undefined, company: string) => ({
  company_slug: row?.company_slug || company,
  conversation_title: row?.display_title || row?.title || undefined,
})

/** Companies without any conversation have nothing to find, unless the list isn't here yet. */
export function searchCompaniesFor(companies: readonly Company[], rows: readonly Conversation[]): string[] {
  const withRows = new Set(rows.map(row => parseRef(row.conversation_id).company))
  const slugs = companies.map(company => company.slug).filter(slug => rows.length === 0 || withRows.has(slug))
  return [...slugs, DIRECT]
}

const BEFORE = 60
const LENGTH = 160

function snippetOf(text: string, query: string): string {
  // A match at 100 starts the snippet at 40, with «…» before it, and takes the characters 40 to
  // 199. A match at 10 would give -50, so the snippet starts at 0 without «…», as it does when
  // there is no match (-1).
  const start = Math.max(0, foldCase(text).indexOf(foldCase(query)) - BEFORE)
  return `${start ? '…' : ''}${text.slice(start, start + LENGTH)}`
}

/**
 * Compares the times as text. A hit without a time counts as '' and ends up last; equal times keep
 * their order, with this device's hits before the server's.
 */
function byNewest({ created_at: a = '' }: SearchHit, { created_at: b = '' }: SearchHit): number {
  return a < b ? 1 : a > b ? -1 : 0
}

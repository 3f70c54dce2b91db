import { useEffect, useState } from 'react'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { filterHitsBySnippet, SearchHitCache, shortErrorReason } from '../../chat-core/search/hits.ts'
import { SHORTEST_QUERY, type SearchHit } from '../../chat-core/search/messageSearch.ts'
import { useStores } from '../stores.tsx'

export type MessageSearchState = {
  hits: SearchHit[]
  searching: boolean
  /** Why the last search failed; the hits are older then. */
  error: string | null
}

const nothing: MessageSearchState = { hits: [], searching: false, error: null }
const typingPauseMs = 150

/** Finds messages while somebody types: in one conversation, or in all of them. */
export function useMessageSearch(
  query: string,
  conversationId?: ConversationRef,
): MessageSearchState & { retry: () => void } {
  const { messageSearch } = useStores()
  const [cache] = useState(() => new SearchHitCache())
  const text = query.trim()
  const [state, setState] = useState({ text: '', ...nothing })
  if (state.text !== text) setState({ text, ...begin(text, state.hits, cache.get(text, conversationId)) })

  const { searching } = state
  useEffect(() => {
    if (!searching) return
    const controller = new AbortController()
    const { signal } = controller
    const pause = setTimeout(async () => {
      try {
        const { hits, isWhole } = await messageSearch.searchMessages(text, { conversationId, signal })
        if (signal.aborted) return
        // Otherwise what is missing now would be missing for as long as the field is there.
        if (isWhole) cache.set(text, hits, conversationId)
        setState({ text, ...nothing, hits })
      } catch (failure) {
        if (!signal.aborted) setState(last => ({ ...last, searching: false, error: shortErrorReason(failure) }))
      }
    }, typingPauseMs)
    return () => {
      clearTimeout(pause)
      controller.abort()
    }
  }, [messageSearch, cache, text, conversationId, searching])
  return { ...state, retry: () => setState(last => ({ ...last, searching: true, error: null })) }
}

/** What shows until the answer comes: the same search's last one, or whatever of the hits so far fits too. */
function begin(text: string, hits: readonly SearchHit[], known: SearchHit[] | undefined): MessageSearchState {
  if (text.length < SHORTEST_QUERY) return nothing
  return known ? { ...nothing, hits: known } : { hits: filterHitsBySnippet(hits, text), searching: true, error: null }
}

/** What a search field shows while its search is on the way, and what it says about it. */
import { ZeltoHttpError } from '../api/client.ts'
import { errorText } from '../api/errorText.ts'
import type { ConversationRef } from '../api/types.ts'
import { foldCase, foldForSearch } from '../text/fold.ts'
import { SHORTEST_QUERY, type SearchHit } from './messageSearch.ts'

/** The answers of one search field; those that weren't looked at for the longest time go first. */
export class SearchHitCache {
  private readonly answers = new Map<string, SearchHit[]>()
  private readonly limit: number

  constructor(limit = 40) {
    this.limit = limit
  }

  get size(): number {
    return this.answers.size
  }

  key(query: string, scope: ConversationRef | '' = ''): string {
    // The server tells «før» from «for».
    return `${scope}|${foldCase(query.trim())}`
  }

  get(query: string, scope?: ConversationRef): SearchHit[] | undefined {
    const hits = this.answers.get(this.key(query, scope))
    if (hits) this.set(query, hits, scope)
    return hits
  }

  set(query: string, hits: SearchHit[], scope?: ConversationRef): void {
    const key = this.key(query, scope)
    this.answers.delete(key)
    this.answers.set(key, hits)
    for (const oldest of this.answers.keys()) {
      if (this.answers.size <= this.limit) break
      this.answers.delete(oldest)
    }
  }

  clear(): void {
    this.answers.clear()
  }
}

/** The earlier hits that also fit a longer query. */
export function filterHitsBySnippet(hits: readonly SearchHit[], query: string): SearchHit[] {
  const folded = foldForSearch(query)
  return folded ? hits.filter(hit => foldForSearch(hit.snippet ?? '').includes(folded)) : []
}

export type SearchStatus = {
  kind: 'short' | 'error' | 'searching' | 'empty' | 'hits'
  text: string
  /** Offer to search again. */
  retry: boolean
}

export function searchStatusLine({ query, hits, searching, error, stale }: {
  query: string
  /** How many are shown. */
  hits: number
  searching: boolean
  error?: string | null
  /** The hits are those of the query before. */
  stale?: boolean
}): SearchStatus {
  const text = query.trim()
  if (text.length < SHORTEST_QUERY) return { kind: 'short', text: 'Skriv minst 2 tegn.', retry: false }
  if (error) {
    const shown = hits ? ' Treffene under er fra forrige svar.' : ''
    return { kind: 'error', text: `Søket kunne ikke fullføres: ${error}${shown}`, retry: true }
  }
  if (searching) return { kind: 'searching', text: hits ? '' : 'Søker…', retry: false }
  if (!hits) return { kind: 'empty', text: `Ingen meldinger inneholder «${text}».`, retry: false }
  return { kind: 'hits', text: stale ? 'Viser forrige svar.' : '', retry: false }
}

/** Why a search failed, in a few words that end the sentence about it. */
export function shortErrorReason(failure: unknown): string {
  if (failure instanceof ZeltoHttpError && failure.isAuth) return 'du må logge inn på nytt'
  if (failure instanceof ZeltoHttpError && failure.status >= 500) return 'tjenesten svarte ikke'
  if (failure instanceof Error && /abort/i.test(failure.message)) return 'forespørselen ble avbrutt'
  if (failure instanceof ZeltoHttpError && failure.status === 0) return 'ingen forbindelse'
  return errorText(failure, 'ukjent feil')
}

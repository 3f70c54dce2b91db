import { createStore, type StoreApi } from 'zustand/vanilla'
import type { ApiClient } from '../api/client.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { fetchFeedUnreadTotals } from './companies.ts'

/** How many posts are new, for the badge of the section. */
export type FeedUnreadState = {
  total: number
  byCompany: Readonly<Record<string, number>>
  /** Stays quiet when it fails. A company that can't be counted keeps its count. */
  refresh(companies: readonly string[], client?: ApiClient): Promise<void>
  noteSeen(companies: readonly string[]): void
  reset(): void
}

export type FeedUnreadStore = StoreApi<FeedUnreadState>

const nothing = { total: 0, byCompany: {} }

export function createFeedUnreadStore(chat: ChatStore): FeedUnreadStore {
  let running: Promise<void> | null = null
  /** What was seen while a count was under way is no news in its answer. */
  let seen = new Set<string>()

  const store = createStore<FeedUnreadState>((set, get) => {
    async function count(companies: readonly string[], client: ApiClient): Promise<void> {
      const isCurrent = sameAccount(chat.getState)
      seen = new Set()
      const { byCompany, failed = [] } = await fetchFeedUnreadTotals(client, companies)
      if (!isCurrent()) return
      const known = get().byCompany
      for (const company of failed) if (known[company]) byCompany[company] = known[company]
      for (const company of seen) if (byCompany[company]) byCompany[company] = 0
      set({ byCompany, total: sumOf(byCompany) })
    }

    return {
      ...nothing,

      refresh(companies, client = chat.getState().client) {
        if (!chat.getState().session) {
          get().reset()
          return Promise.resolve()
        }
        if (client.gate.isRateLimited()) return Promise.resolve()
        if (running) return running
        const run = count(companies, client).finally(() => {
          if (running === run) running = null
        })
        running = run
        return run
      },

      noteSeen(companies) {
        for (const company of companies) seen.add(company)
        const { byCompany } = get()
        if (!companies.some(company => byCompany[company])) return
        const left = Object.fromEntries(
          Object.entries(byCompany).map(([company, unread]) => [company, companies.includes(company) ? 0 : unread]),
        )
        set({ byCompany: left, total: sumOf(left) })
      },

      reset() {
        running = null
        set(nothing)
      },
    }
  })
  onAccountChange(chat, () => store.getState().reset())
  return store
}

const sumOf = (counts: Readonly<Record<string, number>>) => Object.values(counts).reduce((sum, count) => sum + count, 0)

import { createStore, type StoreApi } from 'zustand/vanilla'
import { askGrowth, saveGrowthSettings, type GrowthSuggestion } from '../api/automations.ts'
import type { ApiClient } from '../api/client.ts'
import type { ConversationRef } from '../api/types.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { changeFailureText, statusOf } from './failures.ts'

export type GrowthWishState = {
  /** What somebody wants to see, in their own words. */
  wish: string
  suggestion: GrowthSuggestion | null
  busy: '' | 'ask' | 'share' | 'apply'
  error: string
  setWish(wish: string): void
  /** `share` also shows the suggestion to all in the channel. */
  ask(share: boolean): Promise<void>
  /** Takes the suggested settings. Answers what changed, or null when they weren't saved. */
  apply(revision: number): Promise<readonly string[] | null>
  drop(): void
}
export type GrowthWishStore = StoreApi<GrowthWishState>

/** Settings for a channel about customers, asked for in plain words. */
export function createGrowthWish(chat: ChatStore, ref: ConversationRef): GrowthWishStore {
  return createStore<GrowthWishState>()((set, get) => {
    async function run<Answer>(
      busy: GrowthWishState['busy'],
      work: (client: ApiClient) => Promise<Answer>,
      onFailure: (error: unknown) => Partial<GrowthWishState>,
    ): Promise<Answer | null> {
      if (get().busy) return null
      const isCurrent = sameAccount(chat.getState)
      set({ busy, error: '' })
      try {
        const answer = await work(chat.getState().client)
        return isCurrent() ? answer : null
      } catch (error) {
        if (isCurrent()) set(onFailure(error))
        return null
      } finally {
        set({ busy: '' })
      }
    }

    return {
      wish: '',
      suggestion: null,
      busy: '',
      error: '',
      setWish: wish => set({ wish }),
      drop: () => set({ suggestion: null }),

      async ask(share) {
        const question = get().wish.trim()
        if (!question) return
        const suggestion = await run(
          share ? 'share' : 'ask',
          client => askGrowth(client, ref, question, share),
          error => ({ suggestion: null, error: askFailureText(error) }),
        )
        if (suggestion) set({ suggestion })
      },

      async apply(revision) {
        const { suggestion } = get()
        if (!suggestion) return null
        const saved = await run(
          'apply',
          client => saveGrowthSettings(client, ref, suggestion.config, suggestion.revision ?? revision),
          error => ({ error: statusOf(error) === 409 ? OVERTAKEN : askFailureText(error) }),
        )
        if (!saved) return null
        set({ suggestion: null, wish: '' })
        return saved.changed
      },
    }
  })
}

const OVERTAKEN = 'Noen andre endret innstillingene mens forslaget sto her. Spør på nytt, så regnes det om.'

function askFailureText(error: unknown): string {
  const status = statusOf(error)
  if (status === 502 || status === 503) {
    return 'Fikk ikke et forslag denne gangen. Prøv å skrive det litt annerledes, eller still inn i menyen under.'
  }
  return changeFailureText(error, 'spørsmål')
}

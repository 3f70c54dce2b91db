import { createStore, type StoreApi } from 'zustand/vanilla'
import type { Company } from '../api/types.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import type { ChatState, ChatStore } from '../chat/state.ts'
import { sleep, systemClock, type Clock } from '../clock.ts'
import type { Profile } from '../profile/profile.ts'
import { isRecord } from '../values.ts'

/** Which companies the person follows in the feed. The choice follows them from device to device. */
export type CompanyNewsSelectionState = {
  /** Null: every company of the person, also one that they join later. */
  selection: readonly string[] | null
  /** The stored choice has been read, or couldn't be. */
  loaded: boolean
  /** A choice holds here, but wasn't stored. */
  error: string | null
  load(): Promise<void>
  choose(companies: readonly string[]): Promise<void>
}

export type CompanyNewsSelectionStore = StoreApi<CompanyNewsSelectionState>

/** Others write this setting too: what they keep beside the companies stays. */
const SETTING = 'companyNews'
const READ_MS = 6000
const notSavedText = 'Valget vises nå, men ble ikke lagret.'

const nothing = { selection: null, loaded: false, error: null }

export function createCompanyNewsSelectionStore(
  chat: ChatStore,
  { profile, clock = systemClock }: { profile: Profile; clock?: Clock },
): CompanyNewsSelectionStore {
  let running: Promise<void> | null = null
  /** Of several choices only the last one's answer counts. */
  let choices = 0

  const store = createStore<CompanyNewsSelectionState>((set, get) => {
    async function read(): Promise<void> {
      const isSameAccount = sameAccount(chat.getState)
      const turn = choices
      // Whoever waits for news reads those of every company rather than none.
      const inTime = sleep(clock, READ_MS).then(() => null)
      const settings = await Promise.race([profile.readSettings(chat.getState().client), inTime]).catch(() => null)
      if (isSameAccount() && turn === choices) set({ selection: readNewsSelection(settings?.[SETTING]), loaded: true })
    }

    return {
      ...nothing,

      load() {
        if (!chat.getState().session || get().loaded) return Promise.resolve()
        if (running) return running
        const run = read().finally(() => {
          if (running === run) running = null
        })
        running = run
        return run
      },

      async choose(chosen) {
        const { client, companies, session } = chat.getState()
        const isSameAccount = sameAccount(chat.getState)
        const turn = ++choices
        const isCurrent = () => isSameAccount() && turn === choices
        const selection = normalizeNewsSelection(chosen, companies)
        set({ selection, loaded: true, error: null })
        if (!session) return
        try {
          const settings = await profile.profileSettingsUpdate(client, stored => ({
            ...stored,
            [SETTING]: { ...(isRecord(stored[SETTING]) && stored[SETTING]), companies: selection },
          }))
          const saved = settings[SETTING]
          if (!isRecord(saved) || Object.keys(saved).length === 0) throw new Error('feed: the choice is not in the answer')
          if (isCurrent()) set({ selection: readNewsSelection(saved) })
        } catch {
          if (isCurrent()) set({ error: notSavedText })
        }
      },
    }
  })
  onAccountChange(chat, () => {
    running = null
    store.setState(nothing)
  })
  return store
}

export function readNewsSelection(stored: unknown): string[] | null {
  if (!isRecord(stored) || !Array.isArray(stored.companies)) return null
  return stored.companies.filter(company => typeof company === 'string' && company !== '')
}

/** Null when all are chosen. */
export function normalizeNewsSelection(chosen: readonly string[], companies: readonly Company[]): string[] | null {
  const selection = [...new Set(chosen)].filter(Boolean)
  return companies.length > 0 && companies.every(({ slug }) => selection.includes(slug)) ? null : selection
}

/** Those of the person's companies that they follow. */
export function visibleNewsCompanies(
  selection: readonly string[] | null,
  companies: readonly Pick<Company, 'slug'>[],
): string[] {
  const mine = companies.map(({ slug }) => slug).filter(Boolean)
  return selection ? selection.filter(company => mine.includes(company)) : mine
}

/** The same while the person's companies aren't known yet. */
export function followedCompanies(
  { companies, company }: Pick<ChatState, 'companies' | 'company'>,
  selection: readonly string[] | null,
): string[] {
  if (companies.length > 0) return visibleNewsCompanies(selection, companies)
  return [...(selection ?? [company])].filter(Boolean)
}

import { createStore, type StoreApi } from 'zustand/vanilla'
import {
  casePageSize, customerServiceItemText, fetchCompanyInboxAccounts, listCustomerServiceItems, type CaseChannel,
  type CompanyInboxAccount, type TicketScope, type WorkItem, type WorkItemPage,
} from '../api/cases.ts'
import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { readOn } from '../pages.ts'
import { keepSame } from '../values.ts'

type CasesFields = {
  items: readonly WorkItem[]
  accounts: readonly CompanyInboxAccount[]
  accountsFailed: boolean
  /** The mailbox that is chosen; '' for all of them. */
  account: string
  /** What stands in the search field. */
  query: string
  scope: TicketScope
  loading: boolean
  failed: boolean
  hasMore: boolean
  partial: boolean
  notice: string | null
  opened: WorkItem | null
  /** What was written in the open case; null: not here yet. */
  text: string | null
  textFailed: boolean
}

const nothing: CasesFields = {
  items: [], accounts: [], accountsFailed: false, account: '', query: '', scope: 'mine', loading: false, failed: false,
  hasMore: false, partial: false, notice: null, opened: null, text: null, textFailed: false,
}

export type CasesState = CasesFields & {
  /** Begins anew with this channel, and answers how to leave it. */
  show(company: string, channel: CaseChannel): () => void
  loadAccounts(): Promise<void>
  /** Only types; `refresh` searches. */
  setQuery(text: string): void
  /** The first page of what stands in the search field. Does nothing while that is on its way. */
  refresh(): Promise<void>
  loadMore(): Promise<void>
  /** Asks again for what didn't come, whatever has been typed since. */
  retry(): Promise<void>
  chooseAccount(id: string): void
  chooseScope(scope: TicketScope): void
  open(item: WorkItem): void
  loadText(): Promise<void>
  /** Answers whether a case was open. */
  close(): boolean
}
export type CasesStore = StoreApi<CasesState>

type Listing = { search: string; isMore: boolean }

/** The list of one channel in one company, and the case that is open in it. */
export function createCasesStore(chat: ChatStore): CasesStore {
  // An answer counts as long as what it was asked for is still the newest of its kind.
  let place: { company: string; channel: CaseChannel } | null = null
  let listing: Listing | null = null
  let reading: object | null = null
  /** Further pages belong to this search, whatever has been typed since. */
  let searched = ''
  let missing: Listing | null = null

  const store = createStore<CasesState>()((set, get) => {
    async function load(isMore: boolean, search = isMore ? searched : get().query.trim()): Promise<void> {
      const { account, items, scope } = get()
      // The newest search counts, whatever else is on its way.
      if (!place?.company || (listing && (isMore || (!listing.isMore && listing.search === search)))) return
      const mine = (listing = { search, isMore })
      const { channel, company } = place
      const { client } = chat.getState()
      set({ loading: true, failed: false })
      let page: WorkItemPage | null = null
      const ask = async (offset: number) => {
        if (listing !== mine) throw new Error('Another list is wanted')
        page = await listCustomerServiceItems(client, company, channel, { account, query: search, scope, offset })
        return { rows: page.items, hasMore: page.hasMore }
      }
      try {
        const { rows, hasMore } = isMore ? await readOn(items, { ask, idOf: ({ id }) => id, size: casePageSize }) : await ask(0)
        if (listing !== mine) return
        searched = search
        const { notice = null, partial } = page!
        set({ items: keepSame(items, isMore ? merged(items, rows) : rows), hasMore, notice, partial })
      } catch {
        if (listing !== mine) return
        missing = mine
        set({ failed: true })
      }
      if (listing !== mine) return
      listing = null
      set({ loading: false })
    }

    /** Another list: nothing of the one before may come into it. */
    function start(choice: Partial<CasesFields>): void {
      listing = null
      set({ ...choice, items: [], hasMore: false, partial: false, notice: null })
      void load(false)
    }

    return {
      ...nothing,

      show(company, channel) {
        const mine = (place = { company, channel })
        reading = null
        start(nothing)
        if (channel === 'shared' || channel === 'mine') void get().loadAccounts()
        return () => {
          if (place !== mine) return
          place = listing = reading = null
          set(nothing)
        }
      },

      async loadAccounts() {
        const here = place
        if (!here?.company) return
        set({ accountsFailed: false })
        const accounts = await fetchCompanyInboxAccounts(chat.getState().client, here.company).catch(() => null)
        if (place === here) set(accounts ? { accounts } : { accountsFailed: true })
      },

      setQuery: query => set({ query }),
      refresh: () => load(false),
      async loadMore() {
        if (get().hasMore) await load(true)
      },
      async retry() {
        if (get().failed && missing) await load(missing.isMore, missing.search)
      },
      chooseAccount: account => start({ account }),
      chooseScope: scope => start({ scope }),

      open(item) {
        set({ opened: item })
        // A ticket has a screen of its own.
        if (item.channel !== 'tickets') void get().loadText()
      },

      async loadText() {
        const { opened } = get()
        if (!place || !opened) return
        const mine = (reading = {})
        set({ text: null, textFailed: false })
        const text = await customerServiceItemText(chat.getState().client, place.company, opened).catch(() => null)
        if (reading === mine) set(text === null ? { textFailed: true } : { text })
      },

      close() {
        reading = null
        const wasOpen = get().opened !== null
        if (wasOpen) set({ opened: null, text: null, textFailed: false })
        return wasOpen
      },
    }
  })
  onAccountChange(chat, () => {
    place = listing = reading = null
    store.setState(nothing)
  })
  return store
}

/** What comes again keeps its place and takes the newer texts. */
function merged(items: readonly WorkItem[], page: readonly WorkItem[]): WorkItem[] {
  const all = new Map(items.map(item => [item.id, item]))
  for (const item of page) all.set(item.id, item)
  return [...all.values()]
}

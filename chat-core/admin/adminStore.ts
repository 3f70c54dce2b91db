import { createStore, type StoreApi } from 'zustand/vanilla'
import {
  getActivitySummary, getPageCatalog, getPageRules, getUserActivity, listAdminUsers, putPageRules,
  type ActivitySummary, type AdminUser, type AdminWindow, type PageCatalogEntry, type PageEffect, type PageRules,
  type PageRulesChange, type UserActivityLog,
} from '../api/admin.ts'
import { onAccountChange } from '../chat/accountChange.ts'
import { failureTeller } from '../chat/failureTeller.ts'
import type { ChatStore } from '../chat/state.ts'
import type { NoticeStore } from '../notices/notices.ts'
import { displayNameFromEmail, inNorwegianOrder } from '../text/names.ts'
import { keepSame } from '../values.ts'
import { withPageRules } from './pageAccess.ts'
import { adminErrorText, type AdminSection } from './texts.ts'

type AdminFields = {
  section: AdminSection
  window: AdminWindow
  /** Of that window. */
  summary: ActivitySummary | null
  loading: boolean
  error: string | null
  /** The person whose own log is open. */
  activeUser: string | null
  activeUserCompanyNo: number | null
  userLog: UserActivityLog | null
  loadingUser: boolean
  userError: string | null
  /** The company and the person whose pages are opened and closed. */
  accessCompany: string
  accessUsers: readonly AdminUser[]
  accessUser: string | null
  catalog: readonly PageCatalogEntry[]
  /** People and pages are on their way. */
  loadingAccess: boolean
  accessError: string | null
  /** Of the chosen person. */
  rules: PageRules | null
  loadingRules: boolean
  rulesError: string | null
  saving: boolean
}

export type AdminState = AdminFields & {
  setSection(section: AdminSection): void
  setWindow(window: AdminWindow): void
  refresh(): Promise<void>
  /** Fetches anew what is on the screen. */
  reload(): void
  openUser(email: string, companyNo?: number | null): Promise<void>
  closeUser(): void
  /** Shows who may open what. Left out: the company that was chosen last, then that of the chat. */
  openAccess(target?: { company?: string; companyNo?: number | null; email?: string }): void
  selectAccessCompany(slug: string): Promise<void>
  selectAccessUser(email: string): Promise<void>
  clearAccessUser(): void
  /** Without an effect the person's own rule goes. */
  setPage(href: string, effect: PageEffect | null): Promise<void>
  /** Closes everything that isn't allowed, or opens what isn't blocked. */
  setRestricted(on: boolean): Promise<void>
  reset(): void
}

export type AdminStore = StoreApi<AdminState>

/** Where a person's pages are opened and closed. */
export const accessPlace = (company: string, email: string) => `page-access ${company} ${email}`

const noRules = { rules: null, loadingRules: false, rulesError: null, saving: false }
const nothing: Omit<AdminFields, 'window'> = {
  section: 'presence', summary: null, loading: false, error: null,
  activeUser: null, activeUserCompanyNo: null, userLog: null, loadingUser: false, userError: null,
  accessCompany: '', accessUsers: [], accessUser: null, catalog: [], loadingAccess: false, accessError: null,
  ...noRules,
}

/** What the administrators of the platform see and decide. */
export function createAdminStore(chat: ChatStore, { notices }: { notices: NoticeStore }): AdminStore {
  // An answer counts as long as what it was asked for is still the newest of its kind.
  let summing = {}
  let logging = {}
  let listing = {}
  let reading = {}
  /** Changes of rules go out one after the other. */
  let saves: Promise<unknown> = Promise.resolve()
  /** The newest of them. */
  let saving = {}
  /** Another account has nothing to do with any of it. */
  let account = {}
  const client = () => chat.getState().client

  const store = createStore<AdminState>()((set, get) => {
    const closedUser = () => {
      logging = {}
      return { activeUser: null, activeUserCompanyNo: null, userLog: null, loadingUser: false, userError: null }
    }

    async function readRules(company: string, email: string, api = client()): Promise<void> {
      const mine = (reading = {})
      try {
        const rules = await getPageRules(api, company, subjectOf(email))
        if (mine === reading) set(state => ({ rules: state.rules ? keepSame(state.rules, rules) : rules, loadingRules: false }))
      } catch (failure) {
        if (mine !== reading) return
        const text = adminErrorText(failure, 'Kunne ikke hente sidetilgangen.')
        // What became of a change says more.
        set(({ rulesError }) => ({ loadingRules: false, rulesError: rulesError ?? text }))
      }
    }

    async function save(change: PageRulesChange): Promise<void> {
      const { accessCompany: company, accessUser: email } = get()
      if (!company || !email) return
      // By the time that it is sent, another account may be open.
      const api = client().forCompany(company)
      const [mine, since] = [(saving = {}), account]
      const isShown = () => since === account && get().accessCompany === company && get().accessUser === email
      set({ saving: true, rulesError: null })
      const tellFailure = failureTeller(chat, notices, accessPlace(company, email))
      const run = async () => {
        try {
          await putPageRules(api, company, subjectOf(email), change)
          if (isShown()) set(({ rules }) => ({ rules: rules && withPageRules(rules, change) }))
        } catch (failure) {
          const text = adminErrorText(failure, 'Kunne ikke lagre.')
          if (isShown()) set({ rulesError: text })
          tellFailure(`Sidetilgangen til ${displayNameFromEmail(email)}`, text)
        }
        // Also after a failure: the answer alone may have got lost.
        if (isShown()) await readRules(company, email, api)
      }
      saves = saves.then(run)
      await saves
      if (mine === saving) set({ saving: false })
    }

    return {
      ...nothing,
      window: '24h',

      setSection(section) {
        set({ section, ...closedUser() })
        if (section === 'access') {
          if (!get().accessCompany) get().openAccess()
        } else if (!get().summary) void get().refresh()
      },

      setWindow(window) {
        // Its numbers would stand under the wrong button.
        if (window !== get().window) set({ window, summary: null })
        void get().refresh()
      },

      async refresh() {
        const mine = (summing = {})
        set({ loading: true })
        try {
          const summary = await getActivitySummary(client(), get().window)
          if (mine === summing) set({ summary, loading: false, error: null })
        } catch (failure) {
          if (mine === summing) set({ loading: false, error: adminErrorText(failure, 'Kunne ikke hente aktiviteten.') })
        }
      },

      reload() {
        const { accessCompany: company, accessUser, activeUser, activeUserCompanyNo, section } = get()
        if (activeUser) void get().openUser(activeUser, activeUserCompanyNo)
        else if (section === 'access') get().openAccess({ company, email: accessUser ?? undefined })
        else void get().refresh()
      },

      async openUser(email, companyNo = null) {
        const mine = (logging = {})
        set({ activeUser: email, activeUserCompanyNo: companyNo, userLog: null, loadingUser: true, userError: null })
        try {
          const userLog = await getUserActivity(client(), email)
          if (mine === logging) set({ userLog, loadingUser: false })
        } catch (failure) {
          if (mine === logging) set({ loadingUser: false, userError: adminErrorText(failure, 'Kunne ikke hente loggen.') })
        }
      },

      closeUser: () => set(closedUser()),

      openAccess({ company, companyNo, email } = {}) {
        const { companies, company: current } = chat.getState()
        const numbered = companyNo ? companies.find(one => one.company_no === companyNo)?.slug : ''
        const slug = company || numbered || get().accessCompany || current
        set({ section: 'access', ...closedUser() })
        void get().selectAccessCompany(slug)
        if (email) void get().selectAccessUser(email)
      },

      async selectAccessCompany(slug) {
        const mine = (listing = {})
        get().clearAccessUser()
        set({ accessCompany: slug, accessUsers: [], catalog: [], loadingAccess: slug !== '', accessError: null })
        if (!slug) return
        try {
          const [users, catalog] = await Promise.all([listAdminUsers(client(), slug), getPageCatalog(client(), slug)])
          if (mine !== listing) return
          const accessUsers = users.toSorted((a, b) => inNorwegianOrder(nameOf(a), nameOf(b)))
          set({ accessUsers, catalog, loadingAccess: false })
        } catch (failure) {
          if (mine !== listing) return
          set({ loadingAccess: false, accessError: adminErrorText(failure, 'Kunne ikke hente brukerne.') })
        }
      },

      async selectAccessUser(email) {
        set({ ...noRules, accessUser: email, loadingRules: true })
        await readRules(get().accessCompany, email)
      },

      clearAccessUser() {
        reading = {}
        set({ ...noRules, accessUser: null })
      },

      setPage: (href, effect) => save(effect ? { set: { [href]: effect } } : { clear: [href] }),
      setRestricted: on => save({ restricted: on }),

      reset() {
        summing = {}
        listing = {}
        account = {}
        get().clearAccessUser()
        set({ ...nothing, ...closedUser() })
      },
    }
  })

  onAccountChange(chat, () => store.getState().reset())
  return store
}

/** Whether what is on the screen couldn't be fetched. */
export function isMissing(state: AdminState): boolean {
  const { accessError, accessUser, activeUser, error, rules, rulesError, section, userError } = state
  if (activeUser) return userError !== null
  if (section !== 'access') return error !== null
  return accessError !== null || (accessUser !== null && !rules && rulesError !== null)
}

const subjectOf = (email: string) => `user:${email}`
const nameOf = ({ display_name: name, email }: AdminUser) => name || email

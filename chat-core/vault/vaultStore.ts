import { createStore, type StoreApi } from 'zustand/vanilla'
import { isUnanswered, whenToAskAgain, type ApiClient } from '../api/client.ts'
import {
  getVaultSecret, isStaffSession, listVaultSecrets, loadVaultAudit, revealVaultSecret,
  setVaultSecretStatus, shareVaultSecret, unshareVaultSecret, updateVaultSecret, type VaultAuditEvent, type VaultDetail,
  type VaultInput, type VaultLevel, type VaultScope, type VaultSecret, type VaultStatus,
} from '../api/vault.ts'
import { onAccountChange, onCompanyChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import { askAgain, type Again } from '../flights.ts'
import type { NoticeStore } from '../notices/notices.ts'
import { vaultErrorMessage } from './errors.ts'
import { createNewEntry } from './newEntry.ts'

/** Where the open entry, or the one that is being written, says what became of a change. */
export const OPEN_ENTRY = 'vault entry'
export const vaultRevealMs = 30_000
const UNLOCK_MS = 600_000
const MAYBE_SAVED = 'Fikk ikke svar fra Zelto. Oppføringen kan være lagret likevel, så se i listen før du prøver igjen.'

/** Answers whether the person proved who they are. */
export type UnlockHook = () => Promise<boolean>

type VaultFields = {
  /** When the person last proved who they are. */
  unlockedAt: number | null
  unlocking: boolean
  unlockError: string | null
  scope: VaultScope
  query: string
  includeDisabled: boolean
  secrets: readonly VaultSecret[]
  loaded: boolean
  loading: boolean
  error: string | null
  /** The open entry, with the company in which it was opened: that one is asked for it, whichever is chosen since. */
  active: (VaultDetail & { company: string }) | null
  loadingDetail: boolean
  detailError: string | null
  /** The one place that ever holds a value which came from the server. */
  revealed: { secretId: string; value: string; until: number } | null
  revealing: boolean
  revealError: string | null
  events: readonly VaultAuditEvent[]
  loadingEvents: boolean
  eventsError: string | null
  /** Something is being written; whatever else is to be written waits for the person to ask again. */
  saving: boolean
  saveError: string | null
}

const nothing: VaultFields = {
  unlockedAt: null, unlocking: false, unlockError: null,
  scope: 'company', query: '', includeDisabled: false, secrets: [], loaded: false, loading: false, error: null,
  active: null, loadingDetail: false, detailError: null, revealed: null, revealing: false, revealError: null,
  events: [], loadingEvents: false, eventsError: null, saving: false, saveError: null,
}

export type VaultState = VaultFields & {
  /** Whether the account has a vault; null: not known yet. */
  supported: boolean | null
  /** The machine can ask who somebody is, so the vault opens for them alone. */
  hasUnlock: boolean
  /** Grows whenever the vault was emptied. What a screen holds of it goes then, too. */
  epoch: number

  /** Asks whether the account has a vault. A question that failed is a no, and is asked again. */
  probe(): void
  setUnlockHook(hook: UnlockHook | null): void
  unlock(): Promise<boolean>
  /** Forgets everything. */
  lock(): void
  /** Answers whether the time was up. */
  lockIfLapsed(now?: number): boolean
  setScope(scope: VaultScope): void
  /** Whoever types decides when to `refresh`. */
  setQuery(query: string): void
  setIncludeDisabled(on: boolean): void
  refresh(): Promise<void>
  open(id: string): Promise<void>
  /** The entry that couldn't be read. */
  openAgain(): Promise<void>
  /** Brings the open entry up to date. It stays as it is when that fails. */
  renew(): Promise<void>
  close(): void
  reveal(): Promise<void>
  /** Also drops a value that is on its way. */
  hide(): void
  loadAudit(): Promise<void>
  /** A new entry. `company` is the one in which the person began to write. */
  save(input: VaultInput, target: { company: string }): Promise<VaultSecret | null>
  /** Of an entry that is there only what the person changed is given: the rest stays as colleagues have it by now. */
  saveChanges(changes: Partial<VaultInput>, target: { company: string; id: string }): Promise<VaultSecret | null>
  setStatus(status: VaultStatus): Promise<boolean>
  share(email: string, level: VaultLevel): Promise<boolean>
  unshare(email: string): Promise<boolean>
  /** What went wrong with one change says nothing about the next. */
  dismissError(): void
}
export type VaultStore = StoreApi<VaultState>

/** Ten minutes count from the unlock, however much was done since. A clock that was set back locks. */
export function isVaultLocked({ hasUnlock, unlockedAt }: VaultState, now: number): boolean {
  return hasUnlock && !(unlockedAt !== null && now >= unlockedAt && now - unlockedAt <= UNLOCK_MS)
}

export const revealSecondsLeft = (until: number, now: number) => Math.max(0, Math.ceil((until - now) / 1000))

type World = { notices: NoticeStore; clock?: Clock }

/** What a company keeps secret. Nothing of it outlives the screen: the store writes nothing down. */
export function createVaultStore(chat: ChatStore, { notices, clock = systemClock }: World): VaultStore {
  let hook: UnlockHook | null = null
  let hideTimer: unknown
  // An answer counts as long as what it was asked for is still the newest of its kind.
  let listing: object | null = null
  let opened: object | null = null
  /** The entry that was opened last. */
  let asked = ''
  let showing: object | null = null
  let writing: object | null = null
  let stopProbing = () => {}
  const newEntry = createNewEntry()

  const clientFor = (company: string): ApiClient => chat.getState().client.forCompany(company)

  const store = createStore<VaultState>()((set, get) => {
    const isLocked = () => isVaultLocked(get(), clock.now())

    function forgetValue(): Pick<VaultFields, 'revealed' | 'revealing'> {
      clock.clearTimeout(hideTimer)
      showing = null
      return { revealed: null, revealing: false }
    }

    /** The list holds the chosen company's entries, so an entry of another one has no place in it. */
    function list(company: string, change: (secrets: readonly VaultSecret[]) => readonly VaultSecret[]) {
      if (chat.getState().company !== company) return
      set(({ secrets }) => ({ secrets: change(secrets) }))
      // One that was asked for before doesn't know of the change.
      if (listing) void get().refresh()
    }

    const place = (company: string, secret: VaultSecret) => list(company, secrets =>
      get().includeDisabled || secret.status === 'active'
        ? upsertVaultSecret(secrets, secret)
        : secrets.filter(one => one.secret_id !== secret.secret_id))

    /**
     * Sends a change. Its answer counts for the entry, company and account that it was made for: `apply` runs while
     * that entry is still open, and a failure that has no place on the screen any more comes as a notice. `thing` names what
     * is changed: trying that again takes its notice away.
     */
    async function write<Answer>(
      company: string,
      thing: string,
      failed: string,
      send: (client: ApiClient) => Promise<Answer>,
      done: (answer: Answer, isOpen: () => boolean) => void,
      unanswered?: string,
    ): Promise<Answer | null> {
      const mine = (writing = {})
      const entry = opened
      const { epoch } = get()
      const key = `vault ${thing}`
      notices.getState().dismiss(key)
      set({ saving: true, saveError: null })
      try {
        const answer = await send(clientFor(company))
        if (writing === mine) set({ saving: false })
        if (get().epoch === epoch) done(answer, () => opened === entry)
        return answer
      } catch (error) {
        if (writing === mine) set({ saving: false })
        const isOpen = get().epoch === epoch && opened === entry
        const saveError = vaultErrorMessage(error, failed, unanswered)
        if (isOpen) {
          set({ saveError })
          void readAgain()
        }
        // Nothing of the vault outlives its screen, so neither the entry's name nor the server's words are told.
        const text = isUnanswered(error) ? saveError : failed
        notices.getState().tell({ place: isOpen ? OPEN_ENTRY : 'vault', key, about: 'Team-hvelv', text, tone: 'error' })
        return null
      } finally {
        if (writing === mine) writing = null
      }
    }

    const writeEntry = (
      company: string,
      thing: string,
      { value }: Partial<VaultInput>,
      send: (client: ApiClient) => Promise<VaultSecret>,
      unanswered?: string,
    ) => write(company, thing, 'Kunne ikke lagre oppføringen.', send, secret => {
      if (value) set(forgetValue())
      const { active } = get()
      if (active?.secret.secret_id === secret.secret_id) set({ active: { ...active, secret } })
      list(company, secrets => upsertVaultSecret(secrets, secret))
    }, unanswered)

    return {
      ...nothing,
      supported: null,
      hasUnlock: false,
      epoch: 0,

      probe() {
        stopProbing()
        stopProbing = askAgain(async isWanted => {
          let supported = false
          let again: Again = 'never'
          try {
            supported = await isStaffSession(chat.getState().client)
          } catch (error) {
            again = whenToAskAgain(error)
            // The vault stays until the login is renewed. No secret is seen meanwhile.
            if (again === 'login') {
              if (isWanted()) get().hide()
              return again
            }
          }
          if (!isWanted()) return 'never'
          // When nobody could answer, what somebody is writing there must not go.
          if (!supported && again !== 'soon') get().lock()
          set({ supported })
          return again
        }, clock)
      },

      setUnlockHook(next) {
        hook = next
        if (hook) get().lock()
        set({ hasUnlock: hook !== null })
      },

      async unlock() {
        if (get().unlocking) return false
        set({ unlocking: true, unlockError: null })
        const passed = hook ? await hook().catch(() => false) : true
        set(passed
          ? { unlocking: false, unlockedAt: clock.now(), unlockError: null }
          : { unlocking: false, unlockError: 'Vi fikk ikke bekreftet at det er deg. Prøv igjen.' })
        return passed
      },

      lock() {
        listing = opened = writing = null
        newEntry.forget()
        // A question that the machine is still asking goes on; a second one beside it would confuse.
        set(({ epoch, unlocking }) => ({ ...nothing, ...forgetValue(), unlocking, epoch: epoch + 1 }))
      },

      lockIfLapsed(now = clock.now()) {
        if (get().unlockedAt === null || !isVaultLocked(get(), now)) return false
        get().lock()
        return true
      },

      setScope(scope) {
        if (get().scope === scope) return
        get().close()
        set({ scope, secrets: [], loaded: false })
        void get().refresh()
      },

      setQuery: query => set({ query }),

      setIncludeDisabled(includeDisabled) {
        if (get().includeDisabled === includeDisabled) return
        set({ includeDisabled })
        void get().refresh()
      },

      async refresh() {
        const { company } = chat.getState()
        if (isLocked() || !company) return
        const mine = (listing = {})
        const { scope, query, includeDisabled } = get()
        set({ loading: true, error: null })
        try {
          const wanted = { scope, q: query.trim(), withDisabled: includeDisabled }
          const secrets = await listVaultSecrets(clientFor(company), wanted)
          if (listing === mine) set({ secrets, loaded: true, loading: false })
        } catch (error) {
          if (listing !== mine) return
          set({ loaded: true, loading: false, error: vaultErrorMessage(error, 'Kunne ikke hente hvelvet.') })
        } finally {
          if (listing === mine) listing = null
        }
      },

      async open(id) {
        if (isLocked()) return
        get().close()
        const mine = (opened = {})
        const { company } = chat.getState()
        asked = id
        set({ loadingDetail: true })
        try {
          const detail = await getVaultSecret(clientFor(company), id)
          if (opened !== mine) return
          set({ active: { ...detail, company }, loadingDetail: false })
          list(company, secrets => upsertVaultSecret(secrets, detail.secret))
        } catch (error) {
          if (opened !== mine) return
          set({ loadingDetail: false, detailError: vaultErrorMessage(error, 'Kunne ikke åpne oppføringen.') })
        }
      },

      openAgain: () => get().open(asked),
      renew: readAgain,

      close() {
        opened = null
        set({
          ...forgetValue(), active: null, loadingDetail: false, detailError: null, revealError: null, events: [],
          loadingEvents: false, eventsError: null, saveError: null,
        })
      },

      async reveal() {
        const { active, revealing } = get()
        if (!active || revealing) return
        if (isLocked()) return get().lock()
        const mine = (showing = {})
        const secretId = active.secret.secret_id
        set({ revealing: true, revealError: null })
        try {
          const value = await revealVaultSecret(clientFor(active.company), secretId)
          if (showing !== mine) return
          set({ revealing: false, revealed: { secretId, value, until: clock.now() + vaultRevealMs } })
          clock.clearTimeout(hideTimer)
          hideTimer = clock.setTimeout(() => get().hide(), vaultRevealMs)
        } catch (error) {
          if (showing !== mine) return
          set({ revealing: false, revealError: vaultErrorMessage(error, 'Kunne ikke vise verdien.') })
        }
      },

      hide: () => set(forgetValue()),

      async loadAudit() {
        const { active } = get()
        const entry = opened
        if (!active || !entry) return
        set({ loadingEvents: true, eventsError: null })
        try {
          const events = await loadVaultAudit(clientFor(active.company), active.secret.secret_id)
          if (opened === entry) set({ events, loadingEvents: false })
        } catch (error) {
          // The log stays as it was when it can't be read.
          if (opened !== entry) return
          set({ loadingEvents: false, eventsError: vaultErrorMessage(error, 'Kunne ikke hente loggen.') })
        }
      },

      dismissError() {
        newEntry.forget()
        set({ saveError: null })
      },

      async save(input, { company }) {
        if (get().saving) return null
        const saved = await writeEntry(company, `new ${newEntry.number}`, input, client => newEntry.save(client, input), MAYBE_SAVED)
        // The answer may have got lost on its way back: the list then shows whether there is a new entry.
        if (!saved) void get().refresh()
        return saved
      },

      async saveChanges(changes, { company, id }) {
        if (get().saving) return null
        return writeEntry(company, id, changes, async client => {
          // The server takes all fields.
          const { secret } = await getVaultSecret(client, id)
          return updateVaultSecret(client, id, { ...vaultFieldsOf(secret), ...changes })
        })
      },

      async setStatus(status) {
        const { active, saving } = get()
        if (!active || saving) return false
        const { company, secret: { secret_id: id } } = active
        const send = (client: ApiClient) => setVaultSecretStatus(client, id, status).then(() => true)
        const done = await write(company, `${id} status`, 'Kunne ikke endre status.', send, (_answer, isOpen) => {
          const now = get().active
          const secret = { ...(isOpen() && now ? now.secret : active.secret), status }
          if (isOpen() && now) set({ ...forgetValue(), active: { ...now, secret } })
          place(company, secret)
        })
        return done === true
      },

      async share(email, level) {
        const { active, saving } = get()
        if (!active || saving) return false
        const { company, secret: { secret_id: id } } = active
        const send = (client: ApiClient) => shareVaultSecret(client, id, email, level).then(() => true)
        const done = await write(company, `${id} ${email}`, 'Kunne ikke dele oppføringen.', send, (_answer, isOpen) => {
          const now = get().active
          if (!isOpen() || !now) return
          const others = now.shares.filter(one => one.grantee_email !== email)
          set({ active: { ...now, shares: [...others, { grantee_email: email, level }] } })
          void readAgain()
        })
        return done === true
      },

      async unshare(email) {
        const { active, saving } = get()
        if (!active || saving) return false
        const { company, secret: { secret_id: id } } = active
        const send = (client: ApiClient) => unshareVaultSecret(client, id, email).then(() => true)
        const done = await write(company, `${id} ${email}`, 'Kunne ikke fjerne delingen.', send, (_answer, isOpen) => {
          const now = get().active
          if (!isOpen() || !now) return
          set({ active: { ...now, shares: now.shares.filter(one => one.grantee_email !== email) } })
        })
        return done === true
      },
    }

    /**
     * Whoever has access is what the server says, also when the answer to a change got lost. A failure changes nothing,
     * and an answer from before another change is of no use.
     */
    async function readAgain(): Promise<void> {
      const before = get().active
      if (!before) return
      const { company, secret } = before
      const detail = await getVaultSecret(clientFor(company), secret.secret_id).catch(() => null)
      if (!detail || get().active !== before || get().saving) return
      set({ active: { ...detail, company } })
      place(company, detail.secret)
    }
  })

  onAccountChange(chat, () => {
    stopProbing()
    store.getState().lock()
    store.setState({ supported: null })
  })
  onCompanyChange(chat, () => {
    listing = null
    store.setState({ secrets: [], loaded: false, loading: false, error: null })
  })
  chat.subscribe((state, before) => {
    const isReady = state.status === 'ready' && state.session !== null
    if (isReady && (state.status !== before.status || state.session !== before.session)) store.getState().probe()
  })
  return store
}

/** What people write about an entry. */
export const vaultFieldsOf = (secret?: VaultSecret): VaultInput => ({
  name: secret?.name ?? '',
  secret_type: secret?.secret_type ?? 'password',
  username: secret?.username ?? '',
  target_url: secret?.target_url ?? '',
  notes: secret?.notes ?? '',
  tags: secret?.tags ?? '',
  visibility: secret?.visibility ?? 'team',
  allow_reveal: secret?.allow_reveal ?? true,
})

/** An entry that is there keeps its place; a new one stands first. */
function upsertVaultSecret(secrets: readonly VaultSecret[], secret: VaultSecret): readonly VaultSecret[] {
  const isThere = secrets.some(one => one.secret_id === secret.secret_id)
  return isThere ? secrets.map(one => (one.secret_id === secret.secret_id ? secret : one)) : [secret, ...secrets]
}

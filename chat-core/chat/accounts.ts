import { accountId } from '../../common/account.ts'
import { LOGIN_UNCONFIRMED } from '../../common/bridge.ts'
import { normalizeSavedSession } from '../api/accounts.ts'
import { proxiedAccountId } from '../api/client.ts'
import { errorText } from '../api/errorText.ts'
import { refreshAppLogin } from '../api/signIn.ts'
import { getInbox } from '../api/teamChat.ts'
import type { SavedSession, Session } from '../api/types.ts'
import { sleep } from '../clock.ts'
import { sameAccount } from './accountChange.ts'
import type { Drafts } from './drafts.ts'
import type { Events } from './events.ts'
import type { Lists } from './lists.ts'
import type { Outbox } from './outbox.ts'
import type { AccountActions } from './state.ts'
import type { ThreadPart } from './thread.ts'
import type { ChatCore, GetChat, SetChat } from './world.ts'

const RECOVERY_PAUSE_MS = 60_000
/** A slow disk holds up the window no longer. */
const LONGEST_START_MS = 500

type Parts = { lists: Lists; thread: ThreadPart; outbox: Outbox; events: Events; drafts: Drafts }

/** Which accounts there are, which one is open, and what becomes of a login that the server refuses. */
export function createAccounts(set: SetChat, get: GetChat, core: ChatCore, parts: Parts) {
  const { cache, clock, flights, notices } = core
  const { lists, thread, outbox, events, drafts } = parts
  /** Changes of the account list wait for each other, since each is saved before it counts. */
  let changes: Promise<unknown> = Promise.resolve()
  let recovery = { account: '', startedAt: -Infinity, isRunning: false }
  /** Tells an account that is being saved whether the person has left the sign-in meanwhile. */
  let timesCancelled = 0

  function inOrder<T>(change: () => Promise<T>): Promise<T> {
    const result = changes.then(change)
    changes = result.catch(() => undefined)
    return result
  }

  const save = async (accounts: Session[], active: number) => {
    const saved: SavedSession = { version: 2, accounts, active }
    await get().storage?.save(saved)
  }

  // Opening an account

  /** Everything of the account before goes, and what is known of this one comes: from the cache, then the server. */
  function adopt(session: Session, more: Partial<{ accounts: Session[]; activeAccount: number }> = {}): Promise<void> {
    const isSameAsBefore = get().session !== null && isAccount(session)(get().session!)
    leave()
    const client = core.clientFor(session)
    const adoption = get().adoption + 1
    // A refusal that comes late belongs to the account that is gone.
    client.setUnauthorizedHandler(refusal => {
      if (get().adoption === adoption) void recoverSession(refusal)
    })
    set({
      ...more,
      ...emptyAccount,
      adoption,
      client,
      session,
      me: session.me,
      company: session.company,
      // Another account's companies say nothing about this one.
      companies: isSameAsBefore ? get().companies : [],
    })
    const filled = fill()
    // Whoever has waited for this may want a conversation at once, and that waits for the cached rows.
    if (get().status === 'starting') void openWithList()
    else set({ status: 'ready' })
    return filled
  }

  /** At the app's start the cached list comes with the first frame: drawing anything before would hold up its reading. */
  async function openWithList(): Promise<void> {
    await Promise.race([lists.whenFilled(), sleep(clock, LONGEST_START_MS)])
    if (get().status === 'starting') set({ status: 'ready' })
  }

  async function fill(): Promise<void> {
    const isCurrent = sameAccount(get)
    // The database answers in this order, and the list is what the person waits for.
    await Promise.all([lists.fillFromSnapshot(), outbox.load(), drafts.load()])
    if (!isCurrent()) return
    await lists.actions.refreshCompanies()
    if (!isCurrent()) return
    if (!events.isRunning()) events.actions.startRealtime()
    await lists.actions.refreshConversations()
    if (isCurrent()) void outbox.actions.flushOutbox()
  }

  /** Ends what runs for the account that is open. */
  function leave(): void {
    get().client.setUnauthorizedHandler(null)
    thread.reset()
    events.reset()
    outbox.stop()
    drafts.reset()
    lists.reset()
    flights.clear()
  }

  // Changing the list of accounts

  const adoptSession = async (session: Session) => {
    const before = timesCancelled
    const opened = await inOrder(async () => {
      const known = get().accounts
      const place = known.findIndex(isAccount(session))
      const active = place === -1 ? known.length : place
      const accounts = place === -1 ? [...known, session] : known.with(place, session)
      await save(accounts, active)
      if (timesCancelled !== before) {
        // The storage forgets the login of an account that is no longer there.
        await save(known, get().activeAccount).catch((error: unknown) => set({ error: leftBehind(error) }))
        return null
      }
      const accountUnread = accounts.map((_, index) => get().accountUnread[index] ?? 0)
      set({ accountUnread, ...notAdding })
      notices.getState().dismiss(endedKey(session))
      return { done: adopt(session, { accounts, activeAccount: active }) }
    })
    if (!opened) return
    await opened.done
    void refreshAccountBadges()
  }

  const switchAccount = async (index: number) => {
    const wanted = get().accounts[index]
    const opened = await inOrder(async () => {
      const { accounts, activeAccount } = get()
      const place = accounts.findIndex(account => wanted && isAccount(wanted)(account))
      const session = accounts[place]
      if (!session || place === activeAccount) return null
      try {
        await save(accounts, place)
      } catch (error) {
        // A server that is away looks the same, so the account stays.
        const isLapsed = error instanceof Error && error.message === LOGIN_UNCONFIRMED
        if (isLapsed) set({ adding: true, lapsed: session })
        throw error
      }
      return { done: adopt(session, { activeAccount: place }) }
    })
    await opened?.done
  }

  /** Removes an account, open or not. One that is no longer there is left alone. */
  async function remove(isMeant: (account: Session) => boolean, { keepOutbox }: { keepOutbox: boolean }): Promise<void> {
    const opened = await inOrder(async () => {
      const place = get().accounts.findIndex(isMeant)
      const session = get().accounts[place]
      if (!session) return null
      const isOpen = place === get().activeAccount
      if (isOpen) leave()

      const without = <Item>(list: Item[]) => list.filter((_, index) => index !== place)
      const accounts = without(get().accounts)
      const next = accounts[0]
      set({
        accounts,
        accountUnread: isOpen ? accounts.map(() => 0) : without(get().accountUnread),
        activeAccount: isOpen ? 0 : accounts.findIndex(isAccount(get().session!)),
        ...(isOpen && { ...emptyAccount, ...noSession(), ...notAdding }),
        ...(!next && { status: 'signed-out' as const }),
      })
      const failure = await (next ? save(accounts, get().activeAccount) : get().storage?.clear())?.then(() => null, leftBehind)
      if (!keepOutbox) outbox.forget(session)
      // Last, so that nothing which was still on its way is written afterwards.
      await (keepOutbox ? cache.clearChatCache(session) : cache.dropChatCache(session)).catch(() => undefined)

      const done = isOpen && next ? adopt(next) : undefined
      if (failure) set({ error: failure })
      return { done }
    })
    await opened?.done
  }

  const noSession = () => ({
    adoption: get().adoption + 1,
    client: core.clientFor(null),
    session: null,
    me: '',
    company: '',
    companies: [],
  })

  const signOut = async () => {
    const { session } = get()
    if (!session) return
    // They name customers, cases and conversations, and somebody else may sit here next.
    notices.getState().clear()
    await remove(isAccount(session), { keepOutbox: false })
  }

  async function refreshAccountBadges(): Promise<void> {
    const counts = await Promise.all(get().accounts.map(async session => {
      if (get().session && isAccount(session)(get().session!)) return null
      try {
        return { session, unread: (await getInbox(core.clientFor(session)))?.unread_total ?? 0 }
      } catch {
        // The badge keeps its old count.
        return null
      }
    }))
    set(state => ({
      accountUnread: state.accounts.map((account, index) => {
        if (index === state.activeAccount) return state.unreadTotal
        const fresh = counts.find(count => count && isAccount(count.session)(account))
        return fresh ? fresh.unread : (state.accountUnread[index] ?? 0)
      }),
    }))
  }

  // A login that the server refuses

  const recoverSession: AccountActions['recoverSession'] = async ({ reason }) => {
    const { status, session } = get()
    if (status !== 'ready' || !session) return
    const isCurrent = sameAccount(get)
    const account = accountId(session)
    const isRecent = recovery.account === account
      && (recovery.isRunning || clock.now() - recovery.startedAt < RECOVERY_PAUSE_MS)
    if (isRecent) {
      if (reason === 'revoked') void end(session, { keepOutbox: false })
      if (reason === 'absolute_expired') void end(session, { keepOutbox: true })
      return
    }
    const own = { account, startedAt: clock.now(), isRunning: true }
    recovery = own
    try {
      const answer = await refreshAppLogin(
        {
          baseUrl: session.apiOrigin || session.baseUrl,
          fetcher: get().client.fetcher ?? undefined,
          accountId: proxiedAccountId(session) ?? undefined,
        },
        session.cookie,
      )
      switch (answer.kind) {
        case 'repaired':
          await keepRepaired(session, { cookie: answer.cookie, handoff: answer.handoff })
          if (isCurrent()) await askAfresh()
          break
        case 'alive':
          // Those who follow the session ask again when it is another object.
          if (isCurrent()) set({ session: { ...get().session! } })
          if (isCurrent()) await askAfresh()
          break
        case 'revoked':
          await end(session, { keepOutbox: false })
          break
        case 'expired':
          // Whoever signs in again finds what was still unsent.
          await end(session, { keepOutbox: true })
          break
        case 'unknown':
          break
      }
    } finally {
      own.isRunning = false
    }
  }

  /** What was refused while the login had run out. Without companies the list would lack their conversations. */
  async function askAfresh(): Promise<void> {
    const isCurrent = sameAccount(get)
    await lists.actions.refreshCompanies()
    if (isCurrent()) await lists.actions.refreshConversations()
  }

  /** The server has ended the login. The person must know, or they go on writing as whoever opens next. */
  function end(session: Session, { keepOutbox }: { keepOutbox: boolean }): Promise<void> {
    if (get().accounts.some(isLogin(session))) {
      const text = `${session.me} er logget ut. Logg inn igjen for å bruke kontoen.`
      notices.getState().show({ key: endedKey(session), text, tone: 'error', retrying: false }, 0)
    }
    return remove(isLogin(session), { keepOutbox })
  }

  /** The login that was asked about gets its new cookie, wherever its account stands by now. */
  const keepRepaired = (session: Session, login: Pick<Session, 'cookie' | 'handoff'>) =>
    inOrder(async () => {
      if (!get().accounts.some(isLogin(session))) return
      const accounts = get().accounts.map(one => (isLogin(session)(one) ? { ...one, ...login } : one))
      const active = get().session
      const repaired = active && isLogin(session)(active) ? { ...active, ...login } : active
      if (repaired !== active) get().client.setSession({ ...repaired!, company: get().company })
      set({ accounts, session: repaired })
      await save(accounts, get().activeAccount)
    })

  const actions: Omit<AccountActions, 'close'> = {
    async attach(storage) {
      set({ storage })
      const saved = normalizeSavedSession(await storage.load())
      const session = saved?.accounts[saved.active]
      if (!saved || !session) return set({ status: 'signed-out' })
      set({ accountUnread: saved.accounts.map(() => 0) })
      await adopt(session, { accounts: saved.accounts, activeAccount: saved.active })
      void refreshAccountBadges()
    },
    adoptSession,
    switchAccount,
    beginAddAccount: () => set({ adding: true, lapsed: null }),
    cancelAddAccount() {
      timesCancelled += 1
      set(notAdding)
    },
    refreshAccountBadges,
    signOut,
    recoverSession,

    async selectCompany(slug) {
      const { client, session } = get()
      client.setCompany(slug)
      set({ company: slug })
      if (!session) return
      await inOrder(async () => {
        const active = get().session
        if (!active || !isAccount(session)(active)) return
        const chosen = { ...active, company: slug }
        const accounts = get().accounts.map(one => (isAccount(chosen)(one) ? chosen : one))
        set({ session: chosen, accounts })
        await save(accounts, get().activeAccount)
      })
    },
  }
  return {
    actions,
    close(): void {
      leave()
      // Whatever is still on its way belongs to nobody now.
      set({ adoption: get().adoption + 1 })
    },
  }
}

const leftBehind = (error: unknown) => errorText(error, 'Innloggingen kan ligge igjen på denne maskinen.')

const notAdding = { adding: false, lapsed: null }

/** What an account starts with. */
const emptyAccount = {
  error: null,
  companiesKnown: false,
  conversations: [],
  activeId: null,
  thread: null,
  pending: [],
  replyTo: null,
  directory: [],
  unreadTotal: 0,
  stale: true,
  offline: false,
}

const isAccount = (account: Session) => (other: Session) =>
  other.baseUrl === account.baseUrl && other.me === account.me

/** Who signs in again while the server is asked about a login has a newer one, which the answer says nothing about. */
const isLogin = (login: Session) => (other: Session) => isAccount(login)(other) && other.createdAt === login.createdAt

const endedKey = (session: Session) => `signed-out:${accountId(session)}`


/*
 * Fills the shared mail state with the threads of one folder and mailbox, and carries that list on
 * page by page. A refresh may show a saved page first, then asks the server for status and threads
 * together, and `show` writes both and saves the first page. Requests go through
 * `world.changes().read`, so that they don't cross with changes on their way. A newer refresh
 * aborts the one before, while `loadMore` compares `refreshedAt` and the list's name to tell
 * whether its rows still belong.
 */
import {
  getMailStatus, isMailThread, listMailThreads, mailPageSize, type MailListOptions, type MailStatus, type MailThread,
} from '../api/mail.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { readOn } from '../pages.ts'
import { isRecord, keepSame } from '../values.ts'
import type { ListActions, MailData } from './state.ts'
import { callerOf, type MailWorld } from './world.ts'

const STALE_MS = 60_000

/** The folder that is shown, page by page, and how much is unread. */
export function createList(world: MailWorld): ListActions & { stop(): void } {
  const { cache, chat, clock, get, set } = world
  /** Of the newest refresh. Older ones change nothing any more. */
  let controller = new AbortController()
  const stop = () => controller.abort()

  async function refresh(): Promise<void> {
    stop()
    // The signal is taken out here because `controller` is replaced by the next refresh. An older
    // run thus keeps looking at its own, aborted signal.
    const { signal } = (controller = new AbortController())
    const { client, isCurrent } = callerOf(world)
    const isWanted = () => !signal.aborted && isCurrent()
    set({ loading: true, error: null })
    // The saved page only fills an empty screen. It would replace newer threads, and it is no
    // answer to a search.
    if (get().threads.length === 0 && !searchOf(get())) {
      const page = readPage(await cache.loadMailPage(chat().session, placeOf(get())))
      if (!isWanted()) return
      // The counts may be fresher than the page.
      if (page) set({ ...page, ...(get().status && { status: get().status, accounts: get().accounts }), fromCache: true })
    }
    try {
      // A function, because the queue may ask more than once. The options are then read from the
      // state anew.
      const ask = () => Promise.all([
        getMailStatus(client, signal),
        listMailThreads(client, { ...optionsOf(get()), signal }),
      ])
      const answer = await world.changes().read(ask, isWanted)
      // The state is left as it is, `loading` included, since it now belongs to whatever took
      // over.
      if (!answer || !isWanted()) return
      const [status, page] = answer
      const { account } = get()
      // The ids are compared as text, as `selectAccount` stores them. A status without accounts
      // counts as one where the mailbox is gone.
      if (!account || status.accounts?.some(one => String(one.connection_id) === account)) return show(status, page)
      // The chosen mailbox is gone. What came for it must not pose as the mail of all of them.
      set({ account: '', threads: [] })
      // With `account` now empty, the next run passes the check above and shows what it gets.
      await refresh()
    } catch (failure) {
      if (!isWanted()) return
      const isTransient = failure instanceof ZeltoHttpError && failure.isTransient
      // What is listed stays good for a while, but an empty list would say that there is nothing.
      const isQuiet = isTransient && get().threads.length > 0
      set({ loading: false, error: isQuiet ? null : 'Kunne ikke hente e-posten. Prøv igjen.' })
    }
  }

  function show(status: MailStatus, page: MailThread[]): void {
    const { accounts, threads: before } = get()
    const threads = status.connected ? page : []
    // A full page is taken to mean that more may follow. The new `refreshedAt` also makes a
    // `loadMore` under way drop its rows, which is why `loadingMore` is cleared here.
    set({
      status: keepSame(get().status ?? {}, status) as MailStatus,
      accounts: keepSame(accounts, status.accounts ?? []),
      threads: keepSame(before, threads),
      hasMore: status.connected && page.length >= mailPageSize,
      loading: false,
      loadingMore: false,
      fromCache: false,
      error: null,
      refreshedAt: clock.now(),
    })
    keepPage(world, get())
  }

  return {
    stop,
    refresh,

    async refreshStatus() {
      const { client, isCurrent } = callerOf(world)
      // A refresh under way brings the status itself.
      if (get().loading || client.gate.isRateLimited()) return
      // The next round asks again.
      const status = await world.changes().read(() => getMailStatus(client), isCurrent).catch(() => null)
      // Asked again after the wait, since a refresh may have begun meanwhile and its answer should
      // win.
      if (!status || !isCurrent() || get().loading) return
      set({ status: keepSame(get().status ?? {}, status) as MailStatus, accounts: keepSame(get().accounts, status.accounts ?? []) })
    },

    async refreshIfStale() {
      const { loading, refreshedAt, status } = get()
      // Without a status nothing has been shown yet, so age doesn't matter. A list of exactly 60
      // seconds still counts as fresh.
      if (!loading && (!status || clock.now() - refreshedAt > STALE_MS)) await refresh()
    },

    async loadMore() {
      const { hasMore, loadingMore } = get()
      if (loadingMore || !hasMore) return
      const { client, isCurrent } = callerOf(world)
      const { refreshedAt } = get()
      const place = listOf(get())
      // Any refresh that was shown since, or another folder, mailbox or search, makes the rows
      // useless.
      const isWanted = () => isCurrent() && get().refreshedAt === refreshedAt && listOf(get()) === place
      set({ loadingMore: true })
      const ask = async (offset: number) => {
        // Stops the reading between pages. The `catch` below turns the error into null.
        if (!isWanted()) throw new Error('Another list is wanted')
        const rows = await listMailThreads(client, { ...optionsOf(get()), offset })
        return { rows, hasMore: rows.length >= mailPageSize }
      }
      const goOn = () => readOn(get().threads, { idOf: thread => thread.thread_id, size: mailPageSize, ask })
      // The button under the list, or scrolling on, tries again.
      const page = await world.changes().read(goOn, isWanted).catch(() => null)
      // `loadingMore` stays untouched: `show` and the actions that change the place have reset it,
      // and it may already belong to a newer call.
      if (!isWanted()) return
      if (!page) return set({ loadingMore: false })
      // Threads that are listed already are left out, so that none stands there twice.
      const known = new Set(get().threads.map(thread => thread.thread_id))
      const more = page.rows.filter(thread => !known.has(thread.thread_id))
      set({ threads: [...get().threads, ...more], hasMore: page.hasMore, loadingMore: false })
    },

    async selectAccount(account) {
      // Emptied before the refresh, so that the old mailbox's threads don't stand under the new
      // one and its saved page can show.
      set({ account: String(account), threads: [], selected: [], drawerOpen: false, loadingMore: false })
      await refresh()
    },

    // The folder already shown isn't loaded again. `query` is kept, so a search goes on in the new
    // folder.
    async setFolder(folder) {
      if (folder === get().folder) return set({ drawerOpen: false })
      set({
        folder,
        threads: [],
        hasMore: false,
        loadingMore: false,
        selected: [],
        drawerOpen: false,
        activeThread: null,
        messages: [],
      })
      await refresh()
    },

    async search(query) {
      set({ query, threads: [], selected: [], loadingMore: false })
      await refresh()
    },
  }
}

/** Keeps the first page of a list for the next time that its folder opens. */
export function keepPage({ cache, chat, clock }: MailWorld, list: MailData): void {
  // What a search has found must not pose as the folder next time.
  if (searchOf(list)) return
  // After `loadMore` the list may be longer, so it is cut to one page.
  const { status, threads } = list
  void cache.saveMailPage(chat().session, placeOf(list), { status, threads: threads.slice(0, mailPageSize), savedAt: clock.now() })
}

/** Shorter texts search for nothing. */
export function searchOf({ query }: Pick<MailData, 'query'>): string {
  // " a " gives '' and " ab " gives "ab".
  const text = query.trim()
  return text.length >= 2 ? text : ''
}

type Place = Pick<MailData, 'account' | 'folder' | 'query'>

/**
 * Also the key in the cache, so the query stays out of it.
 */
const placeOf = ({ account, folder }: Place) => `${account}|${folder}`

/** Names the list that is shown. */
export const listOf = (state: Place): string => `${placeOf(state)}|${searchOf(state)}`

/**
 * Empty texts become undefined, which leaves the mailbox or the search open.
 */
const optionsOf = (state: Place): MailListOptions => ({
  folder: state.folder,
  account: state.account || undefined,
  search: searchOf(state) || undefined,
})

function readPage(page: unknown): Pick<MailData, 'status' | 'accounts' | 'threads'> | null {
  // Null makes the refresh go on without a saved page. Single threads that don't fit are dropped
  // below instead of losing the whole page.
  if (!isRecord(page) || !isRecord(page.status) || !Array.isArray(page.threads)) return null
  const status = page.status as MailStatus
  return { status, accounts: status.accounts ?? [], threads: page.threads.filter(isMailThread) }
}

/**
 * The saved session: which accounts are signed in on this machine, and which one is active. Saving it is also the
 * moment at which everything that hangs on an account follows: cookie jars, windows, notifications, Drive.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { ArtifactHost } from '../../artifacts/host.ts'
import type { SavedAccount, SavedSession } from '../../common/records.ts'
import { ENVIRONMENTS } from '../../common/settings.ts'
import type { ArtifactTools } from '../artifactTools.ts'
import type { Log } from '../diagnostics/diagnostics.ts'
import type { DriveFinder } from '../drive/driveFinder.ts'
import type { LinkedFolder } from '../drive/linkedFolder.ts'
import { messageOf } from '../errors.ts'
import type { MoteWindow } from '../meetings/moteWindow.ts'
import type { RoomWindow } from '../meetings/roomWindow.ts'
import { normalizeSession } from '../policy.ts'
import type { Portal } from '../portal/portal.ts'
import { createRunner } from '../runner.ts'
import { emptyJar, type CookieJars } from './cookieJars.ts'
import { readOrNull, type ProtectedFiles } from './protectedFiles.ts'
import type { SeedAccount } from './seeding.ts'
import { activeAccount, sameAccount, type AccountsState } from './state.ts'

/** What follows the accounts. */
export type Followers = {
  drive: Pick<DriveFinder, 'sync'>
  linkedFolder: Pick<LinkedFolder, 'reset' | 'stop'>
  portal: Pick<Portal, 'accountChanged' | 'end' | 'forget'>
  /** The tools that agents outside use on the open account. */
  artifacts: Pick<ArtifactTools, 'reset'>
  /** The pages that frames of the app show. */
  artifactHost: Pick<ArtifactHost, 'clear'>
  meeting: Pick<MoteWindow, 'close' | 'keepOnlyFor'>
  room: Pick<RoomWindow, 'close'>
  /** Closes the notifications of an account; without one, all of them. */
  notifications: { forget(account?: SavedAccount): void }
}

export function createSessionKeeper(options: {
  folder: string
  files: ProtectedFiles
  jars: CookieJars
  state: AccountsState
  seed: SeedAccount
  followers: Followers
  cancelSignIn: () => void
  /** Forgets the pictures that pages have loaded. */
  clearCache: () => Promise<void>
  log: Log
}) {
  const { files, jars, state, seed, followers, cancelSignIn, clearCache, log } = options
  const path = join(options.folder, 'session.bin')
  const run = createRunner()
  let finishLoading = () => {}
  const loaded = new Promise<void>(resolve => (finishLoading = resolve))
  /** Ended by a sign-out, for every load and save that was asked for before it. */
  let signedIn = new AbortController()
  /** Ended by the next request: accounts that nobody waits for must not hold it up. */
  let idle = new AbortController()

  async function restore(signal: AbortSignal): Promise<SavedSession | null> {
    let session: SavedSession
    try {
      const bytes = await readOrNull(path)
      if (!bytes) return null
      if (!files.available()) throw new Error('no secure storage')
      session = normalizeSession(JSON.parse(files.decrypt(bytes)))
    } catch (error) {
      log('warning', `session: can't be read, signing in starts anew: ${messageOf(error)}`)
      return null
    }
    state.session = session
    followActive(session)
    await seed(activeAccount(session)!, signal).catch(leaveUnseeded)
    followInDrive()
    return session
  }

  async function seedOthers({ accounts, active }: SavedSession, signal: AbortSignal): Promise<void> {
    for (const account of accounts.toSpliced(active, 1)) {
      if (!signal.aborted) await seed(account, signal).catch(leaveUnseeded)
    }
  }

  /** An account without a session asks the person to sign in when it is used. */
  const leaveUnseeded = (error: unknown) => void log('info', `session: account left as it is: ${messageOf(error)}`)

  async function persist(session: SavedSession, signal: AbortSignal): Promise<boolean> {
    const before = state.session
    const [previous, next] = [activeAccount(before), activeAccount(session)]
    const switched = !sameAccount(previous, next)
    const moved = switched || previous?.company !== next?.company
    if (moved) {
      followers.artifacts.reset()
      followers.artifactHost.clear()
    }
    if (moved && previous) followers.portal.end()
    followers.meeting.keepOnlyFor(session.accounts)
    if (switched && previous) followers.room.close()

    const isIn = (accounts: SavedAccount[] = []) => (account: SavedAccount) =>
      accounts.some(other => sameAccount(other, account))
    const removes = before !== null && !before.accounts.every(isIn(session.accounts))
    for (const account of session.accounts) {
      // An account that nobody turns to may have lapsed, and none may hold up the removal of another.
      const isWanted = !isIn(before?.accounts)(account) || (switched && !removes && sameAccount(account, next))
      if (isWanted) await seed(account, signal)
      else if (state.freshSignIns.has(account.baseUrl)) await seed(account, signal).catch(leaveUnseeded)
    }
    // First, so that no late answer signs an account in again that is being forgotten.
    state.session = session
    followActive(session)
    for (const account of before?.accounts ?? []) {
      if (!isIn(session.accounts)(account)) await forgetAccount(account)
    }
    if (moved && previous) followers.portal.accountChanged()

    if (!(await files.write(path, JSON.stringify(session)))) return false
    await jars.signIn(state.upstream).cookies.flushStore()
    followInDrive()
    return true
  }

  async function forgetAccount(account: SavedAccount): Promise<void> {
    await finish('removing an account', [
      () => followers.portal.forget(account),
      () => emptyJar(jars.account(account)),
      () => followers.notifications.forget(account),
      // It may still hold this account's sign-in, unless a new one waits there for its account.
      () => state.freshSignIns.has(account.baseUrl) || emptyJar(jars.signIn(account.baseUrl)),
      clearCache,
    ])
  }

  async function forgetEverything(): Promise<true> {
    const accounts = state.session?.accounts ?? []
    // First, so that no further call goes out in the name of an account.
    state.session = null
    const complete = await finish('signing out', [
      () => followers.artifactHost.clear(),
      () => followers.artifacts.reset(),
      () => followers.meeting.close(),
      () => followers.room.close(),
      () => followers.portal.end(),
      ...accounts.map(account => () => followers.portal.forget(account)),
      cancelSignIn,
      () => rm(path, { force: true }),
      ...accounts.map(account => () => emptyJar(jars.account(account))),
      () => followers.notifications.forget(),
      () => state.freshSignIns.clear(),
      ...Object.values(ENVIRONMENTS).map(baseUrl => () => emptyJar(jars.signIn(baseUrl))),
      () => followers.linkedFolder.stop(),
      clearCache,
    ])
    await followers.drive.sync().catch(error => log('warning', `drive: ${messageOf(error)}`))
    if (!complete) throw new Error('Noe av innloggingen ligger igjen på maskinen. Prøv å logge ut igjen.')
    return true
  }

  /** Takes every step, whatever becomes of the others; false when one failed. */
  async function finish(what: string, steps: (() => unknown)[]): Promise<boolean> {
    let complete = true
    for (const step of steps) {
      try {
        await step()
      } catch (error) {
        complete = false
        log('error', `session: ${what}: ${messageOf(error)}`)
      }
    }
    return complete
  }

  function followActive(session: SavedSession): void {
    state.upstream = activeAccount(session)?.baseUrl ?? state.upstream
  }

  function followInDrive(): void {
    followers.drive.sync().catch(error => log('warning', `drive: ${messageOf(error)}`))
    followers.linkedFolder.reset().catch(error => log('warning', `linked folder: ${messageOf(error)}`))
  }

  function next<T>(work: () => Promise<T>): Promise<T> {
    idle.abort()
    return run('session', work)
  }

  return {
    /** Waits until the accounts of the last run are there, which a page asks for. */
    whenLoaded: () => loaded,
    async load(): Promise<SavedSession | null> {
      const { signal } = signedIn
      const session = await next(() => restore(signal)).finally(finishLoading)
      if (session && !signal.aborted) {
        const pause = (idle = new AbortController())
        void run('session', () => seedOthers(session, pause.signal))
      }
      return session
    },
    /** False when the system can't encrypt: the session then holds for this run alone. */
    async save(raw: unknown): Promise<boolean> {
      const session = normalizeSession(raw)
      const { signal } = signedIn
      return next(() => persist(session, signal))
    },
    /** Signs everybody out on this machine. */
    clear(): Promise<true> {
      signedIn.abort()
      signedIn = new AbortController()
      return next(forgetEverything)
    },
  }
}

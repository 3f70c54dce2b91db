/*
 * Runs the accounts as a whole against fake cookie jars, a fake secure storage and a real
 * temporary folder, with followers that do nothing unless a test replaces or spies on them. A test
 * usually puts a sign-in into an environment's jar with `signIn`, saves a session that names the
 * account, and then looks at the account's own jar with `holder`, at the state or at the file.
 * Calling `start` again plays a restart: memory is new, while folder, storage and jars stay.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { accountId } from '../../common/account.ts'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { cookiesOf, createFakeSessions } from '../testing/fakeSessions.ts'
import { createFakeStorage } from '../testing/fakeStorage.ts'
import { OWNER_ALONE } from '../testing/permissions.ts'
import { createAccounts } from './accounts.ts'
import type { Followers } from './session.ts'

const { stage, dev } = ENVIRONMENTS
const TOKEN = '__Secure-authjs.session-token'
/**
 * The server's answer is in lower case, so this capital letter checks that seeding compares
 * addresses without regard to case.
 */
const kari = { baseUrl: stage, me: 'Kari@fjord.no' }
const ola = { baseUrl: stage, me: 'ola@fjord.no' }
const kariOnDev = { baseUrl: dev, me: 'kari@fjord.no' }

let folder: string
let storage: ReturnType<typeof createFakeStorage>
let network: ReturnType<typeof createFakeSessions>
let followers: Followers
const openBrowser = vi.fn<(url: string) => Promise<void>>(async () => {})
let answerIdentity: (email: string) => Response | Promise<Response>

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zelto-session-'))
  storage = createFakeStorage()
  answerIdentity = email => Response.json({ user: { email } })
  // The session cookie's value is the e-mail of the person that it signs in.
  network = createFakeSessions(request => answerIdentity(/session-token=([^;]+)/.exec(cookiesOf(request))?.[1] ?? ''))
  followers = {
    drive: { sync: async () => ({ add: [], remove: [] }) },
    linkedFolder: { reset: async () => ({ folder: null, watching: false, queue: [] }), stop() {} },
    artifacts: { reset() {} },
    artifactHost: { clear() {} },
    portal: { accountChanged() {}, end() {}, forget: async () => {} },
    meeting: { close() {}, keepOnlyFor() {} },
    room: { close() {} },
    notifications: { forget() {} },
  }
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/** A run of the app on the same profile and the same jars. */
function start() {
  const accounts = createAccounts({
    platform: { session: network.sessions, safeStorage: storage, shell: { openExternal: openBrowser } },
    folder,
    followers,
    showWindow() {},
    log: () => '',
  })
  return {
    ...accounts,
    async signIn({ baseUrl, me }: typeof kari) {
      // Both steps are needed: the cookie is what gets copied, and the mark makes seeding look at
      // the sign-in jar even for an account that already has a session.
      await accounts.jars.signIn(baseUrl).cookies.set({ url: baseUrl, name: TOKEN, value: me.toLowerCase() })
      accounts.state.freshSignIns.add(baseUrl)
    },
    /** Whose session the account's own jar holds. */
    async holder(account: typeof kari) {
      const jar = accounts.jars.account(account as never)
      return (await jar.cookies.get({})).find(cookie => cookie.name === TOKEN)?.value
    },
  }
}

test('a session outlives the run, encrypted and without cookies', async () => {
  const first = start()
  await first.signIn(kari)
  expect(await first.session.save({ accounts: [kari], active: 0 })).toBe(true)
  expect(readdirSync(folder)).toEqual(['session.bin'])
  expect(statSync(join(folder, 'session.bin')).mode & 0o777).toBe(OWNER_ALONE)
  const second = start()
  expect((await second.session.load())?.accounts).toMatchObject([{ ...kari, cookie: '' }])
  expect(await second.holder(kari)).toBe('kari@fjord.no')
})

// The order decides the path. With `kari` first, seeding her finds ola's sign-in, so she keeps her
// own session and the mark stays for `ola`. With `ola` first, his seeding removes the mark and
// `kari` is not seeded at all.
test.each([[[kari, ola]], [[ola, kari]]])('two people on one environment keep their own cookies', async accounts => {
  const app = start()
  await app.signIn(kari)
  await app.session.save(kari)
  await app.signIn(ola)
  await app.session.save({ accounts })
  expect([await app.holder(kari), await app.holder(ola)]).toEqual(['kari@fjord.no', 'ola@fjord.no'])
})

test('an account that the server does not confirm is not saved, and the old session stands', async () => {
  const app = start()
  await app.signIn(kari)
  await app.session.save(kari)
  const before = readFileSync(join(folder, 'session.bin'))
  // `ola` has no session and the server doesn't name him, so seeding throws. That happens before
  // the state is set or the file written, which is why both still hold the old session.
  await expect(app.session.save({ accounts: [kari, ola] })).rejects.toThrow('Innloggingen kunne ikke bekreftes')
  expect(readFileSync(join(folder, 'session.bin'))).toEqual(before)
  expect(app.state.session?.accounts).toHaveLength(1)
})

test('an account that lapsed fails only the save that turns to it', async () => {
  const app = start()
  await app.signIn(kariOnDev)
  await app.session.save(kariOnDev)
  await app.signIn(ola)
  await app.session.save({ accounts: [kariOnDev, ola], active: 1 })
  await app.signIn(kari)
  await app.session.save({ accounts: [kariOnDev, ola, kari], active: 2 })
  await app.jars.account(ola as never).clearStorageData()
  // The save turns from `kari` to `kariOnDev`, so only the latter must have a session; the lapsed
  // `ola` is passed over.
  await app.session.save({ accounts: [kariOnDev, ola, kari], active: 0 })
  await expect(app.session.save({ accounts: [kariOnDev, ola, kari], active: 1 })).rejects.toThrow('Logg inn på nytt')
  // This save also turns to `ola`, but it removes `kariOnDev` as well, and a removal must not fail
  // because another account has lapsed.
  expect(await app.session.save({ accounts: [ola, kari], active: 0 })).toBe(true)
  expect((await start().session.load())?.accounts.map(account => account.me)).toEqual([ola.me, kari.me])
})

test('removing an account forgets its cookies and pictures, but not a sign-in that waits on its environment', async () => {
  const app = start()
  const caches = [network.sessions.defaultSession, app.jars.account(kari as never)].map(jar => vi.spyOn(jar, 'clearCache'))
  await app.signIn(kari)
  await app.signIn(kariOnDev)
  await app.session.save({ accounts: [kari, kariOnDev], active: 1 })
  expect(app.state.upstream).toBe(dev)
  for (const clear of caches) expect(clear).not.toHaveBeenCalled()
  // The mark for `stage` keeps that sign-in jar from being emptied when `kari`, on the same
  // environment, is removed.
  await app.signIn(ola)
  const left: unknown[] = []
  // Notes how many accounts are in force while one is being forgotten: 1, since the new session is
  // set before the forgetting starts.
  followers.portal.forget = async () => void left.push(app.state.session?.accounts.length)
  await app.session.save(kariOnDev)
  // Nothing goes out or comes back in its name any more while it is being forgotten.
  expect(left).toEqual([1])
  expect(await app.holder(kari)).toBeUndefined()
  for (const clear of caches) expect(clear).toHaveBeenCalledOnce()
  expect(await app.jars.signIn(stage).cookies.get({})).toHaveLength(1)
  // No sign-in waits on `dev` now, so removing `kariOnDev` empties that sign-in jar too.
  await app.session.save(ola)
  expect(await app.jars.signIn(dev).cookies.get({})).toHaveLength(0)
})

test.each([
  ['damaged', () => truncateSync(join(folder, 'session.bin'), 9)],
  ['locked', () => (storage.isEncryptionAvailable = () => false)],
])('a %s session file asks for a new sign-in', async (_state, spoil) => {
  const app = start()
  await app.signIn(kari)
  await app.session.save(kari)
  spoil()
  // Either failure is caught and logged while restoring, so the load answers null instead of
  // rejecting.
  expect(await start().session.load()).toBeNull()
})

test('without real secure storage nothing is written', async () => {
  storage.backend = 'basic_text'
  const app = start()
  await app.signIn(kari)
  expect(await app.session.save(kari)).toBe(false)
  expect(readdirSync(folder)).toEqual([])
  // The state is set before the write is tried, so the session holds for this run even though the
  // save answers false.
  expect(app.state.session).not.toBeNull()
})

test('a sign-out ends a save under way, and holds', async () => {
  const app = start()
  await app.signIn(kari)
  // The server never answers who is signed in.
  const ask = vi.fn<typeof fetch>(
    (_url, init) =>
      new Promise((_resolve, reject) => init?.signal?.addEventListener('abort', () => reject(new Error('aborted')))),
  )
  app.jars.signIn(stage).fetch = ask
  const save = app.session.save(kari).catch((error: Error) => error.message)
  // The sign-out must come while the question is open; earlier, it would not test the
  // interruption.
  await vi.waitFor(() => expect(ask).toHaveBeenCalled())
  // Clearing aborts the signal that the save took when it was asked for. That rejects the hanging
  // question, the save fails, and the sign-out, queued behind it, can run.
  expect(await app.session.clear()).toBe(true)
  expect(await save).toContain('kunne ikke bekreftes')
  expect(existsSync(join(folder, 'session.bin'))).toBe(false)
  expect([app.state.session, await app.holder(kari)]).toEqual([null, undefined])
})

test('a start waits for the open account alone, and whatever comes next for no other', async () => {
  const first = start()
  const accounts = [kariOnDev, kari, ola]
  // The list grows by one account a round, ending with `ola` active at index 2. He alone keeps his
  // session below, so the load needs no server for him.
  for (const [active, account] of accounts.entries()) {
    await first.signIn(account)
    await first.session.save({ accounts: accounts.slice(0, active + 1), active })
  }
  // The others have lapsed, and their servers sleep.
  for (const account of [kari, kariOnDev]) await first.jars.account(account as never).clearStorageData()
  const asked: string[] = []
  const ask: typeof fetch = (url, init) =>
    new Promise((_resolve, reject) => {
      asked.push(new URL(String(url)).origin)
      init?.signal?.addEventListener('abort', () => reject(new Error('aborted')))
    })
  for (const server of [stage, dev]) first.jars.signIn(server).fetch = ask as never

  // The fake clock must be in place before seeding sets its time-out of 20 seconds.
  vi.useFakeTimers()
  const again = start()
  const session = await again.session.load()
  expect(session?.accounts).toHaveLength(3)
  // The load has already returned; the other accounts are seeded behind it, one at a time and in
  // list order, so `dev` is asked first.
  await vi.waitFor(() => expect(asked).toEqual([dev]))
  // Time runs out for `dev`, and only then is `stage` asked.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(asked).toEqual([dev, stage])
  vi.useRealTimers()
  // The time-out for `stage` was set on the fake clock, which no longer runs. The save gets its
  // turn because asking for it aborts the idle seeding.
  expect(await again.session.save({ ...session, active: 2 })).toBe(true)
})

test('a sign-out takes every step, whatever fails, and then tells', async () => {
  const app = start()
  await app.signIn(kari)
  await app.session.save(kari)
  // Broken only after the save, which calls this step too. In the sign-out it comes first, so
  // everything checked below happens after the failure.
  followers.artifactHost.clear = () => {
    throw new Error('broken')
  }
  await expect(app.session.clear()).rejects.toThrow('Prøv å logge ut igjen')
  expect(existsSync(join(folder, 'session.bin'))).toBe(false)
  expect([...network.partitions.values()].flatMap(jar => [...jar.store])).toEqual([])
})

test('a switch of account closes the room and leaves the other account signed in', async () => {
  const app = start()
  await app.signIn(kari)
  await app.session.save(kari)
  await app.signIn(kariOnDev)
  const close = vi.spyOn(followers.room, 'close')
  // `kari` was active and stays so; adding an account is no switch, and the room remains open.
  await app.session.save({ accounts: [kari, kariOnDev], active: 0 })
  expect(close).not.toHaveBeenCalled()
  await app.session.save({ accounts: [kari, kariOnDev], active: 1 })
  expect(close).toHaveBeenCalledOnce()
  expect(app.state.session?.accounts.map(accountId)).toHaveLength(2)
})

test('a browser sign-in ends with the link that answers it', async () => {
  const app = start()
  const given = app.browserSignIn.start(stage)
  const wanted = app.browserSignIn.start(dev)
  // The second start ends the first, whose promise settles with false rather than staying open.
  expect(await given).toBe(false)
  const nonce = new URL(openBrowser.mock.lastCall![0]).searchParams.get('state')
  // A link with another `s` than the browser was given leaves the wait open; the next one, with
  // the right value, ends it.
  await app.browserSignIn.acceptHandoff(`vaduzuzev://auth#t=x&n=${TOKEN}&s=other`)
  await app.browserSignIn.acceptHandoff(`vaduzuzev://auth/#t=kari%40fjord.no&n=${TOKEN}&s=${nonce}`)
  expect(await wanted).toBe(true)
  // The value in `t` has become the session cookie, by which the fake server names kari, so the
  // account can be seeded.
  expect(await app.session.save(kariOnDev)).toBe(true)
  openBrowser.mockRejectedValueOnce(new Error('no browser'))
  expect(await app.browserSignIn.start(stage)).toBe(false)
  // The unknown environment is thrown at once, not as a rejected promise; the added slash is
  // enough to make the address unknown.
  expect(() => app.browserSignIn.start(`${stage}/`)).toThrow('Ukjent Zelto-miljø')
})

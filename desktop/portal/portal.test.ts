/*
 * Drives the portal against a fake platform and then checks the rules underneath it directly.
 * open() builds a portal around a small served world: a request that carries a cookie gets 200,
 * one without gets 401, and the exchange path hands out the cookie. What the platform is made to
 * do collects in did, and what the page is told collects in states, so the tests call mount,
 * signIn or acceptReturn and compare these lists. A login by browser is finished by turning the
 * opened address into a return link.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PortalState, SavedAccount } from '../../common/records.ts'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { createFakePlatform } from '../testing/fakePlatform.ts'
import { cookiesOf, type FakeSession } from '../testing/fakeSessions.ts'
import { createPortal } from './portal.ts'
import { portalAccountKey, portalBounds, portalCallbackParts, portalOrigin, portalPartition, portalPartitionPrefix } from './rules.ts'

const ORIGIN = portalOrigin(ENVIRONMENTS.stage)!
/**
 * Counted in the page's own pixels. The fake window is zoomed by 1.5, so this place reaches the
 * view as 150,150,600,450.
 */
const PLACE = { x: 100, y: 100, width: 400, height: 300 }
/**
 * 32 bytes in base64url make 43 characters, and a code of another length is dropped before its
 * login is looked for.
 */
const CODE = 'c'.repeat(43)
const person = (me: string, company = 'solbakken') =>
  ({ baseUrl: ENVIRONMENTS.stage, me, company, createdAt: '', cookie: '', apiOrigin: '' }) satisfies SavedAccount

// Date is faked with the timers because a login's age is the current time minus its start.
// Promises stay real, so awaited steps run without advancing the clock.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] }))
afterEach(() => void vi.useRealTimers())

/** A portal that lets in whoever carries its cookie. */
function open({ grant = () => new Response(null, { status: 404 }) as Response | Promise<Response> } = {}) {
  const asked: string[] = []
  // The portal reaches both members through functions that read them at each call, so a test can
  // swap the account or the exchange in the middle of a login.
  const world = {
    account: person('marte@a.no') as SavedAccount | null,
    exchange: async () => new Response(null, { status: 204, headers: { 'set-cookie': 'portal=1' } }),
  }
  const fake = createFakePlatform({
    async serve(request) {
      const { pathname } = new URL(request.url)
      asked.push(pathname)
      if (pathname === '/api/auth/desktop/exchange') return world.exchange()
      return new Response('{}', { status: cookiesOf(request) ? 200 : 401 })
    },
  })
  const window = new fake.platform.Window({})
  const states: PortalState[] = []
  const portal = createPortal({
    platform: fake.platform,
    window: () => window,
    showWindow: () => fake.did.push('raise'),
    account: () => world.account,
    verifyAccount: async () => true,
    grant: async () => grant(),
    send: state => states.push(state),
  })
  const openedLinks = () => fake.did.filter(what => what.startsWith('open ')).map(what => new URL(what.slice(5)))
  const jarOf = (account: SavedAccount) => fake.platform.session.fromPartition(portalPartition(account)) as FakeSession
  return { ...fake, portal, world, asked, states, openedLinks, jarOf, seen: () => states.map(({ state }) => state) }
}

/**
 * The state has to come from the opened address, or it matches no waiting login. Text in `more`
 * lengthens the query, and a third parameter already makes the link invalid.
 */
const returnLink = (address: URL, more = '') =>
  `vaduzuzev://marivent-auth?state=${address.searchParams.get('state')}&code=${CODE}${more}`

test('the workspace vouches for its people, and the portal opens in its place', async () => {
  const { portal, seen, did, views, openedLinks } = open({ grant: () => Response.json({ code: CODE }) })
  expect(await portal.mount(PLACE)).toEqual({ state: 'ready', error: '' })
  expect(seen()).toEqual(['loading', 'ready'])
  expect([did, openedLinks()]).toEqual([['add view', 'bounds 150,150,600,450', `view ${ORIGIN}/chat`], []])

  const { webContents } = views[0]!
  // Plays a navigation started by the page and tells whether it was let through, that is, whether
  // nobody called preventDefault.
  const go = (url: string) => {
    const event = { url, preventDefault: vi.fn() }
    webContents.emit('will-navigate', event)
    return event.preventDefault.mock.calls.length === 0
  }
  // The last address fails as well: a URL with a custom scheme has the origin 'null', which can't
  // equal the portal's.
  expect([go(`${ORIGIN}/hjelp`), go('https://example.com/'), go('zelto://app/')]).toEqual([true, false, false])
  webContents.emit('open', 'https://example.com/')
  expect(did.at(-1)).toBe(`view ${ORIGIN}/chat`)
  // The portal's root path means its session has ended, so the view goes and the page is offered
  // the login.
  webContents.emit('did-navigate', {}, `${ORIGIN}/`)
  expect([did.at(-1), seen().at(-1)]).toEqual(['remove view', 'connect'])
})

test.each([
  ['no access', () => Response.json({ error: 'no_access' }, { status: 403 }), /har ikke tilgang/],
  ['a failing workspace', () => new Response('', { status: 500 }), /^$/],
])('%s leads to the login by browser', async (_what, grant, error) => {
  const state = await open({ grant }).portal.mount(PLACE)
  // The pattern /^$/ demands an empty error: a workspace that fails isn't the person's concern,
  // while missing access is explained.
  expect([state.state, error.test(state.error)]).toEqual(['connect', true])
})

test('a login by browser is one login, however often it is asked for and comes back', async () => {
  const { portal, seen, openedLinks, asked, did } = open()
  await portal.mount(PLACE)
  await portal.signIn()
  await portal.signIn()
  const [first, second] = openedLinks()
  expect(second!.href).toBe(first!.href)
  // Another tab's link, and one that isn't quite ours, end nothing.
  portal.acceptReturn(returnLink(first!, '&x=1'))
  // This link is well formed, with a state of the right length, but no login waits for that state.
  portal.acceptReturn(`vaduzuzev://marivent-auth?state=${'x'.repeat(43)}&code=${CODE}`)
  expect(seen().at(-1)).toBe('signing-in')
  // close() makes the state idle but keeps the waiting login, so resume() reports signing-in again
  // and the link still counts.
  portal.close()
  portal.resume()
  portal.acceptReturn(returnLink(first!))
  portal.acceptReturn(returnLink(first!))
  await vi.waitFor(() => expect(seen().at(-1)).toBe('connected'))
  expect(asked.filter(path => path.includes('exchange'))).toHaveLength(1)
  expect(did.at(-1)).toBe('raise')
  // The exchange left a cookie in the jar, so the portal now answers 200 and no further login is
  // needed.
  expect(await portal.mount(PLACE)).toMatchObject({ state: 'ready' })
})

test('a login that took too long says so, and the next one is new', async () => {
  const { portal, states, openedLinks } = open()
  await portal.mount(PLACE)
  await portal.signIn()
  // A login is valid up to and including 300,000 ms, so this lands just beyond its end.
  vi.advanceTimersByTime(300_002)
  expect(states.at(-1)).toMatchObject({ state: 'connect', error: expect.stringMatching(/for lang tid/) })
  portal.acceptReturn(returnLink(openedLinks()[0]!))
  expect(states.at(-1)!.error).toMatch(/ikke fullført her/)
  await portal.signIn()
  expect(openedLinks()[1]!.href).not.toBe(openedLinks()[0]!.href)
})

test.each([
  ['switches', (set: ReturnType<typeof open>) => void (set.world.account = person('jonas@a.no'))],
  ['signs out', async (set: ReturnType<typeof open>) => {
    set.world.account = null
    set.portal.end()
    await set.portal.forget(person('marte@a.no'))
  }],
])('nothing stays of a login whose person %s meanwhile', async (_what, leave) => {
  const set = open()
  // Holds the exchange open until the test calls arrive(), so that the person leaves while the
  // portal's answer is still on its way.
  let arrive = () => {}
  const answer = set.world.exchange
  set.world.exchange = async () => {
    await new Promise<void>(resolve => (arrive = resolve))
    return answer()
  }
  await set.portal.mount(PLACE)
  await set.portal.signIn()
  set.portal.acceptReturn(returnLink(set.openedLinks()[0]!))
  await vi.waitFor(() => expect(set.asked.at(-1)).toContain('exchange'))
  // Leaving starts before the answer is released but is awaited only afterwards, so the two really
  // overlap.
  const left = leave(set)
  arrive()
  await left
  await vi.waitFor(() => expect(set.jarOf(person('marte@a.no')).store.size).toBe(0))
  expect(set.seen()).not.toContain('connected')
})

test('the portal gets the microphone while it is shown, and nothing else', async () => {
  const { portal, views, jarOf } = open({ grant: () => Response.json({ code: CODE }) })
  await portal.mount(PLACE)
  // Puts a request to the handler that the portal set on its session. The result stays null if the
  // handler never answers, which fails the comparison as well.
  const may = (permission: string, mediaTypes: string[], requestingUrl = `${ORIGIN}/chat`) => {
    let allowed: boolean | null = null
    const contents = views[0]!.webContents as never
    jarOf(person('marte@a.no')).permit!(contents, permission, answer => (allowed = answer), { requestingUrl, mediaTypes })
    return allowed
  }
  expect([may('media', ['audio']), may('media', ['video']), may('geolocation', [])]).toEqual([true, false, false])
  expect(may('media', ['audio'], 'https://example.com/')).toBe(false)
  // The same contents ask again, but no view is shown any more, so even the microphone is refused.
  portal.close()
  expect(may('media', ['audio'])).toBe(false)
})

test('forgetting a person clears all of their companies, also of earlier runs, and nobody else', async () => {
  const set = open()
  const data = mkdtempSync(join(tmpdir(), 'zelto-portal-'))
  set.app.getPath = () => data
  const accounts = [person('marte@a.no'), person('marte@a.no', 'fjordfrakt'), person('jonas@a.no')]
  for (const account of accounts) {
    // Recreates the folders an earlier run leaves on disk, named like the partition without
    // 'persist:'. Nothing is mounted here, so the second company can be found only through its
    // folder.
    mkdirSync(join(data, 'Partitions', portalPartition(account).slice('persist:'.length)), { recursive: true })
    set.jarOf(account).store.set('portal', { name: 'portal', value: '1', sameSite: 'lax' })
  }
  await set.portal.forget(accounts[0]!)
  expect(accounts.map(account => set.jarOf(account).store.size)).toEqual([0, 0, 1])
  rmSync(data, { recursive: true })
})

test('keys and partitions tell people and companies apart', () => {
  expect(portalAccountKey(person('A@b.no'))).toBe(portalAccountKey(person('a@B.no')))
  expect(portalPartition(person('a@b.no'))).not.toBe(portalPartition(person('a@b.no', 'x')))
  expect(portalPartitionPrefix(person('a@b.no'))).toBe(portalPartitionPrefix(person('a@b.no', 'x')))
  // An environment must match exactly: dev has no portal, and a trailing slash or an unknown
  // address finds no environment.
  expect([ENVIRONMENTS.dev, `${ENVIRONMENTS.stage}/`, 'https://x.no'].map(portalOrigin)).toEqual([null, null, null])
})

// In the first case x rises to 0 and y to 28, below the strip that moves the window, which leaves
// 700 - 28 = 672 for the height. A value that isn't a number voids the whole place.
test.each([
  [{ x: -10, y: 0, width: 5000, height: 5000 }, { x: 0, y: 28, width: 1000, height: 672 }],
  [{ x: 1, y: 40.4, width: 0, height: 0 }, { x: 1, y: 40, width: 0, height: 0 }],
  [{ x: 1, y: 2, width: 'a', height: 3 }, null],
  [null, null],
])('the place %j becomes %j', (place, bounds) => expect(portalBounds(place, [1000, 700])).toEqual(bounds))

// The order of the parameters and a single slash don't matter. A fragment, a repeated or shortened
// value, a port, a control character or excess length each void the link.
test.each([
  [`vaduzuzev://marivent-auth?code=${CODE}&state=${CODE}`, true],
  [`vaduzuzev://marivent-auth/?state=${CODE}&code=${CODE}`, true],
  [`vaduzuzev://marivent-auth?state=${CODE}&code=${CODE}#x`, false],
  [`vaduzuzev://marivent-auth?state=${CODE}&state=${CODE}`, false],
  [`vaduzuzev://marivent-auth?state=${CODE}&code=${CODE.slice(1)}`, false],
  [`vaduzuzev://marivent-auth:1?state=${CODE}&code=${CODE}`, false],
  [`vaduzuzev://marivent-auth?state=${CODE}&code=${CODE}\n`, false],
  [`vaduzuzev://marivent-auth?state=${CODE}&code=${CODE}&x=${'a'.repeat(512)}`, false],
])('%s ends a login: %s', (link, ends) => expect(portalCallbackParts(link) !== null).toBe(ends))

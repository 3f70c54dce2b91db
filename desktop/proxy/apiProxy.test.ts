/*
 * Drives the API proxy against fake sessions and a scripted server, so that a test sees both what
 * went out and what came back. A test sets `serve` to choose the server's answer, makes its
 * request through `world.call`, then reads `asked` for what reached the server and `lines` for
 * what was logged. The cookie jars and the account state belong to `world`, which lets a test
 * prepare a sign-in beforehand and look at its traces afterwards. All four variables are shared by
 * the module and set anew before each test.
 */
import { beforeEach, expect, test } from 'vitest'
import { accountId } from '../../common/account.ts'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { createCookieJars } from '../accounts/cookieJars.ts'
import { createAccountsState } from '../accounts/state.ts'
import { normalizeSession, proxyTarget } from '../policy.ts'
import { cookiesOf, createFakeSessions } from '../testing/fakeSessions.ts'
import { createApiProxy } from './apiProxy.ts'
import { createLentFiles } from './lentFiles.ts'
import { createFetchUpstream } from './upstream.ts'

const { stage } = ENVIRONMENTS
const TOKEN = '__Secure-authjs.session-token'
const kari = { baseUrl: stage, me: 'Kari@fjord.no' }

let asked: Request[]
let serve: (request: Request) => Response | Promise<Response>
let lines: string[]
let world: ReturnType<typeof createWorld>

function createWorld(devServer: string | null = null) {
  // `asked` and `serve` are looked up on each request, so a test can still replace `serve` after
  // the world is built.
  const { sessions, net } = createFakeSessions(request => {
    asked.push(request)
    return serve(request)
  })
  const lentFiles = createLentFiles()
  const accounts = { jars: createCookieJars(sessions), state: createAccountsState() }
  // Later tests name the account by `accountId(kari)`, so the raw and the normalized account must
  // yield the same id, or the proxy would answer 401.
  accounts.state.session = normalizeSession(kari)
  const proxyApi = createApiProxy({
    accounts,
    fetchUpstream: createFetchUpstream(net),
    lentFiles,
    devServer,
    // The level is dropped, so tests compare only the texts and their order.
    log: (_level, message) => (lines.push(String(message)), ''),
  })
  return {
    ...accounts,
    lentFiles,
    signInJar: accounts.jars.signIn(stage),
    call(path: string, init: RequestInit & { duplex?: 'half' } = {}) {
      const request = new Request(`zelto://app${path}`, init)
      // The proxy can't do without a target, so only paths for which `proxyTarget` finds one may
      // be passed to `call`.
      return proxyApi(request, proxyTarget(request.url, stage)!)
    },
  }
}

beforeEach(() => {
  asked = []
  lines = []
  serve = () => Response.json({ ok: true })
  world = createWorld()
})

test('a call runs on the jar of the account that it names, and no cookie crosses to the page', async () => {
  const jar = world.jars.account(world.state.session!.accounts[0]!)
  await jar.cookies.set({ url: stage, name: TOKEN, value: 'karis' })
  const headers = {
    'set-cookie': 'a=1', 'content-encoding': 'gzip', 'content-length': '9', etag: '1', 'content-security-policy': 'sandbox',
  }
  serve = () => new Response('x', { headers })
  const answer = await world.call('/api/chat', { headers: { 'X-Zelto-Account': accountId(kari), Accept: 'text/x' } })
  const [sent] = asked
  expect(cookiesOf(sent!)).toBe(`${TOKEN}=karis`)
  // The whole set is compared, so a header that starts to slip through fails here. The account
  // header is gone, and `origin` names the server instead of the page.
  expect(Object.fromEntries(sent!.headers)).toEqual({ accept: 'text/x', origin: stage })
  // `content-type` comes from the string body of the answer. The policy holds two values because
  // the proxy appends its own to the server's `sandbox`, and `Headers` joins them with a comma.
  expect(Object.fromEntries(answer.headers)).toEqual({
    'content-type': 'text/plain;charset=UTF-8',
    etag: '1',
    // What the server sends never runs as the app.
    'content-security-policy': "sandbox, sandbox; default-src 'none'",
    'x-content-type-options': 'nosniff',
  })
  // The cookie that was withheld from the page has still landed in the account's jar.
  expect((await jar.cookies.get({})).map(cookie => cookie.name)).toContain('a')
})

// The first row names an id that nobody has. The second names Kari, who is signed in on stage
// only, while the path leads to another environment: the id matches but `baseUrl` doesn't.
test.each([
  ['/api/chat', 'unknown'],
  ['/env/prod/api/chat', accountId(kari)],
])('%s in the name of %s is refused', async (path, account) => {
  const answer = await world.call(path, { headers: { 'x-zelto-account': account } })
  expect([answer.status, await answer.json()]).toEqual([401, { error: 'account_not_registered' }])
  expect(asked).toHaveLength(0)
})

// The first origin is the word "null", which browsers send for an opaque origin such as a
// sandboxed frame. It differs from a missing header, which the proxy lets pass.
test.each([
  ['null', null, 403],
  ['https://evil.example', null, 403],
  ['zelto://app', null, 200],
  ['http://localhost:5173', 'http://localhost:5173', 200],
])('a frame of origin %s with development server %s gets %i', async (origin, devServer, status) => {
  // The development server is fixed when the proxy is created, so each row needs a world of its
  // own.
  const answer = await createWorld(devServer).call('/api/chat', { method: 'POST', headers: { origin } })
  expect(answer.status).toBe(status)
  expect(answer.headers.get('access-control-allow-origin')).toBe(devServer)
})

// Neither request carries an origin, so the origin check lets both by and `opensDocument` has to
// recognize them from their headers.
test.each([
  [{ 'sec-fetch-dest': 'iframe' }],
  // As an engine asks that keeps the purpose to itself.
  [{ accept: 'text/html,application/xhtml+xml,*/*;q=0.8' }],
])('a frame that is sent to the API with %j reaches no server', async headers => {
  expect((await world.call('/api/chat', { headers })).status).toBe(403)
  expect(asked).toHaveLength(0)
})

test('a read that was sent to storage tells the page where, and is asked twice at most', async () => {
  serve = () => new Response(null, { status: 302, headers: { location: 'https://storage.example/a?sig=1' } })
  const read = await world.call('/api/files/7')
  // The redirect becomes an empty 200 with the address in a header of its own, so the page's fetch
  // has nothing to follow.
  expect([read.status, await read.text(), read.headers.get('x-zelto-location'), read.headers.has('location')]).toEqual([
    200, '', 'https://storage.example/a?sig=1', false,
  ])
  expect(asked).toHaveLength(2)
  const write = await world.call('/api/files/7', { method: 'POST', body: 'x' })
  // The write meets the same redirect but is asked just once and fails: 2 requests for the read
  // and 1 for the write make 3.
  expect([write.status, asked.length]).toEqual([502, 3])
})

test('a redirect within the API is followed through the proxy', async () => {
  serve = () => new Response(null, { status: 307, headers: { location: '/api/b?c=1' } })
  const answer = await world.call('/api/a')
  // The relative location turns into an address of the app that names the environment, so the next
  // request comes through the proxy again and stays on stage.
  expect([answer.status, answer.headers.get('location')]).toEqual([307, 'zelto://app/env/stage/api/b?c=1'])
})

test('only failures that the page did not cause are logged', async () => {
  serve = () => new Response('', { status: 503 })
  expect((await world.call('/api/calls/SECRET')).status).toBe(503)
  serve = () => Promise.reject(new Error('no route'))
  const failed = await world.call('/api/chat?q=secret', { method: 'POST' })
  expect([failed.status, await failed.json()]).toEqual([502, { error: 'Kunne ikke koble til Zelto. Prøv igjen.' }])
  const page = new AbortController()
  serve = () => {
    // The abort must come before the error, since the proxy looks at the signal when it catches
    // the failure and logs nothing if the page has given up.
    page.abort()
    throw new Error('aborted')
  }
  await world.call('/api/events', { signal: page.signal })
  // Durations vary from run to run, so they are masked. The code in the path and the value of the
  // query must not appear in the log.
  expect(lines.map(line => line.replace(/\d+ms/, 'Nms'))).toEqual([
    'proxy GET /api/calls/[code] 503 Nms',
    'proxy POST /api/chat?q=[redacted] failed Nms: no route',
  ])
  expect(asked).toHaveLength(3)
})

test('a refused sign-in leaves nobody signed in', async () => {
  // Two session cookies, one of them a numbered piece, and two others that have to survive the
  // clearing.
  for (const name of [TOKEN, `${TOKEN}.0`, 'authjs.csrf-token', 'phone-proof']) {
    await world.signInJar.cookies.set({ url: stage, name, value: 'old' })
  }
  // Marked beforehand, so that the empty set at the end proves that the refused attempt took the
  // mark away.
  world.state.freshSignIns.add(stage)
  serve = () => new Response('', { status: 401 })
  const headers = { 'content-type': 'application/x-www-form-urlencoded', 'content-length': '9' }
  await world.call('/api/auth/callback/credentials', { method: 'POST', headers, body: 'email=a%2Bb' })
  const left = await world.signInJar.cookies.get({})
  expect(left.map(cookie => cookie.name)).toEqual(['authjs.csrf-token', 'phone-proof'])
  expect(world.state.freshSignIns.size).toBe(0)
  // The proxy adds `callbackUrl`, which makes the body longer than the page's length says.
  expect(asked[0]!.headers.has('content-length')).toBe(false)
  expect(await asked[0]!.text()).toBe(`email=a%2Bb&callbackUrl=${encodeURIComponent(`${stage}/`)}`)

  // A good sign-in that ends with a redirect still counts.
  serve = () => new Response(null, { status: 302, headers: { location: '/', 'set-cookie': `${TOKEN}=new; Path=/` } })
  // The jar decides: the redirect's cookie is stored there, so `holdsSession` finds it and the
  // mark is set whatever answer the page gets.
  await world.call('/api/auth/callback/credentials', { method: 'POST', headers, body: 'callbackUrl=zelto' })
  expect([...world.state.freshSignIns]).toEqual([stage])
})

// Row one stores the token unchanged, `+` and `%` included. Row two brings no token, so the old
// cookie stays. A space in the token or a foreign cookie name makes the proxy throw, which the
// page sees as 502.
test.each([
  [{ token: 'a+b%', cookieName: TOKEN }, 200, { alive: true }, 'a+b%'],
  [{ alive: false }, 200, { alive: false }, 'old'],
  [{ token: 'a b', cookieName: TOKEN }, 502, { error: 'Kunne ikke koble til Zelto. Prøv igjen.' }, 'old'],
  [{ token: 'a', cookieName: 'other' }, 502, { error: 'Kunne ikke koble til Zelto. Prøv igjen.' }, 'old'],
])('a refresh answered %j reaches the page as %i %j', async (served, status, body, cookie) => {
  // The old session lies under the name with `.0`. Just one value is expected at the end, so
  // storing the new cookie must also clear that piece.
  await world.signInJar.cookies.set({ url: stage, name: `${TOKEN}.0`, value: 'old' })
  serve = () => Response.json(served)
  const answer = await world.call('/api/app-login/refresh', { method: 'POST' })
  expect([answer.status, await answer.json()]).toEqual([status, body])
  expect((await world.signInJar.cookies.get({})).map(({ value }) => value)).toEqual([cookie])
})

test.each([
  ['the sign-out brings nobody back', null, 401, []],
  ['a newer sign-in leaves its cookie', normalizeSession({ ...kari, createdAt: 'later' }), 200, ['newer']],
])('a refresh that is answered after %s', async (_, session, status, cookies) => {
  const jar = world.jars.account(world.state.session!.accounts[0]!)
  // Its beginning is there already, and its end comes late.
  const body = new ReadableStream({
    // With a high water mark of 0 this runs only when the proxy reads the body. Otherwise the
    // session would change before the call began, and the check after the reading would go
    // untested.
    async pull(controller) {
      world.state.session = session
      if (session) await jar.cookies.set({ url: stage, name: TOKEN, value: 'newer' })
      controller.enqueue(Buffer.from(JSON.stringify({ token: 'new', cookieName: TOKEN })))
      controller.close()
    },
  }, { highWaterMark: 0 })
  serve = () => new Response(body)
  const headers = { 'x-zelto-account': accountId(kari) }
  // With the session gone, the account finds no jar and gets 401. With a different `createdAt`,
  // the proxy answers 200 but drops the token `new`.
  expect((await world.call('/api/app-login/refresh', { method: 'POST', headers })).status).toBe(status)
  expect((await jar.cookies.get({})).map(({ value }) => value)).toEqual(cookies)
})

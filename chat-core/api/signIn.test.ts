/*
 * Signs a person in by password and by SMS code against a workspace created here, and follows the
 * login as it lapses, is repaired or is revoked. The tests share that workspace, while each page
 * gets a transport of its own that carries the login from call to call. Other tests hand made-up
 * answers, phone numbers, cookie headers and saved account files straight to the helpers, without
 * the workspace.
 */
import { afterAll, expect, test } from 'vitest'
import { SERVER_UNREACHABLE } from '../../common/bridge.ts'
import { createSignInTransport } from '../../workspace-server/testing/transport.ts'
import { createWorkspace } from '../../workspace-server/workspace.ts'
import { normalizeSavedSession } from './accounts.ts'
import { ApiClient } from './client.ts'
import { mergeCookieText, readSetCookies } from './cookies.ts'
import { normalizePhone } from './phone.ts'
import {
  createSmsSignIn,
  refreshAppLogin,
  requestSmsCode,
  sessionEmailOrNull,
  signInWithPassword,
  smsErrorText,
  type SignInContext,
} from './signIn.ts'
import { getInbox } from './teamChat.ts'
import type { Transport } from './transport.ts'

const workspace = createWorkspace()
afterAll(() => workspace.close())
const [kari] = workspace.people
if (!kari) throw new Error('the workspace has no people')

const newPage = (): SignInContext => ({
  baseUrl: 'https://stage.zelto.localhost',
  fetcher: createSignInTransport(workspace),
})

test('a password signs in, and a wrong one does not', async () => {
  const page = newPage()
  await expect(signInWithPassword(page, kari.email, 'wrong')).rejects.toMatchObject({
    reason: 'credentials',
    message: 'feil e-post eller passord',
  })
  // The address is typed in capitals, yet the session must name the person as the workspace spells
  // it.
  const session = await signInWithPassword(page, kari.email.toUpperCase(), kari.password)
  expect(session).toMatchObject({ baseUrl: page.baseUrl, me: kari.email, company: '' })
  // Nothing but the page is passed in, so the login has to be found through its transport.
  expect(await sessionEmailOrNull(page)).toBe(kari.email)
  expect(await refreshAppLogin(page, session.cookie)).toEqual({ kind: 'alive' })
})

test('a login that lapsed is repaired, and one that was revoked is not', async () => {
  const page = newPage()
  const session = await signInWithPassword(page, kari.email, kari.password)
  const client = new ApiClient(page.fetcher)
  client.setSession(session)
  // Collects the reason of each refused call in order. The refreshes go through the page and not
  // this client, so they add nothing to the list.
  const refusals: string[] = []
  client.setUnauthorizedHandler(({ reason }) => refusals.push(reason))
  await getInbox(client)

  workspace.core.sessions.end(kari.email, 'expired')
  await expect(getInbox(client)).rejects.toMatchObject({ status: 401 })
  const repaired = await refreshAppLogin(page, session.cookie)
  if (repaired.kind !== 'repaired') throw new Error(`the refresh answered ${repaired.kind}`)
  // The client goes on with the session it was given, so the repaired cookie must be set before
  // the next call can succeed.
  client.setSession({ ...session, cookie: repaired.cookie })
  await getInbox(client)

  workspace.core.sessions.end(kari.email, 'revoked')
  await expect(getInbox(client)).rejects.toMatchObject({ status: 401 })
  expect(await refreshAppLogin(page, repaired.cookie)).toEqual({ kind: 'revoked' })
  expect(refusals).toEqual(['expired', 'revoked'])
})

test('a code in an SMS signs in once, whatever fails behind its check', async () => {
  const page = newPage()
  await requestSmsCode(page, kari.phone)
  const code = workspace.sms.at(-1)!.text.slice(0, 6)
  // One sign-in function is kept for all the attempts, because it remembers that the code was
  // accepted. The same code in a fresh function on a new page is refused at the end of this test.
  const signInWithSms = createSmsSignIn()
  await expect(signInWithSms(page, kari.phone, 'wrong')).rejects.toThrow('koden stemmer ikke (bad_code)')
  // Each fault strikes once, at a step that follows the check of the code. The code is spent by
  // then, and the next attempt must still get through with it.
  for (const path of ['/api/auth/csrf', '/api/auth/callback', '/api/auth/session']) {
    workspace.faults.add({ path, status: 503, times: 1 })
    await expect(signInWithSms(page, kari.phone, code)).rejects.toThrow(/CSRF failed|ingen bruker|session lookup failed/)
  }
  // Spaces around a pasted code do no harm.
  expect((await signInWithSms(page, kari.phone, ` ${code} `)).me).toBe(kari.email)
  await expect(createSmsSignIn()(newPage(), kari.phone, code)).rejects.toMatchObject({ reason: 'credentials' })
  await expect(requestSmsCode(page, '123')).rejects.toThrow('ugyldig telefonnummer')
})

// The answer to the callback is replaced by a 502 in both cases. With `worked` the request reaches
// the workspace first, so a session exists although the caller was told of a failure.
test.each([false, true])('when the desktop process got no answer, the session tells whether it worked: %s', async worked => {
  const page = newPage()
  const unreachable = () => Response.json({}, { status: 502, headers: { [SERVER_UNREACHABLE]: '1' } })
  const fetcher: Transport = async (url, init) => {
    if (!url.includes('/callback/')) return page.fetcher!(url, init)
    if (worked) await page.fetcher!(url, init)
    return unreachable()
  }
  const signedIn = signInWithPassword({ ...page, fetcher }, kari.email, kari.password)
  // With no session to be found, the reason is the network, not a wrong password.
  if (worked) expect(await signedIn).toMatchObject({ me: kari.email })
  else await expect(signedIn).rejects.toMatchObject({ reason: 'network' })
})

test('without a network, a sign-in says so and a refresh knows nothing', async () => {
  const offline = { baseUrl: 'https://host', fetcher: () => Promise.reject(new TypeError('no network')) }
  await expect(signInWithPassword(offline, 'a@b.no', 'x')).rejects.toThrow('no network')
  // No answer proves nothing about the login, so this is kept apart from `expired` and `revoked`.
  expect(await refreshAppLogin(offline, '')).toEqual({ kind: 'unknown' })
  expect(await sessionEmailOrNull(offline)).toBeNull()
})

// `alive` wins even when a token comes along. A 401 without a reason counts as expired, but one
// with an unfamiliar reason stays unknown.
test.each([
  [200, { alive: true, token: 't', cookieName: 'c' }, { kind: 'alive' }],
  [200, { token: 't', cookieName: 'c' }, { kind: 'repaired', cookie: 'c=t', handoff: { token: 't', cookieName: 'c' } }],
  [401, { reason: 'revoked' }, { kind: 'revoked' }],
  [401, { reason: 'expired' }, { kind: 'expired' }],
  [401, {}, { kind: 'expired' }],
  [401, { reason: 'absolute_expired' }, { kind: 'unknown' }],
  [503, {}, { kind: 'unknown' }],
])('a refresh answered %i %o', async (status, body, result) => {
  const fetcher = async () => Response.json(body, { status })
  expect(await refreshAppLogin({ baseUrl: 'https://host', fetcher }, '')).toEqual(result)
})

// A wait is told only where the answer names one. A body that isn't JSON leaves the caller's own
// text, without a code in brackets.
test.each([
  [Response.json({ retry_after: 30 }, { status: 429 }), 'for mange forsøk — prøv igjen om 30 sekunder'],
  [Response.json({ error: 'rate_limited' }, { status: 400 }), 'for mange forsøk'],
  [Response.json({ error: 'bad_code' }, { status: 400 }), 'koden stemmer ikke (bad_code)'],
  [new Response('<html>', { status: 503 }), 'koden stemmer ikke'],
])('%o is told as "%s"', async (response, text) => {
  expect(await smsErrorText(response, 'koden stemmer ikke')).toBe(text)
})

// "0912 34 567" loses its spaces and its leading zero and gets +47. "+47 (0) 912" becomes +470912,
// which has six digits where at least seven are needed, so it gives ''.
test.each([
  ['912 34 567', '+4791234567'],
  ['0047 912 34 567', '+4791234567'],
  ['0912 34 567', '+4791234567'],
  ['4791234567', '+4791234567'],
  ['+46 (70) 123-45.67', '+46701234567'],
  ['+47 (0) 912', ''],
  ['123', ''],
  ['91234567a', ''],
])('the phone number "%s" is "%s"', (text, number) => expect(normalizePhone(text)).toBe(number))

test('cookies are read from a joined header too, and the later one counts', () => {
  const line = 'a=1; Expires=Thu, 01 Jan 2027 00:00:00 GMT; Path=/, __Host-b=2=2; Path=/'
  // What a platform without separate `Set-Cookie` values hands out.
  const headers = { get: () => line } as unknown as Headers
  // The comma inside the `Expires` date must not part two cookies, and only the first equals sign
  // ends a name, so `2=2` stays whole.
  expect(readSetCookies({ headers } as Response)).toBe('a=1; __Host-b=2=2')
  expect(readSetCookies({ headers } as Response, ['a'])).toBe('a=1')
  expect(mergeCookieText('a=1; b=2', 'b=3')).toBe('a=1; b=3')
})

const account = (me: string) => ({ baseUrl: 'https://host', me, cookie: '', company: '', createdAt: '' })
// Accounts without a `me` are dropped, and `active` must still point into what is left: 1 becomes
// 0 when one account remains, and 9 becomes 1 with two. A bare account turns into a list of one,
// and a file with no usable account gives null.
test.each([
  [{ accounts: [account(''), account('kari')], active: 1 }, { version: 2, active: 0, accounts: [account('kari')] }],
  [
    { accounts: [account('a'), account('b')], active: 9 },
    { version: 2, active: 1, accounts: [account('a'), account('b')] },
  ],
  [account('kari'), { version: 2, active: 0, accounts: [account('kari')] }],
  [{ accounts: [null, {}] }, null],
  ['x', null],
  [null, null],
])('the accounts file %o', (file, session) => expect(normalizeSavedSession(file)).toEqual(session))

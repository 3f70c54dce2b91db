/*
 * Runs the sign-in routes against a fresh workspace for each test, through a fetch-like transport.
 * Every path is followed to its visible end: a form callback is judged by the email that the
 * session route then reports, a refusal by its status or reason. The tests rely on cookies from
 * one answer coming along with the next request, because the CSRF value, the phone proof and the
 * session travel that way. The order of calls inside a test therefore matters.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createSignInTransport } from '../testing/transport.ts'
import { createWorkspace, type Workspace } from '../workspace.ts'

let workspace: Workspace
let call: typeof fetch
beforeEach(() => {
  // It stands still: a refusal tells how many seconds are left.
  const now = Date.now()
  workspace = createWorkspace({ clock: () => now })
  call = createSignInTransport(workspace)
})
afterEach(() => workspace.close())

/**
 * Without a body it sends a GET, with one a POST. The status is merged into the answer's fields,
 * so one toMatchObject can check both.
 */
const json = async (path: string, body?: unknown): Promise<Record<string, any>> => {
  const response = await call(path, body === undefined ? undefined : { method: 'POST', body: JSON.stringify(body) })
  return { status: response.status, ...((await response.json()) as object) }
}
/**
 * Fetches a CSRF token first, since the callback compares the form's value with the cookie set by
 * that call. The result is the email of the session afterwards, or undefined if nobody is signed
 * in.
 */
async function callback(provider: string, fields: Record<string, string>) {
  const { csrfToken } = await json('/api/auth/csrf')
  const body = new URLSearchParams({
    ...fields,
    csrfToken,
    callbackUrl: 'https://stage.zelto.localhost/',
    json: 'true',
  })
  await call(`/api/auth/callback/${provider}`, { method: 'POST', body })
  return (await json('/api/auth/session')).user?.email
}

test('the right password signs in, a wrong one or a foreign form does not', async () => {
  const { email, password } = workspace.people[0]!
  expect(await callback('password', { email, password: `${password}x` })).toBeUndefined()
  // The form value differs from the CSRF cookie, so even the right password ends in 403.
  const forged = new URLSearchParams({ email, password, csrfToken: 'mine' })
  expect((await call('/api/auth/callback/password', { method: 'POST', body: forged })).status).toBe(403)
  // The upper-case address finds the same person, and the session reports the stored spelling.
  expect(await callback('password', { email: email.toUpperCase(), password })).toBe(email)
})

test('a code by text message signs in once', async () => {
  const { email, phone } = workspace.people[1]!
  expect((await json('/api/auth/portal/sms/request', { phone, purpose: 'login' })).status).toBe(200)
  // No time passes on the fixed clock, so the whole pause of 30,000 ms is left, which gives 30
  // seconds.
  expect(await json('/api/auth/portal/sms/request', { phone })).toMatchObject({ status: 429, retry_after: 30 })
  // This uses up one of the five tries but leaves the code valid for the right attempt below.
  expect(await json('/api/auth/portal/sms/verify', { phone, code: 'abc' })).toMatchObject({ error: 'bad_code' })
  expect(await callback('sms', {})).toBeUndefined()
  // The message begins with the six digits of the code.
  const code = workspace.sms[0]!.text.slice(0, 6)
  expect((await json('/api/auth/portal/sms/verify', { phone, code })).status).toBe(200)
  expect(await callback('sms', {})).toBe(email)
})

// Only 'expired' leads to a new token; the other two endings stay final and keep their reason.
test.each([
  ['expired', { status: 200, cookieName: '__Secure-authjs.session-token' }],
  ['absolute_expired', { status: 401, reason: 'absolute_expired' }],
  ['revoked', { status: 401, reason: 'revoked' }],
] as const)('a session that ended as %s is told so, and renewed only when it just lapsed', async (how, answer) => {
  const { email, password } = workspace.people[0]!
  await callback('password', { email, password })
  expect(await json('/api/app-login/refresh', {})).toMatchObject({ alive: true })
  workspace.core.sessions.end(email, how)
  expect(await json('/api/companies')).toMatchObject({ status: 401, reason: how })
  expect(await json('/api/app-login/refresh', {})).toMatchObject(answer)
})

test('the browser page hands the session to the app that asked', async () => {
  const { email, password } = workspace.people[0]!
  const send = (body: URLSearchParams) => call('/app-login', { method: 'POST', body }).then(response => response.text())
  // The state is echoed into a hidden field, so its quote and brackets must come back escaped.
  expect(await send(new URLSearchParams({ state: '"><b>', email, password: 'no' }))).not.toContain('"><b>')
  const page = await send(new URLSearchParams({ state: 'abc', email, password }))
  // Undoes the HTML escaping of the ampersands in the attribute before the link is parsed.
  const link = /href="(vaduzuzev:[^"]+)"/.exec(page)![1]!.replaceAll('&amp;', '&')
  const fragment = new URLSearchParams(new URL(link).hash.slice(1))
  expect([fragment.get('s'), fragment.get('n')]).toEqual(['abc', '__Secure-authjs.session-token'])
  const headers = { cookie: `${fragment.get('n')}=${fragment.get('t')}` }
  expect(await (await call('/api/auth/session', { headers })).json()).toMatchObject({ user: { email } })
})

/**
 * Signing in, by password or by a code in an SMS, and repairing a login that has lapsed. These calls don't go through
 * `ApiClient`: there is no session yet. On the desktop the cookie texts stay empty, because the desktop process keeps
 * the cookies to itself.
 */
import { authCookieNames } from '../../common/account.ts'
import { SERVER_UNREACHABLE } from '../../common/bridge.ts'
import { mergeCookieText, readSetCookies } from './cookies.ts'
import { normalizePhone } from './phone.ts'
import { defaultTransport, type Transport } from './transport.ts'
import type { Session } from './types.ts'

export type SignInContext = {
  /** The environment's origin, or its address on the desktop. */
  baseUrl: string
  fetcher?: Transport
  /** Whose cookies a refresh is about, where the desktop process holds them. */
  accountId?: string | null
}

/** Its message is ready to be shown. */
export class SignInError extends Error {
  override readonly name = 'SignInError'
  readonly reason: 'server' | 'network' | 'credentials'

  constructor(reason: SignInError['reason'], message: string) {
    super(message)
    this.reason = reason
  }
}

export async function signInWithPassword(context: SignInContext, email: string, password: string): Promise<Session> {
  const cookie = await postAuthCallback(context, 'password', { email, password })
  return sessionOf(context, cookie, await fetchSessionEmail(context, cookie))
}

export async function requestSmsCode(context: SignInContext, phone: string): Promise<void> {
  const body = { phone: validPhone(phone), purpose: 'login' }
  const response = await postJson(context, '/api/auth/portal/sms/request', body)
  if (!response.ok) throw await smsRefusal(response, 'kunne ikke sende kode')
}

/**
 * Makes the sign-in by a code. The server takes each code once, so when a later call fails, the next try goes on behind
 * what is done. Whoever begins another sign-in makes a new one.
 */
export function createSmsSignIn(): (context: SignInContext, phone: string, code: string) => Promise<Session> {
  /** `cookie` is there once the server has been handed the proof that the phone is theirs. */
  let accepted: { key: string; proof: string; cookie?: string } | null = null

  return async function signInWithSms(context, phone, code) {
    const key = [context.baseUrl, validPhone(phone), code.trim()].join(' ')
    if (accepted?.key !== key) accepted = { key, proof: await proveBySms(context, phone, code) }
    const known = accepted
    known.cookie ??= await postAuthCallback(context, 'sms', {}, known.proof)
    const me = await fetchSessionEmail(context, known.cookie).catch((error: unknown) => {
      if (!(error instanceof SignInError) || error.reason !== 'credentials') throw error
      delete known.cookie
      throw new SignInError('credentials', 'koden ble godtatt, men innloggingen ga ingen bruker')
    })
    return sessionOf(context, known.cookie, me)
  }
}

/** Answers the cookie that proves whose phone it is; '' where the desktop process keeps it. */
async function proveBySms(context: SignInContext, phone: string, code: string): Promise<string> {
  const body = { phone: validPhone(phone), code: code.trim() }
  const response = await postJson(context, '/api/auth/portal/sms/verify', body).catch(noAnswer)
  if (isUnreachable(response)) noAnswer()
  if (!response.ok) throw await smsRefusal(response, 'koden stemmer ikke')
  return readSetCookies(response, ['__Host-zelto-phone'])
}

export type RefreshResult =
  | { kind: 'alive' }
  | { kind: 'repaired'; cookie: string; handoff: { token: string; cookieName: string } }
  | { kind: 'revoked' }
  | { kind: 'expired' }
  | { kind: 'unknown' }

/** Asks the server whether a login that was refused can go on. Never fails: without an answer nothing is known. */
export async function refreshAppLogin(context: SignInContext, cookie: string): Promise<RefreshResult> {
  try {
    const response = await call(context, '/api/app-login/refresh', {
      method: 'POST',
      headers: {
        ...cookieHeader(cookie),
        ...(context.accountId && { 'X-Zelto-Account': context.accountId }),
      },
      credentials: cookie ? 'omit' : 'include',
    })
    const answer = ((await response.json()) ?? {}) as {
      alive?: unknown
      token?: string
      cookieName?: string
      reason?: string
    }
    const { token, cookieName, reason } = answer
    if (response.ok && answer.alive === true) return { kind: 'alive' }
    if (response.ok && token && cookieName) {
      return { kind: 'repaired', cookie: `${cookieName}=${token}`, handoff: { token, cookieName } }
    }
    if (response.status === 401 && reason === 'revoked') return { kind: 'revoked' }
    if (response.status === 401 && (!reason || reason === 'expired')) return { kind: 'expired' }
    return { kind: 'unknown' }
  } catch {
    return { kind: 'unknown' }
  }
}

/** Who is signed in on the server's current session, after a sign-in that happened elsewhere; null when unknown. */
export async function sessionEmailOrNull(context: SignInContext, cookie = ''): Promise<string | null> {
  return fetchSessionEmail(context, cookie).catch(() => null)
}

export async function fetchCsrf(context: SignInContext): Promise<{ token: string; cookie: string }> {
  const response = await call(context, '/api/auth/csrf', {})
  if (!response.ok) throw new SignInError('server', `CSRF failed (${response.status})`)
  const { csrfToken } = ((await response.json()) ?? {}) as { csrfToken?: string }
  if (!csrfToken) throw new SignInError('server', 'no CSRF token in the response')
  return { token: csrfToken, cookie: readSetCookies(response) }
}

/**
 * Hands the server what proves who the person is and answers the cookies of the new session, '' when there are none.
 * The status says nothing here; whether it worked shows in the session that follows.
 */
export async function postAuthCallback(
  context: SignInContext,
  provider: 'password' | 'sms',
  fields: Readonly<Record<string, string>>,
  extraCookie = '',
): Promise<string> {
  const csrf = await fetchCsrf(context)
  const response = await call(context, `/api/auth/callback/${provider}`, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/x-www-form-urlencoded',
      ...cookieHeader(extraCookie ? mergeCookieText(csrf.cookie, extraCookie) : csrf.cookie),
    },
    body: new URLSearchParams({
      ...fields,
      csrfToken: csrf.token,
      callbackUrl: `${context.baseUrl}/`,
      json: 'true',
    }).toString(),
    redirect: 'manual',
  }).catch(noAnswer)
  // A good sign-in that ends with a redirect arrives like this too.
  if (isUnreachable(response) && !(await sessionEmailOrNull(context))) noAnswer()
  const sessionCookie = readSetCookies(response, authCookieNames)
  return sessionCookie && mergeCookieText(csrf.cookie, sessionCookie)
}

export async function fetchSessionEmail(context: SignInContext, cookie: string): Promise<string> {
  const response = await call(context, '/api/auth/session', {
    headers: cookieHeader(cookie),
    credentials: cookie ? 'omit' : 'include',
  })
  if (!response.ok) throw new SignInError('server', `session lookup failed (${response.status})`)
  const { user } = ((await response.json()) ?? {}) as { user?: { email?: string } }
  const email = user?.email?.trim().toLowerCase()
  if (!email) throw new SignInError('credentials', 'feil e-post eller passord')
  return email
}

/** What to show when the server refuses an SMS call. */
export async function smsErrorText(response: Response, fallback: string): Promise<string> {
  const answer = (await response.json().catch(() => undefined)) as
    | { error?: unknown; retry_after?: unknown }
    | null
    | undefined
  if (answer === undefined) return fallback
  if (answer?.error === 'rate_limited' || response.status === 429) {
    const seconds = Number(answer?.retry_after)
    return seconds > 0 ? `for mange forsøk — prøv igjen om ${seconds} sekunder` : 'for mange forsøk'
  }
  return answer?.error ? `${fallback} (${String(answer.error)})` : fallback
}

async function smsRefusal(response: Response, fallback: string): Promise<SignInError> {
  return new SignInError(response.status >= 500 ? 'server' : 'credentials', await smsErrorText(response, fallback))
}

function validPhone(text: string): string {
  const phone = normalizePhone(text)
  if (!phone) throw new SignInError('credentials', 'ugyldig telefonnummer')
  return phone
}

function sessionOf(context: SignInContext, cookie: string, me: string): Session {
  return { baseUrl: context.baseUrl, cookie, me, company: '', createdAt: new Date().toISOString() }
}

function postJson(context: SignInContext, path: string, body: unknown): Promise<Response> {
  return call(context, path, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  })
}

function call(context: SignInContext, path: string, init: RequestInit): Promise<Response> {
  return (context.fetcher ?? defaultTransport)(`${context.baseUrl}${path}`, {
    credentials: 'omit',
    ...init,
    headers: { Accept: 'application/json', ...(init.headers as Record<string, string>) },
  })
}

const cookieHeader = (cookie: string): Record<string, string> => (cookie ? { Cookie: cookie } : {})

/** The desktop process answers in the server's place when it can't reach it. */
const isUnreachable = ({ headers }: Response) => headers.has(SERVER_UNREACHABLE)

function noAnswer(error?: unknown): never {
  throw new SignInError('network', (error instanceof Error && error.message) || 'network error')
}

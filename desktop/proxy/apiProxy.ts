/** Carries a page's call to the server, on the cookie jar of the account that it names. */
import { accountId } from '../../common/account.ts'
import { APP_ORIGIN, FORWARDED_LOCATION, LENT_FILE, SERVER_UNREACHABLE } from '../../common/bridge.ts'
import type { SavedAccount } from '../../common/records.ts'
import type { Accounts } from '../accounts/accounts.ts'
import { holdsSession, removeSessionCookies, storeSessionCookie } from '../accounts/cookieJars.ts'
import type { Log } from '../diagnostics/diagnostics.ts'
import { requestLabel } from '../diagnostics/redaction.ts'
import { messageOf } from '../errors.ts'
import type { PlatformSession } from '../platform.ts'
import { opensDocument, redirectDisposition, sessionCookie, type ProxyTarget } from '../policy.ts'
import type { LentFiles } from './lentFiles.ts'
import type { FetchUpstream, UpstreamInit } from './upstream.ts'

/** Written anew for each connection; the platform refuses a request that sets them. */
const CONNECTION_HEADERS = [
  'connection', 'content-length', 'host', 'keep-alive', 'te', 'trailer', 'transfer-encoding', 'upgrade',
]
const PAGE_HEADERS = ['cookie', 'origin', 'referer', 'x-zelto-account', LENT_FILE]
/** The body arrives decoded, and cookies stay in the jar. */
const ANSWER_HEADERS = [
  'connection', 'content-encoding', 'content-length', 'keep-alive', 'set-cookie', 'transfer-encoding',
]
/** A page or a script from the server would run as the app when somebody frames it or loads it by its address. */
const LIFELESS = "sandbox; default-src 'none'"

export type ApiProxy = ReturnType<typeof createApiProxy>

export function createApiProxy(options: {
  accounts: Pick<Accounts, 'jars' | 'state'>
  fetchUpstream: FetchUpstream
  lentFiles: Pick<LentFiles, 'send'>
  devServer: string | null
  log: Log
}) {
  const { fetchUpstream, lentFiles, devServer, log } = options
  const { jars, state } = options.accounts

  /** The account that the call names, if it is signed in on this environment. */
  function accountOf({ headers }: Request, baseUrl: string): SavedAccount | undefined {
    const named = headers.get('x-zelto-account')
    return state.session?.accounts.find(saved => accountId(saved) === named && saved.baseUrl === baseUrl)
  }

  /** The jar that the call runs on; null when it names an account that is not signed in. */
  function jarFor(request: Request, baseUrl: string): PlatformSession | null {
    if (!request.headers.has('x-zelto-account')) return jars.signIn(baseUrl)
    const account = accountOf(request, baseUrl)
    return account ? jars.account(account) : null
  }

  async function send(request: Request, { baseUrl, url }: ProxyTarget, jar: PlatformSession): Promise<Response> {
    const { pathname } = new URL(url)
    const headers = without(request.headers, [...CONNECTION_HEADERS, ...PAGE_HEADERS])
    headers.set('origin', baseUrl)
    const init: UpstreamInit = { method: request.method, headers, signal: request.signal }
    const lent = request.headers.get(LENT_FILE)
    if (lent) return lentFiles.send(lent, headers, (headers, body) => fetchUpstream(jar, url, { ...init, headers, body }))
    if (!['GET', 'HEAD'].includes(request.method) && request.body) {
      const type = headers.get('content-type') ?? ''
      if (isSignInForm(pathname, type)) init.body = signInForm(await request.text(), baseUrl)
      // What a page says is small, and arrives more surely with its length. Files and speech go on as they come.
      else init.body = type.startsWith('application/json') ? await request.arrayBuffer() : request.body
    }
    const signsIn =
      request.method === 'POST' && pathname.startsWith('/api/auth/callback/') && !request.headers.has('x-zelto-account')
    const signedInAt = accountOf(request, baseUrl)?.createdAt
    const answer = await (signsIn ? signIn(jar, url, init, baseUrl) : fetchUpstream(jar, url, init))
    if (pathname !== '/api/app-login/refresh' || !answer.ok) return answer
    // First: the end of an answer can come long after its beginning.
    const login = (await answer.json()) as Record<string, unknown>
    // Who has signed out meanwhile must not be signed in again by a late answer.
    if (!jarFor(request, baseUrl)) return unregistered()
    // And who has signed in again keeps the newer login.
    if (accountOf(request, baseUrl)?.createdAt !== signedInAt) return Response.json({ alive: true })
    return keepRefreshedCookie(login, jar, baseUrl)
  }

  async function signIn(jar: PlatformSession, url: string, init: UpstreamInit, baseUrl: string): Promise<Response> {
    // Else a refused sign-in would leave the last person's session there, and the page would take it for a new one.
    state.freshSignIns.delete(baseUrl)
    await removeSessionCookies(jar, baseUrl)
    try {
      return await fetchUpstream(jar, url, init)
    } finally {
      // The cookie tells, not the answer: a server may end a good sign-in with a redirect, which arrives as a failure.
      if (await holdsSession(jar, baseUrl)) state.freshSignIns.add(baseUrl)
    }
  }

  return async function proxyApi(request: Request, target: ProxyTarget): Promise<Response> {
    const origin = request.headers.get('origin')
    // A frame of foreign content, such as an artifact, must not spend the person's session. Our own pages may come
    // without an origin.
    const isForeign = origin !== null && origin !== APP_ORIGIN && origin !== devServer
    // Nor may it by sending itself to an address of the API: that request comes without an origin too.
    if (isForeign || opensDocument(request.headers)) return new Response('Forbidden', { status: 403 })
    const jar = jarFor(request, target.baseUrl)
    let answer: Response
    if (!jar) {
      answer = unregistered()
    } else {
      const started = performance.now()
      const line = (outcome: string) =>
        `proxy ${requestLabel(request.method, target.url)} ${outcome} ${Math.round(performance.now() - started)}ms`
      try {
        const sent = await send(request, target, jar)
        if (sent.status >= 500) log('warning', line(String(sent.status)))
        answer = forPage(sent, target)
      } catch (error) {
        if (!request.signal.aborted) log('error', `${line('failed')}: ${messageOf(error)}`)
        const headers = { [SERVER_UNREACHABLE]: '1' }
        answer = Response.json({ error: 'Kunne ikke koble til Zelto. Prøv igjen.' }, { status: 502, headers })
      }
    }
    answer.headers.set('x-content-type-options', 'nosniff')
    // Beside a policy of the server's own: both hold then.
    answer.headers.append('content-security-policy', LIFELESS)
    if (devServer && origin === devServer) {
      answer.headers.set('access-control-expose-headers', [...answer.headers.keys()].join(', '))
      answer.headers.set('access-control-allow-origin', devServer)
      answer.headers.set('access-control-allow-credentials', 'true')
    }
    return answer
  }
}

const unregistered = () => Response.json({ error: 'account_not_registered' }, { status: 401 })

/** The server's answer as a page may see it: without cookies, and with redirects that it can follow. */
function forPage(answer: Response, { baseUrl, url }: ProxyTarget): Response {
  const headers = without(answer.headers, ANSWER_HEADERS)
  const location = headers.get('location')
  const redirect = location === null ? null : redirectDisposition(location, baseUrl, url)
  if (redirect && 'forwarded' in redirect) {
    headers.delete('location')
    headers.set(FORWARDED_LOCATION, redirect.forwarded)
    return new Response(null, { status: 200, headers })
  }
  if (redirect) headers.set('location', redirect.location)
  return new Response(answer.body, { status: answer.status, statusText: answer.statusText, headers })
}

/** Puts a renewed session cookie into the jar; the page only learns whether the session lives. */
async function keepRefreshedCookie(
  { alive, token, cookieName }: Record<string, unknown>,
  jar: PlatformSession,
  baseUrl: string,
): Promise<Response> {
  const renewed = Boolean(token && cookieName)
  if (renewed) {
    const cookie = sessionCookie(cookieName, token)
    if (!cookie) throw new Error('Invalid refresh cookie')
    await storeSessionCookie(jar, baseUrl, cookie)
  }
  return Response.json({ alive: renewed || alive === true })
}

function isSignInForm(pathname: string, type: string): boolean {
  return pathname.startsWith('/api/auth/callback/') && type.includes('application/x-www-form-urlencoded')
}

/** The server sends a signed-in browser to `callbackUrl`, which from a page would be an address it doesn't know. */
function signInForm(body: string, baseUrl: string): string {
  const form = new URLSearchParams(body)
  form.set('callbackUrl', `${baseUrl}/`)
  return form.toString()
}

function without(headers: Headers, names: string[]): Headers {
  const copy = new Headers(headers)
  for (const name of names) copy.delete(name)
  return copy
}

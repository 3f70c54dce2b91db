/**
 * Where session cookies live. Each environment has a sign-in jar, which receives every sign-in made there, and each
 * saved account a jar of its own, so that several people can be signed in on one environment.
 */
import { createHash } from 'node:crypto'
import { accountId } from '../../common/account.ts'
import type { SavedAccount } from '../../common/records.ts'
import type { Cookie, CookieDetails, PlatformSession, PlatformSessions } from '../platform.ts'
import { environmentKey, isSessionCookie, type HandoffCookie } from '../policy.ts'

const SIGN_IN_DAYS = 30

export type CookieJars = ReturnType<typeof createCookieJars>

export function createCookieJars(sessions: PlatformSessions) {
  return {
    signIn: (baseUrl: string): PlatformSession =>
      sessions.fromPartition(`persist:zelto-chat-${environmentKey(baseUrl)}`),
    account: (account: SavedAccount): PlatformSession => sessions.fromPartition(accountPartition(account)),
  }
}

/** What the platform calls the jar of an account. */
export const accountPartition = (account: SavedAccount): string =>
  `persist:zelto-account-${createHash('sha256').update(accountId(account)).digest('hex')}`

export async function holdsSession(jar: PlatformSession, baseUrl: string): Promise<boolean> {
  return (await jar.cookies.get({ url: baseUrl })).some(cookie => isSessionCookie(cookie.name))
}

/** Forgets who is signed in, and nothing else that the server keeps in this jar. */
export async function removeSessionCookies(jar: PlatformSession, baseUrl: string, keep: string[] = []): Promise<void> {
  for (const cookie of await jar.cookies.get({ url: baseUrl })) {
    if (!isSessionCookie(cookie.name) || keep.includes(cookie.name)) continue
    await jar.cookies.remove(new URL(cookie.path ?? '/', baseUrl).href, cookie.name)
  }
}

export async function storeSessionCookie(jar: PlatformSession, baseUrl: string, cookie: HandoffCookie): Promise<void> {
  await jar.cookies.set({
    url: baseUrl,
    ...cookie,
    path: '/',
    secure: true,
    httpOnly: true,
    sameSite: 'lax',
    expirationDate: Math.floor(Date.now() / 1000) + SIGN_IN_DAYS * 24 * 60 * 60,
  })
  // A server may join numbered pieces of an older, longer cookie to the new one.
  await removeSessionCookies(jar, baseUrl, [cookie.name])
  await jar.cookies.flushStore()
}

/** Forgets all that the server has left in it. */
export async function emptyJar(jar: PlatformSession): Promise<void> {
  await jar.clearStorageData()
  await jar.clearCache()
}

export async function copyCookies(from: PlatformSession, to: PlatformSession, baseUrl: string): Promise<void> {
  const cookies = await from.cookies.get({ url: baseUrl })
  for (const cookie of cookies) await to.cookies.set(copyOf(cookie, baseUrl))
  await removeSessionCookies(to, baseUrl, cookies.map(cookie => cookie.name))
  await to.cookies.flushStore()
}

/** A cookie set without a domain belongs to its host alone, and one without an expiry to this run. */
function copyOf(cookie: Cookie, baseUrl: string): CookieDetails {
  const { name, value, domain, hostOnly, path, secure, httpOnly, sameSite, expirationDate } = cookie
  return { url: baseUrl, name, value, path, secure, httpOnly, sameSite, expirationDate, ...(!hostOnly && { domain }) }
}

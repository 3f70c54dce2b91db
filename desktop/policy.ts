/**
 * What the desktop process trusts. Every rule here judges something that a page, the operating system or the disk
 * handed over. Rules answer false or null on whatever they don't know; only the checks of an environment and of a saved
 * session fail, with a text that the page may show.
 */
import { isAbsolute, resolve, sep } from 'node:path'
import { authCookieNames } from '../common/account.ts'
import { APP_ORIGIN } from '../common/bridge.ts'
import { DIRECTION_MARKS } from '../common/fileNames.ts'
import type { SavedAccount, SavedSession } from '../common/records.ts'
import { ENVIRONMENTS, LINK_SCHEME, MEDIA_ORIGINS, type EnvironmentKey } from '../common/settings.ts'

export type ProxyTarget = { baseUrl: string; url: string }

export function environmentKey(baseUrl: unknown): EnvironmentKey {
  const known = Object.entries(ENVIRONMENTS).find(([, url]) => url === baseUrl)
  if (!known) throw new Error('Ukjent Zelto-miljø')
  return known[0] as EnvironmentKey
}

/** The origin through which a page reaches this environment's server. */
export function apiOrigin(baseUrl: unknown): string {
  return `${APP_ORIGIN}/env/${environmentKey(baseUrl)}`
}

export function isAppUrl(raw: unknown): boolean {
  const url = parseUrl(raw)
  return url !== null && url.protocol === 'zelto:' && url.host === 'app' && !hasCredentials(url)
}

/** Whether a link may be handed to the system to open. */
export function isExternalUrl(raw: unknown): boolean {
  return ['https:', 'http:', 'mailto:', 'tel:'].includes(parseUrl(raw)?.protocol ?? '')
}

export function isDownloadUrl(raw: unknown): boolean {
  return parseUrl(raw)?.protocol === 'https:'
}

/** Where a request of the app's scheme goes on the server; null when it asks for a file of the app. */
export function proxyTarget(raw: string, fallback: string): ProxyTarget | null {
  if (!isAppUrl(raw)) return null
  const { pathname, search } = new URL(raw)
  const named = /^\/env\/(stage|dev|prod)(\/.*)$/.exec(pathname)
  const path = named?.[2] ?? pathname
  if (!isApiPath(path)) return null
  const baseUrl = named ? ENVIRONMENTS[named[1] as EnvironmentKey] : fallback
  environmentKey(baseUrl)
  const url = baseUrl + path + search
  // An https: address reads backslashes as slashes, so a path could still climb out of the API there.
  return isApiPath(new URL(url).pathname) ? { baseUrl, url } : null
}

/** Whether an address is opened in a window or frame, not called by a page or drawn in one. */
export function opensDocument(headers: Headers): boolean {
  // Only some engines name the purpose of a request for a scheme of our own; all ask for a page in the same words.
  return (
    ['document', 'iframe', 'frame', 'object', 'embed'].includes(headers.get('sec-fetch-dest') ?? '') ||
    (headers.get('accept') ?? '').startsWith('text/html')
  )
}

/** The bundle file behind a request path; null when the path leaves the bundle or can't be read. */
export function assetPath(root: string, pathname: string): string | null {
  const path = decodePath(pathname)
  if (path === null || path.includes('\0') || path.includes('\\')) return null
  const folder = resolve(root)
  const file = resolve(folder, `.${path === '/' ? '/index.html' : path}`)
  return file.startsWith(folder + sep) ? file : null
}

export type RedirectDisposition = { location: string } | { forwarded: string }

/** What a page is told of a redirect that the server answered; null leaves the answer as it is. */
export function redirectDisposition(location: string, baseUrl: string, target: string): RedirectDisposition | null {
  const url = parseUrl(location, target)
  if (!url) return null
  if (url.origin === new URL(baseUrl).origin) {
    return isApiPath(url.pathname) ? { location: apiOrigin(baseUrl) + url.pathname + url.search } : null
  }
  return url.protocol === 'https:' ? { forwarded: url.href } : null
}

/** Rebuilds a session that comes from the disk or a page; unknown fields and cookies never survive. */
export function normalizeSession(value: unknown): SavedSession {
  if (typeof value !== 'object' || value === null) throw new Error('Ugyldig økt')
  const record = value as Record<string, unknown>
  const accounts: unknown[] = Array.isArray(record.accounts) ? record.accounts : [record]
  if (accounts.length === 0 || accounts.length > 20) throw new Error('Ugyldige kontoer')
  const active = Number.isInteger(record.active) ? (record.active as number) : 0
  return {
    version: 2,
    accounts: accounts.map(normalizeAccount),
    active: Math.min(Math.max(active, 0), accounts.length - 1),
  }
}

/**
 * A name that every system accepts, and that leaves no folder. `mark` goes before its extension. Empty when nothing
 * remains of it.
 */
export function safeFileName(name: unknown, mark = ''): string {
  const safe = [...asText(name)]
    .map(character => (character.charCodeAt(0) < 32 || UNSAFE_CHARACTERS.includes(character) ? '_' : character))
    .join('')
    .replace(/^\.+/, '')
    .trim()
  if (!safe) return ''
  const dot = safe.lastIndexOf('.')
  const extension = dot > 0 ? safe.slice(dot) : ''
  const room = MOST_NAME_BYTES - Buffer.byteLength(mark + extension)
  return room > 0
    ? firstBytes(safe.slice(0, safe.length - extension.length), room) + mark + extension
    : firstBytes(safe, MOST_NAME_BYTES - Buffer.byteLength(mark)) + mark
}

const UNSAFE_CHARACTERS = `\\/:*?"<>|${DIRECTION_MARKS}`
const MOST_NAME_BYTES = 255

function firstBytes(text: string, most: number): string {
  let length = 0
  for (const character of text) {
    most -= Buffer.byteLength(character)
    if (most < 0) break
    length += character.length
  }
  return text.slice(0, length)
}

/** Where an attachment is saved in `folder`, under a name that nothing has taken yet. */
export function downloadTarget(folder: string, name: unknown, exists: (path: string) => boolean): string {
  const file = safeFileName(name) || 'vedlegg'
  for (let copy = 1; copy <= 999; copy++) {
    const path = resolve(folder, safeFileName(file, copy === 1 ? '' : ` (${copy})`))
    if (!exists(path)) return path
  }
  return resolve(folder, safeFileName(file, `-${Date.now()}`))
}

/** The content-security policy of the app's own pages. */
export function contentSecurityPolicy(
  environments: Readonly<Record<string, string>> = ENVIRONMENTS,
  media: readonly string[] = MEDIA_ORIGINS,
): string {
  return [
    "default-src 'self'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' https: data: blob:",
    "font-src 'self'",
    // No https: source covers a wss: connection, so each media server is named.
    ['connect-src', "'self'", APP_ORIGIN, ...Object.values(environments), ...media].join(' '),
    "media-src 'self' https: data: blob:",
    "object-src 'none'",
    "base-uri 'none'",
    "frame-src 'self' blob: zelto-artifact:",
  ].join('; ')
}

export type HandoffCookie = { name: string; value: string }

/** A new session cookie as the server names it; null when it is none that we accept. */
export function sessionCookie(name: unknown, value: unknown): HandoffCookie | null {
  if (typeof name !== 'string' || !authCookieNames.includes(name)) return null
  return typeof value === 'string' && /^[^\s;]+$/.test(value) ? { name, value } : null
}

/** Whether a cookie holds a session, or one of the numbered pieces of a long one. */
export function isSessionCookie(name: string): boolean {
  return authCookieNames.includes(name.replace(/\.\d+$/, ''))
}

/** The cookie in a link with which a browser ends a sign-in; null unless it answers the sign-in named by `state`. */
export function parseHandoff(raw: unknown, state: string): HandoffCookie | null {
  const url = parseUrl(raw)
  // Windows inserts a slash after the host.
  if (url?.protocol !== `${LINK_SCHEME}:` || url.host !== 'auth' || !['', '/'].includes(url.pathname)) return null
  if (hasCredentials(url)) return null
  const parameters = new URLSearchParams(url.hash.slice(1))
  if (!state || parameters.get('s') !== state) return null
  return sessionCookie(parameters.get('n'), parameters.get('t'))
}

/** The address of a local development server that serves the pages, without a trailing slash. */
export function developmentOrigin(raw: string): string {
  const local = /^(http:\/\/(?:127\.0\.0\.1|localhost):\d+)\/?$/.exec(raw)?.[1]
  if (!local) throw new Error('Development server must be local')
  return local
}

export function absoluteFolder(path: string, complaint: string): string {
  if (!isAbsolute(path)) throw new Error(complaint)
  return path
}

function normalizeAccount(value: unknown): SavedAccount {
  const raw = (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>
  const origin = apiOrigin(raw.baseUrl)
  if (typeof raw.me !== 'string' || !raw.me) throw new Error('Ugyldig konto')
  return {
    baseUrl: raw.baseUrl as string,
    me: raw.me,
    company: asText(raw.company),
    createdAt: asText(raw.createdAt),
    cookie: '',
    apiOrigin: origin,
  }
}

function isApiPath(path: string): boolean {
  return path.startsWith('/api/') || path.startsWith('/backend/api/')
}

function hasCredentials(url: URL): boolean {
  return url.username !== '' || url.password !== ''
}

function asText(value: unknown): string {
  return value == null ? '' : String(value)
}

function parseUrl(raw: unknown, base?: string): URL | null {
  try {
    return new URL(String(raw), base)
  } catch {
    return null
  }
}

function decodePath(path: string): string | null {
  try {
    return decodeURIComponent(path)
  } catch {
    return null
  }
}

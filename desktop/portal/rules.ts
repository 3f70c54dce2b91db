/** What holds for the partner's portal: where it lies, whose login it is, and what its page may do. */
import { createHash, randomBytes } from 'node:crypto'
import type { SavedAccount } from '../../common/records.ts'
import { ENVIRONMENTS, LINK_SCHEME, PORTAL_ORIGINS, STAGE_ALIAS, type EnvironmentKey } from '../../common/settings.ts'
import type { Rectangle } from '../platform.ts'

export type PortalAccount = Pick<SavedAccount, 'baseUrl' | 'me' | 'company'>

/** A login that the person's browser is asked for. Only whoever holds the verifier can use the code that comes back. */
export type PortalLoginRequest = {
  state: string
  verifier: string
  challenge: string
  origin: string
  accountKey: string
  startedAt: number
  url: string
}

export const PORTAL_LOGIN_LIFETIME = 300_000
/** The strip that moves the window. */
const TOP = 28
const LONGEST_CALLBACK = 512

/** Null where an environment has no portal. */
export function portalOrigin(baseUrl: string): string | null {
  const known = baseUrl === STAGE_ALIAS ? ENVIRONMENTS.stage : baseUrl
  const key = (Object.keys(ENVIRONMENTS) as EnvironmentKey[]).find(name => ENVIRONMENTS[name] === known)
  return key ? PORTAL_ORIGINS[key] : null
}

/** One person in one company: whose login and whose view it is. */
export function portalAccountKey({ baseUrl, me, company }: PortalAccount): string {
  return `${baseUrl}|${me.toLowerCase()}|${company ?? ''}`
}

/** What the names of all partitions of a person begin with, so that they can be found and cleared together. */
export function portalPartitionPrefix({ baseUrl, me }: PortalAccount): string {
  return `zelto-marivent-${hash(`${baseUrl}|${me.toLowerCase()}`)}-`
}

export function portalPartition(account: PortalAccount): string {
  return `persist:${portalPartitionPrefix(account)}${hash(account.company ?? '')}`
}

const hash = (text: string) => createHash('sha256').update(text).digest('hex')

/** Whether an address lies on the portal. */
export function portalNavigation(raw: string, origin: string): boolean {
  const url = URL.canParse(raw) ? new URL(raw) : null
  return url !== null && url.origin === origin && !url.username && !url.password
}

/** Where the view lies in a window of this size; the page hands it over unchecked. */
export function portalBounds(raw: unknown, size: readonly number[]): Rectangle | null {
  const { x, y, width, height } = (raw ?? {}) as Record<keyof Rectangle, unknown>
  if (![x, y, width, height].every(Number.isFinite)) return null
  const within = (value: unknown, least: number, most: number) =>
    Math.max(least, Math.min(Math.round(value as number), most))
  const [fullWidth = 0, fullHeight = 0] = size
  const left = within(x, 0, fullWidth)
  const top = within(y, TOP, Math.max(TOP, fullHeight))
  return {
    x: left,
    y: top,
    width: within(width, 0, Math.max(0, fullWidth - left)),
    height: within(height, 0, Math.max(0, fullHeight - top)),
  }
}

export function portalLogin(origin: string, accountKey: string, now: number): PortalLoginRequest {
  const token = () => randomBytes(32).toString('base64url')
  const [state, verifier] = [token(), token()]
  const challenge = createHash('sha256').update(verifier).digest('base64url')
  const query = new URLSearchParams({ state, utfordring: challenge, app: 'zeltochat' })
  return { state, verifier, challenge, origin, accountKey, startedAt: now, url: `${origin}/skrivebord?${query}` }
}

/** Whether the browser can still end this login. */
export function portalRequestActive(request: PortalLoginRequest | null, now: number): request is PortalLoginRequest {
  const age = request ? now - request.startedAt : -1
  return age >= 0 && age <= PORTAL_LOGIN_LIFETIME
}

/** Codes and states are 32 random bytes. */
export const isPortalToken = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-]{43}$/.test(value)

/** What a browser's return link carries; null for anything that isn't exactly one, which must end no login. */
export function portalCallbackParts(raw: string): { code: string; state: string } | null {
  // Browsers drop such characters, so the link could say something else than it seems to.
  if (raw.length > LONGEST_CALLBACK || /[\0-\x20\x7f]/.test(raw) || !URL.canParse(raw)) return null
  const { protocol, host, pathname, username, password, hash: fragment, searchParams } = new URL(raw)
  const isReturn = protocol === `${LINK_SCHEME}:` && host === 'marivent-auth' && ['', '/'].includes(pathname)
  if (!isReturn || username || password || fragment || raw.includes('#') || searchParams.size !== 2) return null
  const [code, state] = [searchParams.get('code'), searchParams.get('state')]
  return isPortalToken(code) && isPortalToken(state) ? { code, state } : null
}

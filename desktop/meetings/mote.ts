/** What the workspace's own meeting page may do in a window of ours: plain rules, which refuse whatever they don't know. */
import { isCode } from './roomSeat.ts'

const PAGE = '/s/mote'
const KEYS = ['client', 'code', 'svar', 'scope', 'conversation']

/** The address on which the window may open, in its normal form; null for any other. */
export function moteTarget(raw: unknown, baseUrl: string): string | null {
  const url = addressOf(raw, baseUrl)
  if (url?.protocol !== 'https:' || url.hash || url.pathname !== PAGE) return null
  const names = [...url.searchParams.keys()]
  if (names.some(name => !KEYS.includes(name)) || new Set(names).size < names.length) return null
  const [code, answer] = ['code', 'svar'].map(name => url.searchParams.get(name))
  if (code !== null && !isCode(code)) return null
  return answer === null || answer === 'video' || answer === 'lyd' ? url.href : null
}

/** Whether the window may go there. */
export function moteNavigationAllowed(raw: string, baseUrl: string): boolean {
  const path = addressOf(raw, baseUrl)?.pathname ?? ''
  return path === PAGE || (path.startsWith('/mote/') && isCode(path.slice('/mote/'.length)))
}

export function motePermissionAllowed(
  permission: string,
  requestingUrl: string,
  baseUrl: string,
  sameWindow: boolean,
  mediaTypes: readonly string[] = [],
): boolean {
  if (!sameWindow || !isSameOrigin(requestingUrl, baseUrl)) return false
  if (permission === 'media') return mediaTypes.every(type => type === 'audio' || type === 'video')
  return ['speaker-selection', 'fullscreen', 'display-capture'].includes(permission)
}

export function moteDisplayRequestAllowed(
  request: { userGesture: boolean; videoRequested: boolean; securityOrigin: string },
  baseUrl: string,
  sameFrame: boolean,
): boolean {
  return sameFrame && request.userGesture && request.videoRequested && isSameOrigin(request.securityOrigin, baseUrl)
}

/** An address on exactly this server, without a login in it. */
function addressOf(raw: unknown, baseUrl: string): URL | null {
  if (typeof raw !== 'string' || !isSameOrigin(raw, baseUrl)) return null
  const url = new URL(raw)
  return url.username || url.password ? null : url
}

export const isSameOrigin = (raw: string, baseUrl: string): boolean =>
  URL.canParse(raw) && new URL(raw).origin === new URL(baseUrl).origin

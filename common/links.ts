/**
 * The links that lead into the app, told by their shape alone. What a link means, and for which account, the page
 * decides.
 */
import { ENVIRONMENTS, GROUP_INVITE_PAGE, LINK_SCHEME, STAGE_ALIAS } from './settings.ts'

export type LinkTarget = 'message' | 'artifact' | 'file' | 'meeting' | 'invitation' | 'settings'

export type ClassifiedLink =
  /** Ends a sign-in by the browser. */
  | { kind: 'handoff'; url: string }
  | { kind: 'app'; url: string; target: LinkTarget }
  | { kind: 'junk' }

export function classifyLink(raw: unknown): ClassifiedLink {
  const url = parseLink(raw)
  if (!url) return { kind: 'junk' }
  const isOwn = url.protocol === `${LINK_SCHEME}:`
  if (isOwn && url.host === 'auth' && isRoot(url)) return { kind: 'handoff', url: url.href }
  const target = isOwn ? ownTarget(url) : webTarget(url)
  return target ? { kind: 'app', url: url.href, target } : { kind: 'junk' }
}

const FILE_ID = /^[\w-]{1,128}$/
const MEETING_CODE = /^\/[a-z\d]{6,16}\/?$/i
const SETTINGS_SECTION = /^\/?$|^\/[\w-]{1,64}\/?$/

function ownTarget(url: URL): LinkTarget | null {
  const { host, pathname, search, hash, searchParams } = url
  const namesFile = FILE_ID.test(pathname.slice(1)) && !hash && knownEnvironment(searchParams.get('environment'))
  switch (host) {
    case 'meldinger':
      return isRoot(url) && searchParams.get('doc') ? 'message' : null
    case 'artifacts':
      return namesFile ? 'artifact' : null
    case 'filer':
      return namesFile ? 'file' : null
    case 'mote':
      return MEETING_CODE.test(pathname) ? 'meeting' : null
    case 'invite':
      return isRoot(url) && !search && hash ? 'invitation' : null
    case 'innstillinger':
      return SETTINGS_SECTION.test(pathname) ? 'settings' : null
    default:
      return null
  }
}

function webTarget({ protocol, origin, pathname, search, hash, searchParams }: URL): LinkTarget | null {
  if (protocol !== 'https:') return null
  const isInvitation = !search && hash !== ''
  if (origin + pathname === GROUP_INVITE_PAGE) return isInvitation ? 'invitation' : null
  if (!knownEnvironment(origin)) return null
  if (pathname === '/chat/invite') return isInvitation ? 'invitation' : null
  if (pathname === '/meldinger') return searchParams.get('doc') ? 'message' : null
  if (pathname === '/s/zelto-artifacts') return FILE_ID.test(searchParams.get('file') ?? '') ? 'artifact' : null
  return pathname.startsWith('/mote/') && MEETING_CODE.test(pathname.slice('/mote'.length)) ? 'meeting' : null
}

function parseLink(raw: unknown): URL | null {
  try {
    const url = new URL(String(raw))
    return url.username || url.password ? null : url
  } catch {
    return null
  }
}

const isRoot = ({ pathname }: URL) => pathname === '' || pathname === '/'

/** Whether a text is the base URL of an environment, or of the second name of `stage`. */
function knownEnvironment(origin: unknown): boolean {
  return [...Object.values(ENVIRONMENTS), STAGE_ALIAS].includes(origin as string)
}

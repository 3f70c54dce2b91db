/**
 * Links that arrive from outside, and links that are clicked in the app. They are sorted by their shape alone: what a
 * link means, and for which account, the page decides.
 */
import { ENVIRONMENTS, GROUP_INVITE_PAGE, LINK_SCHEME, STAGE_ALIAS } from '../common/settings.ts'
import type { Log } from './diagnostics/diagnostics.ts'
import type { Platform } from './platform.ts'
import { isExternalUrl } from './policy.ts'
import type { DeepLinkQueue } from './window/pageQueue.ts'

export type LinkTarget = 'message' | 'artifact' | 'file' | 'meeting' | 'invitation' | 'settings'

export type ClassifiedLink =
  /** Ends a sign-in by the browser. */
  | { kind: 'handoff'; url: string }
  | { kind: 'app'; url: string; target: LinkTarget }
  | { kind: 'junk' }

export function createLinks(options: {
  shell: Pick<Platform['shell'], 'openExternal'>
  deepLinks: DeepLinkQueue
  acceptHandoff: (url: string) => void
  portal: { acceptReturn(url: string): void }
  showWindow: () => void
  log: Log
}) {
  const { shell, deepLinks, acceptHandoff, portal, showWindow, log } = options

  function deliver(url: string): void {
    deepLinks.push(url)
    showWindow()
  }

  return {
    /** Takes a link from the operating system. */
    routeLink(raw: string): void {
      if (PORTAL_RETURN.test(raw)) return portal.acceptReturn(raw)
      const link = classifyLink(raw)
      if (link.kind === 'handoff') acceptHandoff(link.url)
      else if (link.kind === 'app') deliver(link.url)
      else log('warning', `deeplink refused: ${withoutSecrets(raw).slice(0, 300)}`)
    },

    /**
     * Takes a link that was clicked in a page. A hand-off opens nothing here: the sender of a message could otherwise
     * sign its reader in as somebody else.
     */
    openLink(url: string): void {
      const link = classifyLink(url)
      if (link.kind === 'app') deliver(link.url)
      else openExternal(shell, url)
    },
  }
}

/** Hands an address to the system; anything but a web, mail or telephone address opens nothing. */
export function openExternal(shell: Pick<Platform['shell'], 'openExternal'>, url: string): void {
  if (isExternalUrl(url)) shell.openExternal(url).catch(() => {})
}

/** The link that a launch carries in its command line, on Windows and Linux. A web address there is none. */
export function linkFromArgv(argv: readonly unknown[]): string | null {
  const isLink = (argument: unknown) =>
    typeof argument === 'string' && argument.toLowerCase().startsWith(`${LINK_SCHEME}://`)
  return (argv.find(isLink) as string | undefined) ?? null
}

/** Whether a text is the base URL of an environment, or of the second name of `stage`. */
export function knownEnvironment(origin: unknown): boolean {
  return [...Object.values(ENVIRONMENTS), STAGE_ALIAS].includes(origin as string)
}

export function classifyLink(raw: unknown): ClassifiedLink {
  const url = parseLink(raw)
  if (!url) return { kind: 'junk' }
  const isOwn = url.protocol === `${LINK_SCHEME}:`
  if (isOwn && url.host === 'auth' && isRoot(url)) return { kind: 'handoff', url: url.href }
  const target = isOwn ? ownTarget(url) : webTarget(url)
  return target ? { kind: 'app', url: url.href, target } : { kind: 'junk' }
}

const PORTAL_RETURN = new RegExp(`^${LINK_SCHEME}://marivent-auth([/?]|$)`, 'i')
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

/** Invitations and hand-offs carry what lets somebody in after the "#". */
function withoutSecrets(link: string): string {
  return link.replace(/#.*/s, '#[redacted]').replace(/\/\/[^/?#]*@/, '//')
}

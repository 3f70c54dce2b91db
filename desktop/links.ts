/**
 * Links that arrive from outside, and links that are clicked in the app. They are sorted by their shape alone: what a
 * link means, and for which account, the page decides.
 */
import { classifyLink } from '../common/links.ts'
import { LINK_SCHEME } from '../common/settings.ts'
import type { Log } from './diagnostics/diagnostics.ts'
import type { Platform } from './platform.ts'
import { isExternalUrl } from './policy.ts'
import type { DeepLinkQueue } from './window/pageQueue.ts'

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
     * Takes a link that was clicked in a page. Web addresses that the app can show, the page has opened by itself, so
     * the others go to the browser. A hand-off opens nothing here: the sender of a message could otherwise sign its
     * reader in as somebody else.
     */
    openLink(url: string): void {
      const link = classifyLink(url)
      if (link.kind === 'app' && !isExternalUrl(url)) deliver(link.url)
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

const PORTAL_RETURN = new RegExp(`^${LINK_SCHEME}://marivent-auth([/?]|$)`, 'i')

/** Invitations and hand-offs carry what lets somebody in after the "#". */
function withoutSecrets(link: string): string {
  return link.replace(/#.*/s, '#[redacted]').replace(/\/\/[^/?#]*@/, '//')
}

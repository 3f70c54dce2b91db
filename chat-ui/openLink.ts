import { useCallback } from 'react'
import { parseArtifactLink } from '../chat-core/artifacts/links.ts'
import { openArtifact } from '../chat-core/artifacts/showing.ts'
import { openExternalLink } from '../chat-core/notices/externalLink.ts'
import { LINK_SCHEME } from '../common/settings.ts'
import { useHost, type Host } from './host.tsx'
import { useStoresIfAny, type Stores } from './stores.tsx'

/** `key` and `failed` belong to the notice that tells of a failure. */
export type OpenLinkOptions = { key?: string; failed?: string }

/** The one way in which the page opens an address that it found in content. Answers whether it was opened. */
export async function openMessageLink(
  stores: Pick<Stores, 'artifactGenerator' | 'artifactWriting' | 'artifacts' | 'chat' | 'notices' | 'shell'>,
  host: Pick<Host, 'openLink'>,
  url: string,
  options?: OpenLinkOptions,
): Promise<boolean> {
  const { chat, notices } = stores
  const baseUrl = chat.getState().session?.baseUrl
  const artifactId = baseUrl && parseArtifactLink(outsideAddress(url, baseUrl) ?? '', baseUrl)
  if (artifactId) {
    openArtifact(stores, artifactId)
    return true
  }
  return openExternalLink(notices, url, () => {
    const address = outsideAddress(url, baseUrl)
    if (!address) throw new Error('link: not an address that may be opened')
    return host.openLink(address)
  }, options)
}

/** In the window of a meeting nothing but the browser can show anything. */
export function useOpenLink() {
  const stores = useStoresIfAny()
  const host = useHost()
  return useCallback(
    async (url: string, options?: OpenLinkOptions) => {
      if (stores) return openMessageLink(stores, host, url, options)
      const address = outsideAddress(url, undefined)
      if (address) await host.openLink(address)
      return address !== null
    },
    [stores, host],
  )
}

const SCHEMES = new Set([
  'http:', 'https:', 'mailto:', 'tel:', `${LINK_SCHEME}:`, `${LINK_SCHEME}-dev:`, `${LINK_SCHEME}-prod:`,
])

/** The whole address of a link, or null for one that could do harm. A path leads to the signed-in workspace. */
export function outsideAddress(url: string, baseUrl: string | undefined): string | null {
  if (/^\/(?!\/)/.test(url)) return baseUrl ? baseUrl.replace(/\/+$/, '') + url : null
  return URL.canParse(url) && SCHEMES.has(new URL(url).protocol) ? url : null
}

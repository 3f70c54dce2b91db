/** Links that open an artifact, on the web and in the app of whoever follows them. */
import { LINK_SCHEME } from '../../common/settings.ts'
import { environmentFor, sameEnvironment } from '../api/environments.ts'

const WEB_PATH = '/s/zelto-artifacts'

/** `company` is the slug of the page's room. */
export function artifactShareUrl(fileId: string, baseUrl: string, company?: string | null): string {
  const { origin } = new URL(baseUrl)
  const url = new URL(WEB_PATH, environmentFor(origin)?.aliases[0] ?? origin)
  url.searchParams.set('file', fileId)
  if (company && company !== 'direct') url.searchParams.set('client', company)
  return url.href
}

/** Answers the page's id; null for other links and for those of another environment. */
export function parseArtifactLink(link: string, baseUrl: string): string | null {
  if (!URL.canParse(link)) return null
  const { protocol, host, origin, username, password, hash, pathname, searchParams } = new URL(link)
  if (username || password || hash) return null
  if (protocol === 'https:') {
    const id = searchParams.get('file') ?? ''
    return pathname === WEB_PATH && sameEnvironment(origin, baseUrl) && /^[\w-]{1,128}$/.test(id) ? id : null
  }
  const isOurs = protocol === `${LINK_SCHEME}:` && host === 'artifacts'
  if (!isOurs || !sameEnvironment(searchParams.get('environment') ?? '', baseUrl)) return null
  return /^\/([\w-]{1,128})$/.exec(pathname)?.[1] ?? null
}

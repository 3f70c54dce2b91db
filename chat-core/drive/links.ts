/** Links that open a document in the app of whoever follows them. */
import { LINK_SCHEME } from '../../common/settings.ts'
import { sameEnvironment } from '../api/environments.ts'

export const buildFileLink = (fileId: string, baseUrl: string) =>
  `${LINK_SCHEME}://filer/${encodeURIComponent(fileId)}?environment=${new URL(baseUrl).origin}`

/** Answers the document's id; null for other links and for those of another environment. */
export function parseFileLink(link: string, baseUrl: string): string | null {
  if (!URL.canParse(link)) return null
  const { protocol, host, username, password, hash, pathname, searchParams } = new URL(link)
  const isOurs = protocol === `${LINK_SCHEME}:` && host === 'filer' && !username && !password && !hash
  if (!isOurs || !sameEnvironment(searchParams.get('environment') ?? '', baseUrl)) return null
  return /^\/([\w-]{1,128})$/.exec(pathname)?.[1] ?? null
}

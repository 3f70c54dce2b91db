/** What the Finder extension may ask of the bridge, and the server call that each request becomes. */

export type BodyShape = 'multipart' | 'folder' | 'folderRename' | 'file' | 'revision'

export type RouteTarget = {
  method: 'GET' | 'POST' | 'PATCH'
  path: string
  query: Record<string, string>
  /** Reads have none. */
  body?: BodyShape
}

const ID = '([A-Za-z0-9_-]{1,64})'

/** The local path without its `/drive`, the path below `/api/drive`, and what is sent along. */
const ROUTES: [RouteTarget['method'], local: string, upstream: string, BodyShape?][] = [
  ['GET', 'spaces', '/spaces'],
  ['GET', `spaces/${ID}/entries`, '/spaces/$1/files'],
  ['GET', `files/${ID}`, '/files/$1'],
  ['GET', `folders/${ID}`, '/folders/$1'],
  ['GET', `files/${ID}/content`, '/files/$1/content'],
  ['POST', `spaces/${ID}/files`, '/spaces/$1/files', 'multipart'],
  ['POST', `spaces/${ID}/folders`, '/spaces/$1/folders', 'folder'],
  ['PATCH', `folders/${ID}`, '/folders/$1', 'folderRename'],
  ['PATCH', `files/${ID}`, '/files/$1', 'file'],
  ['POST', `files/${ID}/versions`, '/files/$1/versions', 'multipart'],
  ['POST', `files/${ID}/trash`, '/files/$1/trash', 'revision'],
]

const LISTING: Record<string, RegExp> = {
  folder_id: new RegExp(`^${ID}$`),
  cursor: /^[^]{0,512}$/,
  limit: /^[0-9]{1,4}$/,
  trashed: /^[01]$/,
}

/** Null when the extension may not ask this. */
export function route(pathname: string, params: URLSearchParams, method: string): RouteTarget | null {
  if (pathname.includes('//')) return null
  const path = pathname.replace(/\/$/, '')
  for (const [verb, local, upstream, body] of ROUTES) {
    const found = verb === method && new RegExp(`^/drive/${local}$`).exec(path)
    if (!found) continue
    const query = queryOf(local, params)
    return query && { method: verb, path: `/api/drive${upstream.replace('$1', found[1] ?? '')}`, query, body }
  }
  return null
}

function queryOf(local: string, params: URLSearchParams): Record<string, string> | null {
  if (local.endsWith('/content')) return { download: '0' }
  if (!local.endsWith('/entries')) return {}
  const query: Record<string, string> = { trashed: '0', limit: '200' }
  for (const [name, shape] of Object.entries(LISTING)) {
    const value = params.get(name)
    if (value === null) continue
    if (!shape.test(value)) return null
    query[name] = value
  }
  return query
}

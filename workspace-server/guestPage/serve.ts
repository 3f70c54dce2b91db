import { existsSync, readFileSync } from 'node:fs'
import { extname, join } from 'node:path'
import { parse } from 'hono/utils/cookie'
import { MEDIA_ORIGINS } from '../../common/settings.ts'
import { SESSION_COOKIE, type Sessions } from '../core/sessions.ts'

/** Beside the built workspace. */
const FOLDER = join(import.meta.dirname, 'guestPage')
const TYPES: Readonly<Record<string, string>> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' }
/** The client speaks with the media room over one, and asks over the other why it was refused. */
const MEDIA = MEDIA_ORIGINS.flatMap(origin => [origin, origin.replace('wss:', 'https:')])
const POLICY = [
  "default-src 'self'",
  `connect-src 'self' ${MEDIA.join(' ')}`,
  "media-src 'self' blob:",
  "frame-ancestors 'none'",
].join('; ')

/** The page behind a meeting's link, and what belongs to it; null for every other address. */
export function serveGuestPage({ method, url, headers }: Request, sessions: Sessions): Response | null {
  const { pathname } = new URL(url)
  const isFromApp = pathname === '/s/mote'
  if (isFromApp && !isSignedIn(headers, sessions)) return new Response(null, { status: 302, headers: { Location: '/app-login' } })
  const name = isFromApp || /^\/mote\/[a-z\d]+$/i.test(pathname) ? 'index.html' : /^\/mote-side\/([\w-]+\.\w+)$/.exec(pathname)?.[1]
  const file = join(FOLDER, name ?? '')
  if (method !== 'GET' || !name || !existsSync(file)) return null
  return new Response(readFileSync(file), {
    headers: {
      'Content-Type': `${TYPES[extname(file)]}; charset=utf-8`,
      'Content-Security-Policy': POLICY,
      'Cache-Control': 'no-cache',
    },
  })
}

function isSignedIn(headers: Headers, sessions: Sessions): boolean {
  const token = parse(headers.get('cookie') ?? '', SESSION_COOKIE)[SESSION_COOKIE]
  return sessions.state(token)?.ended === null
}

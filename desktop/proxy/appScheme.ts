/** Answers every request of the app's own scheme: the files of its pages, and their calls to the server. */
import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import type { Accounts } from '../accounts/accounts.ts'
import type { PlatformProtocol } from '../platform.ts'
import { PICKER_PATH, servePicker } from '../capture/screenShare.ts'
import { assetPath, contentSecurityPolicy, isAppUrl, proxyTarget } from '../policy.ts'
import type { ApiProxy } from './apiProxy.ts'

const MIME: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
}

const CSP = contentSecurityPolicy()

export function registerProtocol(options: {
  protocol: PlatformProtocol
  pages: string
  /** The folder of the screen picker's page. */
  picker: string
  accounts: Pick<Accounts, 'state'>
  proxyApi: ApiProxy
  devServer: string | null
}): void {
  const { protocol, pages, picker, accounts, proxyApi, devServer } = options
  protocol.handle('zelto', request => {
    if (!isAppUrl(request.url)) return new Response('Forbidden', { status: 403 })
    if (devServer && request.method === 'OPTIONS') return preflight(request, devServer)
    const { pathname } = new URL(request.url)
    if (pathname.startsWith(PICKER_PATH)) return servePicker(picker, pathname)
    const target = proxyTarget(request.url, accounts.state.upstream)
    return target ? proxyApi(request, target) : serveFile(pages, pathname)
  })
}

export async function serveFile(pages: string, pathname: string): Promise<Response> {
  const path = assetPath(pages, pathname)
  // Whole, since they are small: a stream would hand them on in many pieces.
  const content = path && (await readFile(path).catch(() => null))
  if (!content) return notFound()
  return new Response(content, {
    headers: {
      'content-type': MIME[extname(path)] ?? 'application/octet-stream',
      'content-security-policy': CSP,
      'x-content-type-options': 'nosniff',
    },
  })
}

/** The pages of a development server live on another origin, whose calls the engine asks about first. */
function preflight(request: Request, devServer: string): Response {
  return new Response(null, {
    headers: {
      'access-control-allow-origin': devServer,
      'access-control-allow-credentials': 'true',
      'access-control-allow-methods': 'GET, POST, PUT, PATCH, DELETE, OPTIONS',
      'access-control-allow-headers': request.headers.get('access-control-request-headers') ?? '*',
    },
  })
}

function notFound(): Response {
  return new Response('Not found', { status: 404 })
}

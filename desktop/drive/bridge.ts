/**
 * Lets the Finder extension read and change Drive. It runs in a sandbox and never holds a login: it finds a port and a
 * token in the bridge file, and each of its requests becomes one call of the active account, or none.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { messageOf } from '../errors.ts'
import { replaceFile } from '../replaceFile.ts'
import { readBridgeBody, Refused, type BridgeBody } from './bridgeBodies.ts'
import { route, type RouteTarget } from './bridgeRoutes.ts'

export type DriveUpstream = (
  request: { method: string; path: string; query: Record<string, string> } & Partial<BridgeBody>,
) => Promise<Response>

export type DriveBridge = { port: number; token: string; stop(): void }

const PRIVATE = { 'cache-control': 'private, no-store' }

export async function startDriveBridge({ upstream, company, account, domain, file, log }: {
  /** Must read who is active before it first waits. */
  upstream: DriveUpstream
  /** The company, the address and the Finder location of the active account; empty texts without one. */
  company: () => string
  account: () => string
  domain: () => string
  file: string
  log: (message: string) => void
}): Promise<DriveBridge> {
  const token = randomBytes(32).toString('base64url')
  /** Rooms that belong to another company than the chosen one. */
  let companyOfRoom = new Map<string, string>()

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!isLoopback(request.socket.remoteAddress)) throw new Refused(403)
    if (!tokenMatches(request.headers.authorization, token)) throw new Refused(401)
    /** Asked again before each call: the person may have switched account during a long upload. */
    const call: DriveUpstream = target => {
      if ((request.headers['x-zelto-domain'] ?? '') !== domain()) throw new Refused(403)
      return upstream(target)
    }
    if ((request.headers['x-zelto-domain'] ?? '') !== domain()) throw new Refused(403)
    const { method, path, query, body } = findTarget(request)
    const room = /^\/api\/drive\/spaces\/([^/]+)\//.exec(path)?.[1]
    const scope = room && (companyOfRoom.get(room) ?? company())
    const sent = body && (await readBridgeBody(request, body))
    const answer = await (path === '/api/drive/spaces'
      ? discoverRooms(call)
      : call({ method, path, query: scope ? { ...query, company: scope } : query, ...sent }))
    await reply(answer, response, path.endsWith('/content'))
  }

  /** The rooms of all companies in one list. */
  async function discoverRooms(call: DriveUpstream): Promise<Response> {
    const companies = await call({ method: 'GET', path: '/api/companies', query: {} })
    if (!companies.ok) return companies
    const slugs = (await listIn(companies, 'companies')).map(row => row['slug'])
    const scopes = new Set([company(), ...slugs].map(slug => String(slug ?? '').trim()).filter(Boolean))
    const queries = scopes.size > 0 ? [...scopes].map(scope => ({ company: scope })) : [{}]
    const answers = await Promise.all(
      queries.map(async query => call({ method: 'GET', path: '/api/drive/spaces', query })),
    )
    const failed = answers.find(answer => !answer.ok)
    if (failed) return failed
    const lists = await Promise.all(answers.map(answer => listIn(answer, 'spaces')))
    const rooms = new Map<string, Row>()
    const companyOf = new Map<string, string>()
    for (const room of lists.flat()) {
      const { space_id: id, company_slug: slug } = room
      if (typeof id !== 'string' || !id) continue
      rooms.set(id, room)
      if (typeof slug === 'string' && slug) companyOf.set(id, slug)
    }
    companyOfRoom = companyOf
    return Response.json({ spaces: [...rooms.values()] })
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      await serve(request, response)
    } catch (error) {
      const status = error instanceof Refused ? error.status : 502
      if (!(error instanceof Refused)) log(`drive bridge failed: ${messageOf(error)}`)
      // A file that breaks off must not look like a whole one.
      if (response.headersSent) response.destroy()
      else response.writeHead(status, { ...PRIVATE, 'content-length': 0 }).end()
    }
  }

  const server = createServer((request, response) => void answer(request, response))
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  try {
    await mkdir(dirname(file), { recursive: true })
    await replaceFile(file, JSON.stringify({ port, token, account: account(), domain: domain() }))
  } catch (error) {
    server.close()
    throw error
  }
  log(`drive bridge on 127.0.0.1:${port}`)
  return {
    port,
    token,
    /** Without the file the extension knows that Drive is away, not empty. */
    stop() {
      try {
        rmSync(file, { force: true })
      } catch (error) {
        log(`the bridge file stays behind: ${messageOf(error)}`)
      }
      server.close()
    },
  }
}

export const isLoopback = (address: string | undefined) =>
  ['127.0.0.1', '::1', '::ffff:127.0.0.1'].includes(address ?? '')

export function tokenMatches(header: string | undefined, expected: string): boolean {
  const [offered, wanted] = [header ?? '', `Bearer ${expected}`].map(text => Buffer.from(text))
  return offered!.length === wanted!.length && timingSafeEqual(offered!, wanted!)
}

function findTarget({ url = '', method = 'GET' }: IncomingMessage): RouteTarget {
  // Put together as texts, since an address that begins with "//" would name another host.
  const parsed = url.startsWith('/') ? new URL(`http://127.0.0.1${url}`) : null
  if (!parsed) throw new Refused(404)
  const target = route(parsed.pathname, parsed.searchParams, method.toUpperCase())
  if (target) return target
  const exists = ['GET', 'POST', 'PATCH'].some(other => route(parsed.pathname, new URLSearchParams(), other))
  throw new Refused(exists ? 405 : 404)
}

type Row = Record<string, unknown>

/** A list that isn't there counts as empty, what is no JSON as a server that is away. */
async function listIn(answer: Response, name: string): Promise<Row[]> {
  const body = (await answer.json().catch(() => {
    throw new Refused(502)
  })) as Row | null
  const list = body?.[name]
  return Array.isArray(list) ? list.filter(row => row !== null && typeof row === 'object') : []
}

/** The content of a file goes through as it comes: it can be larger than this machine's memory. */
async function reply(answer: Response, response: ServerResponse, isContent: boolean): Promise<void> {
  const type = answer.headers.get('content-type') ?? 'application/octet-stream'
  const length = answer.headers.get('content-length')
  if (isContent && answer.body && length !== null && !answer.headers.has('content-encoding')) {
    response.writeHead(answer.status, { ...PRIVATE, 'content-type': type, 'content-length': length })
    return pipeline(Readable.fromWeb(answer.body as never), response)
  }
  const body = Buffer.from(await answer.arrayBuffer())
  response.writeHead(answer.status, { ...PRIVATE, 'content-type': type, 'content-length': body.length }).end(body)
}

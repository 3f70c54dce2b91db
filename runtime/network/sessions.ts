import { join } from 'node:path'
import { pipeline, type Readable, type Transform } from 'node:stream'
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib'
import type { PlatformSession, PlatformSessions, SecureStorage } from '../../desktop/platform.ts'
import { createCookieJar, type SessionJar } from './cookieJar.ts'
import type { HostMap } from './hosts.ts'
import { toWebStream } from './streams.ts'
import { createTransport, type Answer, type Outgoing, type Send } from './transport.ts'

export type PermissionRequestHandler = Parameters<PlatformSession['setPermissionRequestHandler']>[0]
export type PermissionCheckHandler = Parameters<PlatformSession['setPermissionCheckHandler']>[0]

/** A session with what the engine and the network need to know of it. */
export interface NetworkSession extends PlatformSession {
  readonly cookies: SessionJar
  /** What the desktop process decides when a page asks for a permission. */
  readonly permissions: { readonly request: PermissionRequestHandler; readonly check: PermissionCheckHandler }
}

export interface NetworkSessions extends PlatformSessions {
  readonly defaultSession: NetworkSession
  fromPartition(partition: string): NetworkSession
}

export type SessionsOptions = {
  /** The session data folder (`app.getPath('sessionData')`). */
  dir: string
  secureStorage: SecureStorage
  hosts: HostMap
}

export function createSessions({ dir, secureStorage, hosts }: SessionsOptions): NetworkSessions {
  const send = createTransport(hosts)
  const open = new Map<string, NetworkSession>()

  function session(partition: string, file: string | null): NetworkSession {
    const existing = open.get(partition)
    if (existing) return existing
    const created = createSession(createCookieJar(file, secureStorage), send)
    open.set(partition, created)
    return created
  }

  return {
    defaultSession: session('', join(dir, 'cookies.bin')),
    fromPartition(partition) {
      const name = /^persist:(.+)/s.exec(partition)?.[1]
      return session(partition, name ? join(dir, 'Partitions', encodeURIComponent(name), 'cookies.bin') : null)
    },
  }
}

function createSession(cookies: SessionJar, send: Send): NetworkSession {
  const permissions: { request: PermissionRequestHandler; check: PermissionCheckHandler } = { request: null, check: null }
  return {
    cookies,
    permissions,
    fetch: (url, init) => fetchWith(send, cookies, url, init),
    async clearStorageData() {
      cookies.clear()
    },
    setPermissionRequestHandler(handler) {
      permissions.request = handler
    },
    setPermissionCheckHandler(handler) {
      permissions.check = handler
    },
  }
}

const MOST_REDIRECTS = 20

async function fetchWith(send: Send, cookies: SessionJar, url: string, init: RequestInit = {}): Promise<Response> {
  let outgoing: Outgoing | null = await readInit(url, init)
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    const answer = await send(outgoing, cookies)
    if (!answer.redirect) return toResponse(answer, outgoing.method)
    void answer.body.dump()
    if (init.redirect === 'manual') throw new Error('Redirect was cancelled')
    if (init.redirect === 'error') throw new Error('Redirected, which the caller ruled out')
    if (answer.redirect.body instanceof ReadableStream) throw new Error('A streamed body cannot be sent again')
    outgoing = answer.redirect
  }
  throw new Error(`More than ${MOST_REDIRECTS} redirects`)
}

async function readInit(url: string, { method = 'GET', headers, body = null, signal }: RequestInit): Promise<Outgoing> {
  const outgoing: Outgoing = { url, method: method.toUpperCase(), headers: new Headers(headers), body: null, signal }
  if (body === null || body instanceof ReadableStream) return { ...outgoing, body }
  const whole = new Response(body)
  const type = whole.headers.get('content-type')
  if (type && !outgoing.headers.has('content-type')) outgoing.headers.set('content-type', type)
  return { ...outgoing, body: Buffer.from(await whole.arrayBuffer()) }
}

function toResponse(answer: Answer, method: string): Response {
  const { status, statusText, headers } = answer
  const empty = method === 'HEAD' || [204, 205, 304].includes(status)
  if (empty) void answer.body.dump()
  return new Response(empty ? null : toWebStream(decoded(answer)), { status, statusText, headers })
}

const DECODERS: Record<string, () => Transform> = {
  gzip: createGunzip,
  'x-gzip': createGunzip,
  deflate: createInflate,
  br: createBrotliDecompress,
}

function decoded({ headers, body }: Answer): Readable {
  const encodings = headers.flatMap(([name, value]) => (name === 'content-encoding' ? value.toLowerCase().split(',') : []))
  return encodings.reduceRight((stream: Readable, encoding) => {
    const decoder = DECODERS[encoding.trim()]?.()
    // A failure reaches the reader through the last stream.
    return decoder ? pipeline(stream, decoder, () => {}) : stream
  }, body)
}

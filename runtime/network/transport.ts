import { Readable } from 'node:stream'
import { Agent, buildConnector, request, type Dispatcher } from 'undici'
import type { SessionJar } from './cookieJar.ts'
import { findLocalHosts, type HostMap } from './hosts.ts'
import { onWake } from './wake.ts'

/** One request on its way to one server; redirects make further ones. */
export type Outgoing = {
  url: string
  method: string
  headers: Headers
  body: Buffer | Readable | null
  signal?: AbortSignal | null
}

export type Answer = {
  status: number
  statusText: string
  headers: [name: string, value: string][]
  body: Dispatcher.ResponseData['body']
  /** The request that a redirect asks for, when this is one. */
  redirect: Outgoing | null
}

export type Send = (outgoing: Outgoing, jar: SessionJar) => Promise<Answer>

/** These are the connection's own business; a caller's copy would contradict what is really sent. */
const CONNECTION_HEADERS = [
  'accept-encoding', 'connection', 'cookie', 'expect', 'host', 'keep-alive', 'proxy-connection', 'te',
  'transfer-encoding', 'upgrade',
]

const PIECE = 256 * 1024

/**
 * Sends requests with a jar's cookies and stores those of the answers, redirects included. It stands on undici's
 * `request`: its `fetch`, like Node's, keeps a whole upload in memory. `connections` is how many a host gets.
 */
export function createTransport(hosts: HostMap, connections: number | null = null): Send {
  // An answer may take as long as it likes: the caller's signal ends a call, not a clock.
  const connect = () => new Agent({ connect: connectorFor(hosts), headersTimeout: 0, bodyTimeout: 0, connections })
  let dispatcher = connect()
  // The other ends have forgotten these connections by then, and nobody would hear of it for a long time.
  onWake(() => {
    dispatcher.destroy(new Error('The machine has slept')).catch(() => undefined)
    dispatcher = connect()
  })

  return async (outgoing, jar) => {
    const { url, method, body, signal } = outgoing
    const headers = new Headers(outgoing.headers)
    for (const name of CONNECTION_HEADERS) headers.delete(name)
    headers.set('accept-encoding', 'gzip, deflate, br')
    const isLarge = body instanceof Uint8Array && body.length > PIECE
    if (isLarge) headers.set('content-length', String(body.length))
    const cookies = jar.headerFor(url)
    if (cookies) headers.set('cookie', cookies)

    const answer = await request(url, {
      dispatcher,
      method: method as Dispatcher.HttpMethod,
      headers: Object.fromEntries(headers),
      body: isLarge ? Readable.from(piecesOf(body)) : body,
      signal,
    })
    const answerHeaders = Object.entries(answer.headers).flatMap(([name, value]) =>
      [value ?? []].flat().map((one): [string, string] => [name, one]),
    )
    jar.store(url, answerHeaders.flatMap(([name, value]) => (name === 'set-cookie' ? [value] : [])))
    return {
      status: answer.statusCode,
      statusText: answer.statusText,
      headers: answerHeaders,
      body: answer.body,
      redirect: redirected(outgoing, answer.statusCode, answer.headers.location),
    }
  }
}

/** Else a large body would be encrypted to its end before the server gets the first of it. */
function* piecesOf(body: Buffer): Generator<Buffer> {
  for (let at = 0; at < body.length; at += PIECE) yield body.subarray(at, at + PIECE)
}

function connectorFor(hosts: HostMap): buildConnector.connector {
  const ordinary = buildConnector({})
  const local = new Map(hosts.map(entry => [entry, buildConnector({ ca: entry.certificate })]))
  return (options, callback) => {
    const entry = options.protocol === 'https:' ? findLocalHosts(hosts, options.hostname) : undefined
    const connect = entry && local.get(entry)
    if (!connect) return ordinary(options, callback)
    connect({ ...options, hostname: '127.0.0.1', port: String(entry.port), servername: options.hostname }, callback)
  }
}

function redirected(from: Outgoing, status: number, location: string | string[] | undefined): Outgoing | null {
  if (![301, 302, 303, 307, 308].includes(status) || typeof location !== 'string') return null
  if (!URL.canParse(location, from.url)) return null
  const url = new URL(location, from.url)
  const headers = new Headers(from.headers)
  if (url.origin !== new URL(from.url).origin) headers.delete('authorization')
  const keepsMethod = status >= 307 || from.method === 'HEAD' || (status !== 303 && from.method !== 'POST')
  if (keepsMethod) return { ...from, url: url.href, headers }
  for (const name of ['content-length', 'content-type', 'content-encoding']) headers.delete(name)
  return { ...from, url: url.href, headers, method: 'GET', body: null }
}

import { randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import {
  constants,
  createSecureServer,
  type IncomingHttpHeaders,
  type OutgoingHttpHeaders,
  type ServerHttp2Session,
  type ServerHttp2Stream,
} from 'node:http2'
import type { AddressInfo } from 'node:net'
import { PassThrough, Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream as NodeReadableStream } from 'node:stream/web'
import { keyHash } from '../network/hosts.ts'
import { toWebStream } from '../network/streams.ts'
import type { Addresses } from './addresses.ts'
import { createCertificate } from './certificate.ts'

export type SchemeHandler = (request: Request) => Response | Promise<Response>

/** The loopback server that stands in for the app's own schemes. */
export interface SchemeServer {
  readonly port: number
  /** What the engine must be told to accept this server's certificate. */
  readonly keyHash: string
  /** Pages of the app carry this cookie, and nobody else: what the server answers is the person's. */
  readonly pass: { readonly name: string; readonly value: string }
  /**
   * Lets a page of another origin in (the development server's), which carries the pass in the header `PASS_HEADER`,
   * because the engine sends it no cookie of ours.
   */
  admit(origin: string): void
  /** The picture that the engine shows as the icon of the app's windows. */
  showIcon(file: string): void
  close(): void
}

export const PASS_HEADER = 'x-runtime-pass'

/**
 * `handlers` has one for each scheme that is served; more may come at any time. `strict` keeps from them that a page has
 * given up, as Electron does: they find out when their answer is cancelled.
 */
export async function startSchemeServer(
  addresses: Addresses,
  handlers: ReadonlyMap<string, SchemeHandler>,
  strict = false,
): Promise<SchemeServer> {
  const { key, certificate } = createCertificate()
  const pass = { name: '__Host-pass', value: randomBytes(32).toString('hex') }
  const admitted = new Set<string>()
  let icon: string | undefined

  // The default window of 64 KB makes an upload wait for each of its parts.
  const server = createSecureServer({ key, cert: certificate, settings: { initialWindowSize: 4 << 20 } })
  server.on('session', session => {
    session.setLocalWindowSize?.(16 << 20)
    // A page that goes away resets its connection; its streams have told their requests already.
    session.on('error', () => session.destroy())
    closeWhenIdle(session)
  })
  server.on('stream', (stream, headers) => void answer(stream, headers))

  function passes(headers: IncomingHttpHeaders): boolean {
    if (headers[PASS_HEADER] === pass.value) return true
    // A page's first question about a call to another origin can carry nothing.
    if (headers[':method'] === 'OPTIONS' && admitted.has(headers.origin ?? '')) return true
    return (headers.cookie ?? '').split('; ').includes(`${pass.name}=${pass.value}`)
  }

  async function answer(stream: ServerHttp2Stream, headers: IncomingHttpHeaders) {
    const aborter = new AbortController()
    stream.on('close', () => aborter.abort())
    // An abort by the page arrives as an error too; `close` has told the request.
    stream.on('error', () => stream.destroy())

    const address = addresses.fromEngine(`https://${headers[':authority']}${headers[':path']}`)
    const scheme = address.slice(0, address.indexOf(':')).toLowerCase()
    const handler = handlers.get(scheme)
    // Foreign pages have hosts of their own, which get no cookie: their addresses can't be guessed.
    if (!handler || !(addresses.isOpen(scheme) || passes(headers))) {
      stream.respond({ ':status': handler ? 403 : 404 }, { endStream: true })
      return
    }
    if (headers[':path'] === '/favicon.ico') return sendIcon(stream)
    try {
      const signal = strict ? new AbortController().signal : aborter.signal
      const response = await handler(toRequest(stream, headers, address, signal))
      if (stream.destroyed) return void response.body?.cancel()
      const answered = toAnswerHeaders(response)
      if (!response.body) return stream.respond(answered, { endStream: true })
      stream.respond(answered)
      await pipeline(Readable.fromWeb(response.body as NodeReadableStream), stream)
    } catch (error) {
      if (aborter.signal.aborted) return
      console.error(`${headers[':method']} ${address.replace(/\?.*/, '')} failed:`, error)
      if (stream.headersSent) stream.close(constants.NGHTTP2_INTERNAL_ERROR)
      else stream.respond({ ':status': 500 }, { endStream: true })
    } finally {
      // The engine shows its page no answer before the whole upload is gone, even when nobody wanted to read that.
      stream.unpipe().resume()
    }
  }

  /**
   * The engine asks for it by itself; the app's pages know of no such file. The picture is sent from memory: Node's own
   * `respondWithFile` crashes, or fills the memory without end, when the page leaves in the middle.
   */
  async function sendIcon(stream: ServerHttp2Stream): Promise<void> {
    const picture = icon && (await readFile(icon).catch(() => undefined))
    if (stream.destroyed) return
    if (!picture) return stream.respond({ ':status': 204 }, { endStream: true })
    stream.respond({ ':status': 200, 'content-type': 'image/png' })
    stream.end(picture)
  }

  function toRequest(stream: ServerHttp2Stream, headers: IncomingHttpHeaders, url: string, signal: AbortSignal) {
    const method = headers[':method'] ?? 'GET'
    const request = new Request(url, {
      method,
      headers: toRequestHeaders(headers),
      body: method === 'GET' || method === 'HEAD' ? null : toWebStream(stream.pipe(new PassThrough())),
      duplex: 'half',
    } as RequestInit)
    // A signal given to the constructor is followed by a copy, which stops following once the request is forgotten.
    return Object.defineProperty(request, 'signal', { value: signal })
  }

  function toRequestHeaders(headers: IncomingHttpHeaders): Headers {
    const result = new Headers()
    for (const [name, value] of Object.entries(headers)) {
      if (name.startsWith(':') || ENGINE_HEADERS.has(name) || value === undefined) continue
      const text = Array.isArray(value) ? value.join(', ') : value
      result.set(name, name === 'origin' || name === 'referer' ? addresses.fromEngine(text) : text)
    }
    return result
  }

  function toAnswerHeaders(response: Response): OutgoingHttpHeaders {
    // What the app answers is the person's own, and the engine would write it to the disk.
    const result: OutgoingHttpHeaders = {
      ':status': response.status,
      'cache-control': 'no-store',
      // What the person shares, they choose in the app's own page; frames may not even ask.
      'permissions-policy': 'display-capture=(self)',
    }
    for (const [name, value] of response.headers) {
      if (CONNECTION_HEADERS.has(name)) continue
      if (name === 'location' || name === 'access-control-allow-origin') result[name] = addresses.toEngine(value)
      else if (name === 'content-security-policy') result[name] = addresses.policyToEngine(value)
      else if (name === 'access-control-allow-headers') result[name] = `${value}, ${PASS_HEADER}`
      else result[name] = value
    }
    return result
  }

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })

  return {
    port: (server.address() as AddressInfo).port,
    keyHash: keyHash(certificate),
    pass,
    admit: origin => void admitted.add(origin),
    showIcon: file => void (icon = file),
    close: () => void server.close(),
  }
}

/** The engine keeps a connection to each host it ever asked, and every artifact page is a host of its own. */
function closeWhenIdle(session: ServerHttp2Session): void {
  let open = 0
  const wait = () => setTimeout(() => session.close(), IDLE_MS).unref()
  let closing = wait()
  session.on('stream', stream => {
    open++
    clearTimeout(closing)
    stream.once('close', () => {
      if (--open === 0 && !session.closed) closing = wait()
    })
  })
  session.once('close', () => clearTimeout(closing))
}

const IDLE_MS = 60_000

/** What the engine adds for its connection to this server; a request of an own scheme has none of it. */
const ENGINE_HEADERS = new Set(['cookie', 'accept-encoding', 'priority', PASS_HEADER])

/** HTTP/2 refuses the first ones; a page of an own scheme has no cookies, and no cache on the disk. */
const CONNECTION_HEADERS = new Set([
  'connection', 'keep-alive', 'transfer-encoding', 'upgrade', 'set-cookie', 'cache-control',
])

import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import type {
  DownloadItem,
  HeaderListener,
  PlatformSession,
  PlatformSessions,
  SecureStorage,
  SessionEvents,
} from '../../desktop/platform.ts'
import { createCookieJar, type SessionJar } from './cookieJar.ts'
import { startDownload } from './downloads.ts'
import { decoded, follow } from './follow.ts'
import type { HostMap } from './hosts.ts'
import { toWebStream } from './streams.ts'
import { createTransport, type Answer, type Outgoing, type Send } from './transport.ts'

export type PermissionRequestHandler = Parameters<PlatformSession['setPermissionRequestHandler']>[0]
export type PermissionCheckHandler = Parameters<PlatformSession['setPermissionCheckHandler']>[0]
export type CaptureHandler = Parameters<PlatformSession['setDisplayMediaRequestHandler']>[0]

/** A session with what the engine and the network need to know of it. */
export interface NetworkSession extends PlatformSession {
  readonly cookies: SessionJar
  readonly send: Send
  /** What the desktop process decides when a page asks for a permission. */
  readonly permissions: {
    readonly request: PermissionRequestHandler
    readonly check: PermissionCheckHandler
    readonly capture: CaptureHandler
  }
  /** Tells the desktop process of a download, which says where it goes. */
  announce(item: DownloadItem): void
  /** The headers with which a page may ask for `url`. */
  changeHeaders(url: string, headers: Record<string, string>): Record<string, string>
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
  /** The folder for downloads that nobody claims. */
  downloads?: () => string
  /** Empties the cache of the engine, whose pages all belong to the default session. */
  clearCache?: () => Promise<void>
  /** As little as Electron forgives: a host gets six connections, and a cancelled answer keeps its own. */
  strict?: boolean
}

const ELECTRON_CONNECTIONS = 6

export function createSessions(options: SessionsOptions): NetworkSessions {
  const { dir, secureStorage, hosts, downloads = () => dir, clearCache = async () => {}, strict = false } = options
  const open = new Map<string, NetworkSession>()
  keepFreedMemory()

  function session(partition: string, file: string | null): NetworkSession {
    const existing = open.get(partition)
    if (existing) return existing
    const send = createTransport(hosts, strict ? ELECTRON_CONNECTIONS : null)
    const created = createSession(createCookieJar(file, secureStorage), send, downloads, strict)
    open.set(partition, created)
    return created
  }

  return {
    defaultSession: Object.assign(session('', join(dir, 'cookies.bin')), { clearCache }),
    fromPartition(partition) {
      const name = /^persist:(.+)/s.exec(partition)?.[1]
      return session(partition, name ? join(dir, 'Partitions', encodeURIComponent(name), 'cookies.bin') : null)
    },
  }
}

/**
 * glibc gives freed memory back to the system at once until it has seen a large block freed, and the pieces of an upload
 * then always come to new pages, which costs more than to encrypt them. This is the largest block that it learns from;
 * nobody writes to it, so it takes no memory itself.
 */
function keepFreedMemory(): void {
  Buffer.allocUnsafeSlow(31 * 2 ** 20)
}

function createSession(cookies: SessionJar, send: Send, downloads: () => string, strict: boolean): NetworkSession {
  const events = new EventEmitter<SessionEvents>()
  const permissions = {
    request: null as PermissionRequestHandler,
    check: null as PermissionCheckHandler,
    capture: null as CaptureHandler,
  }
  const announce = (item: DownloadItem) => void events.emit('will-download', {}, item)
  let headerRule: { begins: string[]; listener: HeaderListener } | null = null
  return Object.assign(events, {
    cookies,
    send,
    permissions,
    announce,
    async fetch(url: string, init: RequestInit = {}) {
      const { answer, method } = await follow(send, cookies, await readInit(url, init), init.redirect)
      return toResponse(answer, method, strict)
    },
    async clearStorageData() {
      cookies.clear()
    },
    async clearCache() {},
    setPermissionRequestHandler(handler: PermissionRequestHandler) {
      permissions.request = handler
    },
    setPermissionCheckHandler(handler: PermissionCheckHandler) {
      permissions.check = handler
    },
    // The engine offers pages no such devices here.
    setDevicePermissionHandler() {},
    webRequest: {
      onBeforeSendHeaders({ urls }: { urls: string[] }, listener: HeaderListener) {
        headerRule = { begins: urls.map(url => url.replace(/\*$/, '')), listener }
      },
    },
    changeHeaders(url: string, headers: Record<string, string>) {
      let changed = headers
      if (headerRule?.begins.some(start => url.startsWith(start))) {
        headerRule.listener({ url, requestHeaders: headers }, ({ requestHeaders }) => (changed = requestHeaders))
      }
      return changed
    },
    setDisplayMediaRequestHandler(handler: CaptureHandler) {
      permissions.capture = handler
    },
    // The engine checks spelling with what it brings along, and takes no orders about it.
    availableSpellCheckerLanguages: [],
    setSpellCheckerLanguages() {},
    addWordToSpellCheckerDictionary: () => false,
    downloadURL(url: string) {
      void startDownload(url, { send, jar: cookies, folder: downloads, announce })
    },
  })
}

async function readInit(url: string, { method = 'GET', headers, body = null, signal }: RequestInit): Promise<Outgoing> {
  const outgoing: Outgoing = { url, method: method.toUpperCase(), headers: new Headers(headers), body: null, signal }
  if (body === null) return outgoing
  if (body instanceof Uint8Array) return { ...outgoing, body: Buffer.from(body.buffer, body.byteOffset, body.byteLength) }
  const whole = new Response(body)
  const type = whole.headers.get('content-type')
  if (type && !outgoing.headers.has('content-type')) outgoing.headers.set('content-type', type)
  return { ...outgoing, body: Buffer.from(await whole.arrayBuffer()) }
}

function toResponse(answer: Answer, method: string, strict: boolean): Response {
  const { status, statusText, headers } = answer
  const empty = method === 'HEAD' || [204, 205, 304].includes(status)
  if (empty) void answer.body.dump()
  const body = empty ? null : toWebStream(decoded(answer), strict ? () => {} : undefined)
  return new Response(body, { status, statusText, headers })
}

/** Cookie jars without a network: each call goes to `serve`, with the jar's cookies, as the platform would send it. */
import { EventEmitter } from 'node:events'
import { Readable } from 'node:stream'
import type { Cookie, Emitter, LowLevelRequest, PlatformNet, PlatformSession, PlatformSessions } from '../platform.ts'

/**
 * `capture` and `permit` hold the handlers that the app set last, and null before that. A test
 * calls them to play the page's part.
 */
export type FakeSession = PlatformSession & {
  store: Map<string, Cookie>
  /** Asks to capture the screen, as a page does. */
  capture: Parameters<PlatformSession['setDisplayMediaRequestHandler']>[0]
  /** Asks for a permission, as a page does. */
  permit: Parameters<PlatformSession['setPermissionRequestHandler']>[0]
}

/**
 * `fetch` and the low-level `net` both go through `ask`, so a cookie set in an answer to one is
 * sent with the next call of the other on the same jar.
 */
export function createFakeSessions(serve: (request: Request) => Response | Promise<Response>) {
  const partitions = new Map<string, FakeSession>()

  async function ask(jar: FakeSession, url: string, init: RequestInit): Promise<Response> {
    const request = new Request(url, { ...init, redirect: 'manual' })
    // The platform sends cookies that a page's request may not name itself.
    const cookies = [...jar.store.values()].map(({ name, value }) => `${name}=${value}`).join('; ')
    // Lies on the request object itself, outside its headers. `cookiesOf` must therefore get the
    // object that `serve` was given; a clone wouldn't have it.
    Object.defineProperty(request, 'cookies', { value: cookies })
    const answer = await serve(request)
    // Read one by one, since a cookie's expiry date may hold a comma and a joined header couldn't
    // be split at commas.
    for (const line of answer.headers.getSetCookie()) {
      const [pair = '', ...attributes] = line.split(/;\s*/)
      const [name = '', value = ''] = pair.split('=')
      const domain = attributes.find(attribute => attribute.startsWith('Domain='))?.slice(7)
      const { host } = new URL(url)
      // The name alone is the key, so the same name from another host replaces the cookie. Without
      // a `Domain` attribute it belongs to the answering host only. Expiry isn't read.
      jar.store.set(name, { name, value, path: '/', sameSite: 'lax', hostOnly: !domain, domain: domain ?? host })
    }
    return answer
  }

  function partition(name: string): FakeSession {
    const store = new Map<string, Cookie>()
    const jar: FakeSession = Object.assign(new EventEmitter(), {
      store,
      capture: null,
      permit: null,
      cookies: {
        get: async () => [...store.values()],
        // `url` serves only to find the host when no domain is given; it isn't stored with the
        // cookie.
        set: async ({ url, name: cookie = '', value = '', sameSite = 'unspecified', domain, ...rest }) =>
          void store.set(cookie, {
            ...rest,
            name: cookie,
            value,
            sameSite,
            hostOnly: !domain,
            domain: domain ?? new URL(url).host,
          }),
        remove: async (_url, cookie) => void store.delete(cookie),
        flushStore: async () => {},
      },
      async fetch(url, init = {}) {
        const answer = await ask(jar, url, init)
        // Any `location` header counts, whatever the status. The cookies of that answer are in the
        // jar by now, because `ask` stores them first.
        if (answer.headers.has('location')) throw new Error('Redirect was cancelled')
        return answer
      },
      clearStorageData: async () => store.clear(),
      clearCache: async () => {},
      setPermissionRequestHandler: handler => void (jar.permit = handler),
      setPermissionCheckHandler() {},
      setDevicePermissionHandler() {},
      webRequest: { onBeforeSendHeaders() {} },
      setDisplayMediaRequestHandler: handler => void (jar.capture = handler),
      availableSpellCheckerLanguages: [],
      setSpellCheckerLanguages() {},
      addWordToSpellCheckerDictionary: () => true,
      downloadURL() {},
    } satisfies Omit<FakeSession, keyof Emitter<never>>)
    partitions.set(name, jar)
    return jar
  }

  const sessions: PlatformSessions = {
    defaultSession: partition('default'),
    // The same name gives the same jar each time, and 'default' gives the default session.
    fromPartition: name => partitions.get(name) ?? partition(name),
  }

  const net: PlatformNet = {
    request({ url, method, session }) {
      const headers = new Headers()
      const events = new EventEmitter()
      const pieces: Buffer[] = []
      const request: LowLevelRequest = {
        sendInPieces() {},
        setHeader: (name, value) => headers.set(name, value),
        write(piece, _encoding, taken) {
          // Pieces wait here until `end` sends them as one body. `taken` is called before `write`
          // returns, so a writer that waits for it is never held up.
          pieces.push(piece)
          taken()
        },
        // Tells the listeners, but doesn't stop a call that `end` has begun: its response may
        // still follow.
        abort: () => void events.emit('close'),
        on: (event: string, listener: (...args: never[]) => void) => events.on(event, listener as () => void),
        async end() {
          try {
            // Undefined rather than an empty buffer, since `Request` refuses any body on a GET.
            const body = pieces.length > 0 ? Buffer.concat(pieces) : undefined
            const answer = await ask(session as FakeSession, url, { method, headers, body })
            const location = answer.headers.get('location')
            const raw = Object.fromEntries([...answer.headers].map(([name, value]) => [name, [value]]))
            if (location) {
              // Listeners run within `emit`, so they know the new location before the throw below
              // reaches them as an 'error'. No 'response' follows.
              events.emit('redirect', answer.status, method, location, raw)
              throw new Error('Redirect was cancelled')
            }
            const bytes = Readable.from([Buffer.from(await answer.arrayBuffer())])
            const { status: statusCode, statusText: statusMessage } = answer
            events.emit('response', Object.assign(bytes, { statusCode, statusMessage, headers: raw }))
          } catch (error) {
            // Also receives what a listener of 'response' throws. With no listener for 'error',
            // `emit` itself throws and the promise of `end` rejects.
            events.emit('error', error)
          }
        },
      }
      return request
    },
  }

  return { sessions, net, partitions }
}

export function cookiesOf(request: Request): string {
  return (request as Request & { cookies: string }).cookies
}

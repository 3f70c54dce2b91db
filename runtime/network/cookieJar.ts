import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { Cookie as StoredCookie, CookieJar as ToughJar } from 'tough-cookie'
import type { Cookie, CookieDetails, CookieJar, CookieSameSite, SecureStorage } from '../../desktop/platform.ts'
import { replaceFileSync } from '../../desktop/replaceFile.ts'
import { isRealStorage } from '../machine/secureStorage.ts'

/** A session's cookies: the desktop process' view of them, and the network's. */
export interface SessionJar extends CookieJar {
  /** The `Cookie` header of a request to `url`; empty when there is none. */
  headerFor(url: string): string
  /** Keeps the `Set-Cookie` lines of an answer from `url`. */
  store(url: string, lines: string[]): void
  clear(): void
  /** How often it was emptied: what somebody read before that may not come back. */
  readonly clearings: number
}

/**
 * A cookie jar whose file is encrypted with secure storage. Without real storage, or without a file, the cookies live
 * in memory alone. Cookies without an expiry end with the process, as in a browser.
 */
export function createCookieJar(file: string | null, secureStorage: SecureStorage): SessionJar {
  const onDisk = file !== null && isRealStorage(secureStorage) ? file : null
  let jar = (onDisk === null ? null : readJar(onDisk, secureStorage)) ?? new ToughJar()
  let saving: NodeJS.Immediate | undefined
  let clearings = 0

  /** Writes at the end of this turn, however many cookies an answer sets. */
  function changed() {
    saving ??= setImmediate(() => {
      try {
        save()
      } catch (error) {
        console.error(`Cookies could not be saved: ${String(error)}`)
      }
    })
  }

  function settle() {
    clearImmediate(saving)
    saving = undefined
  }

  function save() {
    settle()
    if (!onDisk) return
    const whole = jar.serializeSync()
    const cookies = whole?.cookies.filter(cookie => cookie.expires !== undefined && cookie.expires !== 'Infinity')
    mkdirSync(dirname(onDisk), { recursive: true })
    replaceFileSync(onDisk, secureStorage.encryptString(JSON.stringify({ ...whole, cookies })))
  }

  return {
    async get({ url }) {
      return (url === undefined ? allCookies(jar) : jar.getCookiesSync(url)).map(toPlatform)
    },
    async set(details) {
      jar.setCookieSync(fromPlatform(details), details.url)
      changed()
    },
    async remove(url, name) {
      const gone = jar.getCookiesSync(url).filter(cookie => cookie.key === name)
      await Promise.all(gone.map(cookie => jar.store.removeCookie(cookie.domain, cookie.path, cookie.key)))
      changed()
    },
    async flushStore() {
      save()
    },
    headerFor: url => jar.getCookieStringSync(url),
    store(url, lines) {
      for (const line of lines) {
        const cookie = StoredCookie.parse(line)
        if (!cookie) continue
        // The library counts Max-Age from the last use, so a cookie in daily use would never end.
        if (typeof cookie.maxAge === 'number') cookie.expires = new Date(Date.now() + cookie.maxAge * 1000)
        cookie.maxAge = null
        jar.setCookieSync(cookie, url, { ignoreError: true })
      }
      if (lines.length > 0) changed()
    },
    clear() {
      clearings += 1
      jar = new ToughJar()
      settle()
      if (onDisk) rmSync(onDisk, { force: true })
    },
    get clearings() {
      return clearings
    },
  }
}

/** The saved cookies, or null when there are none that this storage can read. */
function readJar(file: string, secureStorage: SecureStorage): ToughJar | null {
  let bytes: Buffer
  try {
    bytes = readFileSync(file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
  try {
    return ToughJar.deserializeSync(secureStorage.decryptString(bytes))
  } catch (error) {
    console.error(`Saved cookies are unreadable, so those accounts must sign in again: ${String(error)}`)
    return null
  }
}

function allCookies(jar: ToughJar): StoredCookie[] {
  return (jar.serializeSync()?.cookies ?? []).flatMap(cookie => StoredCookie.fromJSON(cookie) ?? [])
}

const SAME_SITE: [stored: string | undefined, platform: CookieSameSite][] = [
  [undefined, 'unspecified'],
  ['none', 'no_restriction'],
  ['lax', 'lax'],
  ['strict', 'strict'],
]

function toPlatform(cookie: StoredCookie): Cookie {
  const expires = cookie.expires instanceof Date ? cookie.expires : null
  return {
    name: cookie.key,
    value: cookie.value,
    domain: `${cookie.hostOnly ? '' : '.'}${cookie.domain}`,
    hostOnly: cookie.hostOnly ?? false,
    path: cookie.path ?? '/',
    secure: cookie.secure,
    httpOnly: cookie.httpOnly,
    session: !expires,
    ...(expires && { expirationDate: expires.getTime() / 1000 }),
    sameSite: SAME_SITE.find(([stored]) => stored === cookie.sameSite)?.[1] ?? 'unspecified',
  }
}

function fromPlatform(details: CookieDetails): StoredCookie {
  const { name = '', value = '', sameSite = 'lax' } = details
  // Either would end up in the next request's header and say something else there.
  if (/[;\p{Cc}]/u.test(name + value)) throw new Error(`Cookie ${JSON.stringify(name)} has a forbidden character`)
  return new StoredCookie({
    key: name,
    value,
    domain: details.domain?.replace(/^\./, '') || null,
    path: details.path ?? '/',
    secure: details.secure ?? false,
    httpOnly: details.httpOnly ?? false,
    expires: details.expirationDate === undefined ? 'Infinity' : new Date(details.expirationDate * 1000),
    sameSite: SAME_SITE.find(([, platform]) => platform === sameSite)?.[0],
  })
}

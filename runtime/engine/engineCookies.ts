/** Cookies as the engine writes them, for pages that have those of a session. */
import type { Cookie } from '../../desktop/platform.ts'

export type EngineCookie = {
  name: string
  value: string
  /** With a dot before it, its subdomains are meant too. */
  domain: string
  path: string
  /** -1 for those that end with the engine. */
  expires: number
  httpOnly: boolean
  secure: boolean
  sameSite?: 'Strict' | 'Lax' | 'None'
}

const SAME_SITE = { strict: 'Strict', lax: 'Lax', no_restriction: 'None', unspecified: undefined } as const

export function toEngine({ name, value, domain = '', path = '/', secure, httpOnly, expirationDate, sameSite }: Cookie) {
  const host = domain.replace(/^\./, '')
  const own = domain === host ? { url: `https://${host}${path}` } : { domain }
  return { name, value, path, secure, httpOnly, expires: expirationDate, sameSite: SAME_SITE[sameSite], ...own }
}

export function fromEngine({ name, value, domain, path, expires, httpOnly, secure, sameSite }: EngineCookie) {
  const host = domain.replace(/^\./, '')
  return {
    url: `https://${host}${path}`,
    name,
    value,
    path,
    httpOnly,
    secure,
    ...(domain !== host && { domain }),
    ...(expires > 0 && { expirationDate: expires }),
    sameSite: ({ Strict: 'strict', Lax: 'lax', None: 'no_restriction' } as const)[sameSite!] ?? 'unspecified',
  }
}

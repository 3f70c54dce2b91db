import type { PlatformNet, PlatformSession } from '../platform.ts'

export type FetchUpstream = ReturnType<typeof createFetchUpstream>
export type UpstreamInit = RequestInit & { method: string; headers: Headers; duplex?: 'half' }

/**
 * One call on a cookie jar, redirects not followed. The jar's own fetch fails on a redirect instead of answering it, so
 * a read that failed is asked once more, below that fetch, to learn where it was sent. A write is never sent twice.
 */
export function createFetchUpstream(net: PlatformNet) {
  return async (jar: PlatformSession, url: string, init: UpstreamInit): Promise<Response> => {
    try {
      return await jar.fetch(url, { ...init, credentials: 'include', redirect: 'manual' })
    } catch (error) {
      const redirect = ['GET', 'HEAD'].includes(init.method) ? await redirectOf(net, jar, url, init) : null
      if (!redirect) throw error
      return redirect
    }
  }
}

/** The redirect that the server answers to a read; null for any other answer, and when there is none. */
function redirectOf(
  net: PlatformNet,
  jar: PlatformSession,
  url: string,
  { method, headers, signal }: UpstreamInit,
): Promise<Response | null> {
  return new Promise(resolve => {
    if (signal?.aborted) return resolve(null)
    try {
      const request = net.request({ url, method, session: jar, redirect: 'manual', credentials: 'include' })
      const stop = () => {
        request.abort()
        resolve(null)
      }
      signal?.addEventListener('abort', stop, { once: true })
      // Not following the redirect ends the request.
      request.on('redirect', (status, _method, _url, raw) => {
        resolve(new Response(null, { status, headers: headersFrom(raw) }))
      })
      request.on('response', stop)
      request.on('error', () => resolve(null))
      headers.forEach((value, name) => request.setHeader(name, value))
      request.end()
    } catch {
      resolve(null)
    }
  })
}

function headersFrom(raw: Record<string, string[]>): Headers {
  const headers = new Headers()
  for (const [name, values] of Object.entries(raw)) for (const value of values) headers.append(name, value)
  return headers
}

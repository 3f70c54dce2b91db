/**
 * Transports that carry a client's calls straight into a workspace of the same process, streams included.
 * What the desktop proxy does on the way is done here: cookies are added and every address leads to the workspace.
 */
import { ConnectionCut } from '../core/faults.ts'
import type { Workspace } from '../workspace.ts'

/** For the client of somebody who is signed in. */
export function createTransport(workspace: Workspace, email: string): typeof fetch {
  const cookie = workspace.signIn(email)
  return (input, init) => carry(workspace, input, init, cookie)
}

/** For the sign-in calls: keeps the cookies itself, as the environment's sign-in jar does. */
export function createSignInTransport(workspace: Workspace): typeof fetch {
  const jar = new Map<string, string>()
  return async (input, init) => {
    const own = new Headers(init?.headers).get('cookie')
    const cookie = own ?? [...jar].map(([name, value]) => `${name}=${value}`).join('; ')
    const response = await carry(workspace, input, init, cookie)
    for (const line of response.headers.getSetCookie()) {
      const [pair = ''] = line.split(';')
      const at = pair.indexOf('=')
      if (/max-age=0/i.test(line)) jar.delete(pair.slice(0, at))
      else jar.set(pair.slice(0, at), pair.slice(at + 1))
    }
    return response
  }
}

async function carry(workspace: Workspace, input: RequestInfo | URL, init: RequestInit = {}, cookie: string) {
  const address = input instanceof Request ? input.url : String(input)
  const asked = new Request(upstreamUrl(address), input instanceof Request ? new Request(input, init) : init)
  const headers = new Headers(asked.headers)
  if (cookie) headers.set('cookie', cookie)
  // The request's own signal only follows the caller's until the request is collected as garbage.
  const signal = init.signal ?? asked.signal
  signal.throwIfAborted()
  const aborted = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true })
  })
  try {
    const response = await Promise.race([workspace.fetch(new Request(asked, { headers })), aborted])
    // An abort ends the reading of an open stream too.
    const body = response.body?.pipeThrough(new TransformStream(), { signal }) ?? null
    return new Response(body, response)
  } catch (error) {
    if (error instanceof ConnectionCut) throw new TypeError('fetch failed', { cause: error })
    throw error
  }
}

/** `zelto://app/env/stage/api/x`, `/api/x` and `https://stage.zelto.localhost/api/x` are one address. */
function upstreamUrl(address: string): string {
  const proxied = /^zelto:\/\/app\/env\/(\w+)(\/.*)$/.exec(address)
  if (proxied) return `https://${proxied[1]}.zelto.localhost${proxied[2]}`
  return new URL(address.replace(/^zelto:\/\/app(?=\/)/, ''), 'https://stage.zelto.localhost').href
}

import { EventEmitter } from 'node:events'
import type { LowLevelRequest, PlatformNet } from '../../desktop/platform.ts'
import type { HostMap } from './hosts.ts'
import type { NetworkSession } from './sessions.ts'
import { createTransport } from './transport.ts'

/** Requests that see a redirect without following it. */
export function createNet(hosts: HostMap): PlatformNet {
  const send = createTransport(hosts)
  return {
    request({ url, method, session }) {
      const events = new EventEmitter()
      const headers = new Headers()
      const abort = new AbortController()

      async function run() {
        const { cookies } = session as NetworkSession
        const answer = await send({ url, method, headers, body: null, signal: abort.signal }, cookies)
        if (!answer.redirect) {
          events.emit('response', answer.body)
          return
        }
        const { status, redirect } = answer
        events.emit('redirect', status, redirect.method, redirect.url, listed(answer.headers))
        // Nobody can follow it here, so the answer ends unread.
        void answer.body.dump()
        throw new Error('Redirect was cancelled')
      }

      const request: LowLevelRequest = {
        setHeader: (name, value) => headers.set(name, value),
        end: () => void run().catch(error => abort.signal.aborted || events.emit('error', error)),
        abort: () => abort.abort(),
        on: (event: string, listener: (...args: never[]) => void) => events.on(event, listener as () => void),
      }
      return request
    },
  }
}

function listed(headers: [name: string, value: string][]): Record<string, string[]> {
  const lists: Record<string, string[]> = {}
  for (const [name, value] of headers) (lists[name] ??= []).push(value)
  return lists
}

/*
 * Hands out a request object whose first write or end starts the sending; the outcome is then told
 * through events. An answer leads to 'response', a redirect to 'redirect' and then 'error', and
 * 'close' comes last. The session supplies both the transport and the cookie jar.
 */
import { EventEmitter, once } from 'node:events'
import { PassThrough } from 'node:stream'
import type { LowLevelRequest, PlatformNet } from '../../desktop/platform.ts'
import { decoded } from './follow.ts'
import type { NetworkSession } from './sessions.ts'

/** Requests that see a redirect without following it, and send their body while it is written. */
export const net: PlatformNet = {
  request({ url, method, session }) {
    const events = new EventEmitter()
    const headers = new Headers()
    const abort = new AbortController()
    const body = new PassThrough()
    let begun = false
    let inPieces = false

    async function run(): Promise<void> {
      const { cookies, send } = session as NetworkSession
      // Settled at the first write or end, so sendInPieces has to be called before either.
      const outgoing = { url, method, headers, body: inPieces ? body : null, signal: abort.signal }
      const answer = await send(outgoing, cookies)
      const raw = listed(answer.headers)
      if (!answer.redirect) {
        const { status: statusCode, statusText: statusMessage } = answer
        const bytes = Object.assign(decoded(answer), { statusCode, statusMessage, headers: raw })
        events.emit('response', bytes)
        // Holds back 'close' until the body is done; a body that fails rejects this wait, which
        // leads to 'error'. Waiting for a stream already closed would never end.
        if (!bytes.closed) await once(bytes, 'close')
        return
      }
      events.emit('redirect', answer.status, answer.redirect.method, answer.redirect.url, raw)
      // Nobody can follow it here, so the answer ends unread.
      void answer.body.dump()
      throw new Error('Redirect was cancelled')
    }

    function begin(): void {
      if (begun) return
      begun = true
      // After an abort errors stay quiet, but 'close' still comes.
      run()
        .catch(error => abort.signal.aborted || events.emit('error', error))
        .finally(() => events.emit('close'))
    }

    const request: LowLevelRequest = {
      sendInPieces: () => void (inPieces = true),
      setHeader: (name, value) => headers.set(name, value),
      write(piece, _encoding, taken) {
        begin()
        // The callback waits while the stream is full, which holds a heedful writer to the
        // reader's pace.
        body.write(piece, taken)
      },
      end() {
        begin()
        body.end()
      },
      abort: () => abort.abort(),
      on: (event: string, listener: (...args: never[]) => void) => events.on(event, listener as () => void),
    }
    return request
  },
}

function listed(headers: [name: string, value: string][]): Record<string, string[]> {
  const lists: Record<string, string[]> = {}
  // Repeated names keep their values apart and in order, as set-cookie needs.
  for (const [name, value] of headers) (lists[name] ??= []).push(value)
  return lists
}

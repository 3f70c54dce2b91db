import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'

/** One end of the engine's DevTools protocol: the whole browser, or one page or worker in it. */
export interface DevToolsSession {
  send<Result = void>(method: string, params?: object): Promise<Result>
  // The protocol's records are the engine's own; each listener names the fields that it reads.
  on(method: string, listener: (params: any) => void): void
  /** The session that the engine reported as attached under this id. */
  session(id: string): DevToolsSession
  /** Settles when this session has ended, with whatever it belonged to. */
  readonly ended: Promise<void>
}

type Session = DevToolsSession & { events: EventEmitter; end(): void }

type Message = {
  id?: number
  method?: string
  params?: { sessionId?: string }
  result?: unknown
  error?: { message: string }
  sessionId?: string
}

/**
 * Speaks the protocol over the two pipes of `--remote-debugging-pipe`, as JSON texts that each end with a NUL.
 * Answers the session of the browser itself.
 */
export function connectDevTools(output: Writable, input: Readable): DevToolsSession {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void; sessionId: string }>()
  const sessions = new Map<string, Session>()
  let lastId = 0
  let partial: Buffer[] = []

  function createSession(id: string): Session {
    const events = new EventEmitter()
    events.setMaxListeners(0)
    let end = () => {}
    const ended = new Promise<void>(resolve => (end = resolve))
    return {
      events,
      end() {
        for (const [call, { reject, sessionId }] of waiting) {
          if (sessionId !== id && id !== '') continue
          waiting.delete(call)
          reject(new Error('The page or its engine has ended'))
        }
        end()
      },
      ended,
      session,
      on: (method: string, listener: (params: unknown) => void) => void events.on(method, listener),
      send: <Result>(method: string, params: object = {}) =>
        new Promise<Result>((resolve, reject) => {
          if (output.destroyed) return reject(new Error('The engine has ended'))
          const call = ++lastId
          waiting.set(call, {
            resolve: value => resolve(value as Result),
            reject: error => reject(new Error(`${method}: ${error.message}`)),
            sessionId: id,
          })
          output.write(JSON.stringify({ id: call, method, params, sessionId: id || undefined }) + '\0')
        }),
    }
  }

  function session(id: string): Session {
    const known = sessions.get(id) ?? createSession(id)
    sessions.set(id, known)
    return known
  }
  const browser = session('')

  function receive(message: Message) {
    if (message.id !== undefined) {
      const call = waiting.get(message.id)
      waiting.delete(message.id)
      if (message.error) call?.reject(new Error(message.error.message))
      else call?.resolve(message.result)
    } else if (message.method) {
      sessions.get(message.sessionId ?? '')?.events.emit(message.method, message.params)
      if (message.method === 'Target.detachedFromTarget') {
        const id = message.params?.sessionId ?? ''
        sessions.get(id)?.end()
        sessions.delete(id)
      }
    }
  }

  input.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...partial, chunk.subarray(start, end)]).toString()
      partial = []
      start = end + 1
      receive(JSON.parse(text))
    }
    if (start < chunk.length) partial.push(chunk.subarray(start))
  })
  input.on('close', () => {
    output.destroy()
    for (const each of sessions.values()) each.end()
  })
  // A write after the engine's end fails here; the calls that it carried are refused by the close above.
  output.on('error', () => output.destroy())
  input.on('error', () => input.destroy())

  return browser
}

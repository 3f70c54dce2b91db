/** Reading what the server pushes: one JSON value a line, for as long as the connection holds. */
import { systemClock, type Clock } from '../clock.ts'
import { readJson } from '../values.ts'
import type { ApiClient, RequestOptions } from './client.ts'
import { defaultTransport, type Transport } from './transport.ts'

export type MakeXhr = () => XMLHttpRequest

export type EventStreamHandlers = {
  /** A connection stands. */
  onOpen?(): void
  /** A connection failed or gave nothing. One that worked and ended is replaced without this. */
  onClose?(): void
  /** One line, trimmed and not empty. */
  onLine(line: string): void
  makeXhr?: MakeXhr
}

/** Keeps one connection to the target open until the answered function is called; no handler is called after that. */
export function runEventStream(
  client: ApiClient,
  target: string | (() => string),
  handlers: EventStreamHandlers,
  { clock = systemClock, random = Math.random }: { clock?: Clock; random?: () => number } = {},
): () => void {
  const stopped = new AbortController()
  const { signal } = stopped

  void (async () => {
    let attempt = 0
    let onlyGreeted = false
    while (!signal.aborted) {
      const startedAt = clock.now()
      let lines = 0
      const outcome = await readStream(client, typeof target === 'string' ? target : target(), signal, {
        clock,
        makeXhr: handlers.makeXhr,
        onOpen: () => {
          if (!signal.aborted) handlers.onOpen?.()
        },
        onLine: line => {
          if (signal.aborted) return
          lines += 1
          deliver(handlers.onLine, line)
        },
      })
      if (signal.aborted) return
      const isShort = clock.now() - startedAt < goodStreamMs
      if (!isShort) attempt = 0
      const worked = outcome === 'ended' && (lines > 0 || !isShort)
      // A server that greets and hangs up each time is not asked again and again without a pause.
      const isRepeat = worked && isShort && onlyGreeted
      onlyGreeted = worked && isShort
      if (worked && !isRepeat) {
        attempt = 0
        continue
      }
      handlers.onClose?.()
      if (outcome === 'impossible') return
      await pause(clock, reconnectDelay(attempt, random), signal)
      attempt = Math.min(attempt + 1, reconnectDelays.length - 1)
    }
  })()

  return () => stopped.abort()
}

export const reconnectDelays: readonly number[] = [1000, 2000, 5000, 10_000, 20_000]
/** A connection that lived this long was a good one. */
export const goodStreamMs = 5000
/** The server sends something more often. After a sleep, or behind a router that forgot it, a dead connection only falls silent. */
const LONGEST_SILENCE_MS = 60_000

export function reconnectDelay(attempt: number, random: () => number = Math.random): number {
  // Spread out, so that a restarted server doesn't meet everybody at once.
  return Math.round((reconnectDelays[attempt] ?? reconnectDelays.at(-1)!) * (0.5 + random()))
}

/** A streamed answer that was refused or broke off. The message is a short phrase for the caller's own text. */
export class StreamError extends Error {
  override readonly name = 'StreamError'
  /** 0: the connection broke or timed out. */
  readonly status: number
  readonly transport: 'fetch' | 'xhr'

  constructor(message: string, status: number, transport: 'fetch' | 'xhr') {
    super(message)
    this.status = status
    this.transport = transport
  }
}

type StreamOptions = Pick<RequestOptions, 'signal' | 'asReceived'> & { makeXhr?: MakeXhr; fetcher?: Transport | null }

/** Posts a JSON body and hands on each value of the streamed answer. Resolves when the answer ends. */
export async function postNdjsonStream(
  url: string,
  headers: Readonly<Record<string, string>>,
  body: unknown,
  onEvent: (event: unknown) => void,
  { signal, asReceived, makeXhr, fetcher }: StreamOptions = {},
): Promise<void> {
  const init: XhrInit & RequestInit = {
    method: 'POST',
    headers: { ...headers, 'Content-Type': 'application/json', Accept: 'application/x-ndjson' },
    body: JSON.stringify(body),
    signal,
    credentials: credentialsFor(headers),
  }
  const lines = splitLines(line => deliver(text => onEvent(asReceived ? JSON.parse(text) : readJson(text)), line))
  if (canStreamWithFetch(fetcher)) {
    const response = await (fetcher ?? defaultTransport)(url, init)
    if (!response.ok) throw new StreamError(`svarte ${response.status}`, response.status, 'fetch')
    await readChunks(response, lines.push)
  } else {
    await readWithXhr(url, init, { makeXhr, onText: lines.push })
  }
  lines.end()
}

/** Whether answers can be read while they arrive. Where they can't, the older request object shows its text so far. */
export function canStreamWithFetch(fetcher?: Transport | null): boolean {
  return Boolean(fetcher) || (typeof Response !== 'undefined' && 'body' in Response.prototype)
}

type StreamHandlers = { clock: Clock; onOpen(): void; onLine(line: string): void; makeXhr?: MakeXhr }

/** One connection. An unfinished last line is dropped: the event comes again after the reconnect. */
async function readStream(
  client: ApiClient,
  url: string,
  stopped: AbortSignal,
  { clock, onOpen, onLine, makeXhr }: StreamHandlers,
): Promise<'ended' | 'failed' | 'impossible'> {
  const silent = new AbortController()
  const giveUp = () => silent.abort()
  let patience = clock.setTimeout(giveUp, LONGEST_SILENCE_MS)
  const init = {
    method: 'GET',
    headers: client.headers({ Accept: 'application/x-ndjson' }),
    signal: AbortSignal.any([stopped, silent.signal]),
    credentials: client.credentials,
  }
  const lines = splitLines(onLine)
  const push = (text: string) => {
    clock.clearTimeout(patience)
    patience = clock.setTimeout(giveUp, LONGEST_SILENCE_MS)
    lines.push(text)
  }
  try {
    if (canStreamWithFetch(client.fetcher)) {
      const response = await (client.fetcher ?? defaultTransport)(url, init)
      if (!response.ok || !response.body) throw new Error(`events stream ${response.status}`)
      onOpen()
      await readChunks(response, push)
    } else if (makeXhr || typeof XMLHttpRequest !== 'undefined') {
      await readWithXhr(url, init, { makeXhr, onOpen, onText: push })
    } else {
      return 'impossible'
    }
    return 'ended'
  } catch {
    // Every failure is answered in the same way: another try after a pause. One that fell silent had been good.
    return silent.signal.aborted ? 'ended' : 'failed'
  } finally {
    clock.clearTimeout(patience)
  }
}

async function readChunks(response: Response, onText: (text: string) => void): Promise<void> {
  const reader = response.body?.getReader()
  if (!reader) return onText(await response.text())
  const decoder = new TextDecoder()
  try {
    for (;;) {
      const { done, value } = await reader.read()
      if (done) return
      onText(decoder.decode(value, { stream: true }))
    }
  } catch (error) {
    // Else a connection that nobody reads would stay open.
    reader.cancel().catch(() => undefined)
    throw error
  }
}

type XhrInit = {
  method: string
  headers: Record<string, string>
  body?: string
  signal?: AbortSignal
  credentials: 'omit' | 'include'
}

function readWithXhr(
  url: string,
  init: XhrInit,
  { makeXhr, onOpen, onText }: { makeXhr?: MakeXhr; onOpen?(): void; onText(text: string): void },
): Promise<void> {
  return new Promise((resolve, reject) => {
    if (!makeXhr && typeof XMLHttpRequest === 'undefined') return reject(new Error('no streaming transport'))
    const request = makeXhr ? makeXhr() : new XMLHttpRequest()
    request.open(init.method, url)
    request.withCredentials = init.credentials === 'include'
    for (const [name, value] of Object.entries(init.headers)) request.setRequestHeader(name, value)

    let read = 0
    let isOpen = false
    const takeText = () => {
      if (request.status >= 400) return
      if (!isOpen) onOpen?.()
      isOpen = true
      const text = request.responseText
      const news = text.slice(read)
      read = text.length
      try {
        onText(news)
      } catch (error) {
        reject(error)
        request.abort()
      }
    }
    const abort = () => request.abort()
    const settle = (finish: () => void) => () => {
      init.signal?.removeEventListener('abort', abort)
      finish()
    }
    request.onprogress = takeText
    request.onload = settle(() => {
      if (request.status >= 400) return reject(new StreamError(`svarte ${request.status}`, request.status, 'xhr'))
      takeText()
      resolve()
    })
    request.onerror = settle(() => reject(new StreamError('forbindelsen ble brutt', 0, 'xhr')))
    request.ontimeout = settle(() => reject(new StreamError('tidsavbrudd', 0, 'xhr')))
    request.onabort = settle(resolve)
    if (init.signal?.aborted) return resolve()
    init.signal?.addEventListener('abort', abort)
    request.send(init.body)
  })
}

/** In characters; far above any message. */
const LONGEST_LINE = 16_000_000

/** `push` fails on a line that doesn't end. */
function splitLines(onLine: (line: string) => void): { push(text: string): void; end(): void } {
  let rest = ''
  const pass = (line: string) => {
    const text = line.trim()
    if (text) onLine(text)
  }
  return {
    push(text) {
      const [first = '', ...lines] = text.split('\n')
      rest += first
      if (rest.length > LONGEST_LINE) throw new Error('stream: a line has no end')
      for (const line of lines) {
        pass(rest)
        rest = line
      }
    },
    end() {
      pass(rest)
      rest = ''
    },
  }
}

/** One line that can't be used must not end the stream: the next ones may be fine. */
function deliver(take: (line: string) => void, line: string): void {
  try {
    take(line)
  } catch (error) {
    // Without the error's text, which may quote what somebody wrote.
    console.warn('skipped a line of a stream:', error instanceof Error ? error.name : typeof error)
  }
}

const credentialsFor = (headers: Readonly<Record<string, string>>) => (headers.Cookie ? 'omit' : 'include')

function pause(clock: Clock, ms: number, signal: AbortSignal): Promise<void> {
  return new Promise(resolve => {
    if (signal.aborted) return resolve()
    const finish = () => {
      clock.clearTimeout(timer)
      signal.removeEventListener('abort', finish)
      resolve()
    }
    const timer = clock.setTimeout(finish, ms)
    signal.addEventListener('abort', finish)
  })
}

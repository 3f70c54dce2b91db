import { Readable } from 'node:stream'
import type { LowLevelRequest, PlatformNet, PlatformSession } from '../platform.ts'

export type FetchUpstream = ReturnType<typeof createFetchUpstream>
export type UpstreamInit = RequestInit & { method: string; headers: Headers }

type Call = UpstreamInit & { signal: AbortSignal }

const STATUS_WITHOUT_BODY = [204, 205, 304]

/**
 * One call on a cookie jar, redirects not followed. The jar's own fetch fails on a redirect instead of answering it, so
 * a read that failed is asked once more, below that fetch, to learn where it was sent. A write is never sent twice.
 */
export function createFetchUpstream(net: PlatformNet) {
  return async (jar: PlatformSession, url: string, init: UpstreamInit): Promise<Response> => {
    const ending = endingWith(init.signal)
    const call: Call = { ...init, cache: 'no-store', signal: ending.signal }
    try {
      const answer = init.body instanceof ReadableStream
        ? await sendStream(net, jar, url, call, init.body)
        : await jar.fetch(url, { ...call, credentials: 'include', redirect: 'manual' })
      return endedByReader(answer, ending)
    } catch (error) {
      const redirect = ['GET', 'HEAD'].includes(init.method) ? await redirectOf(net, jar, url, call) : null
      if (!redirect) throw error
      return redirect
    }
  }
}

function endingWith(signal: AbortSignal | null | undefined): AbortController {
  const ending = new AbortController()
  const end = () => ending.abort(signal?.reason)
  if (signal?.aborted) end()
  signal?.addEventListener('abort', end, { once: true })
  return ending
}

/**
 * Electron ends a call for its signal alone: an answer that nobody reads any more would keep its connection, of which a
 * host gets six. That the page has gone shows there only in this way.
 */
function endedByReader(answer: Response, call: AbortController): Response {
  const reader = answer.body?.getReader()
  if (!reader) return answer
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const { done, value } = await reader.read()
        if (done) controller.close()
        else controller.enqueue(value)
      },
      cancel: reason => call.abort(reason),
    },
    { highWaterMark: 0 },
  )
  return new Response(body, answer)
}

/** Below the jar's fetch, which on Electron gathers a streamed body in memory before the server gets the first of it. */
function sendStream(
  net: PlatformNet,
  jar: PlatformSession,
  url: string,
  call: Call,
  body: ReadableStream<Uint8Array>,
): Promise<Response> {
  const { signal } = call
  const pieces = body.getReader()
  return new Promise<Response>((resolve, reject) => {
    if (signal.aborted) return reject(signal.reason)
    const request = open(net, jar, url, call)
    const fail = (error: unknown) => {
      reject(error)
      request.abort()
    }
    let isAnswered = false
    signal.addEventListener('abort', () => fail(signal.reason), { once: true })
    request.on('error', reject)
    request.on('response', answer => {
      isAnswered = true
      const { statusCode: status, statusMessage: statusText } = answer
      const isEmpty = STATUS_WITHOUT_BODY.includes(status)
      if (isEmpty) answer.resume()
      const headers = headersFrom(answer.headers)
      resolve(new Response(isEmpty ? null : (Readable.toWeb(answer) as BodyInit), { status, statusText, headers }))
    })
    // Whoever waits for room in a request that is over would wait for ever.
    request.on('close', () => void pieces.cancel().catch(() => {}))
    // A server may refuse a file before it has it whole. What it says then is worth reading.
    write(request, pieces).catch(error => isAnswered || fail(error))
  })
}

async function write(request: LowLevelRequest, pieces: ReadableStreamDefaultReader<Uint8Array>): Promise<void> {
  let { value } = await pieces.read()
  if (value) request.sendInPieces()
  for (; value; { value } = await pieces.read()) {
    const piece = Buffer.from(value.buffer, value.byteOffset, value.byteLength)
    await new Promise<void>((resolve, reject) =>
      request.write(piece, undefined, error => (error ? reject(error) : resolve())),
    )
  }
  request.end()
}

/** The redirect that the server answers to a read; null for any other answer, and when there is none. */
function redirectOf(net: PlatformNet, jar: PlatformSession, url: string, call: Call): Promise<Response | null> {
  const { signal } = call
  return new Promise(resolve => {
    if (signal.aborted) return resolve(null)
    try {
      const request = open(net, jar, url, call)
      const stop = () => {
        request.abort()
        resolve(null)
      }
      signal.addEventListener('abort', stop, { once: true })
      // Not following the redirect ends the request.
      request.on('redirect', (status, _method, _url, raw) => {
        resolve(new Response(null, { status, headers: headersFrom(raw) }))
      })
      request.on('response', stop)
      request.on('error', () => resolve(null))
      request.end()
    } catch {
      resolve(null)
    }
  })
}

/** A request as the jar's own fetch makes it, which answers redirects and takes its body piece by piece. */
function open(net: PlatformNet, jar: PlatformSession, url: string, { method, headers }: Call): LowLevelRequest {
  const request = net.request({
    url,
    method,
    session: jar,
    origin: headers.get('origin') ?? undefined,
    redirect: 'manual',
    credentials: 'include',
    cache: 'no-store',
  })
  headers.forEach((value, name) => request.setHeader(name, value))
  return request
}

function headersFrom(raw: Record<string, string | string[]>): Headers {
  const headers = new Headers()
  for (const [name, values] of Object.entries(raw)) for (const value of [values].flat()) headers.append(name, value)
  return headers
}

/**
 * Where agents outside reach the artifact tools: a server on this machine alone, for whoever holds a key. A key belongs
 * to the account and company for which the person gave it, and ends with them.
 */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { fail } from '../chat-core/artifacts/document/fields.ts'
import { CALL_HEADER, MAY_HAVE_ARRIVED } from './connection.ts'
import { failureOf, type FromThread, type ToThread } from './toolThreadMessages.ts'
import type { ToolNews } from './toolCalls.ts'

export type ArtifactService = Awaited<ReturnType<typeof createArtifactService>>

/** What an agent's program starts, and what that program needs to know. */
export type Grant = { command: string; args: string[]; connection: { url: string; token: string } }

/** The thread that runs the tools. */
export type ToolThread = {
  postMessage(message: ToThread, transfer?: readonly Transferable[]): void
  on(event: 'message', listener: (message: FromThread) => void): unknown
  on(event: 'error', listener: (error: Error) => void): unknown
  terminate(): unknown
}

type Options = {
  startThread: () => ToolThread
  /** One call to the server, as the person who is signed in. */
  request: (path: string, init: { method: string; headers: Headers; body?: ArrayBuffer }) => Promise<Response>
  /** Whose pages the tools work on. Every change of it ends what was begun before. */
  context: () => { company?: string }
  /** Throws while nobody is signed in. */
  authorize: () => void
  notify: (news: ToolNews) => void
  command: string
  adapter: string[]
}

const LARGEST_CALL = 32 * 1024 * 1024
/** Then the thread gives its memory back. */
const IDLE = 60_000
/** Two messages that an agent's program sends one after the other may change places for so long. */
const OVERTAKING = 60_000
const changedText = 'Kontoen er endret.'
const reconnectText = `${changedText} Trykk «Koble til Kiro» under Artifacts i Zelto Chat, og start agenten på nytt.`

type Key = { label: string; hash: Buffer; context: string; grant: Grant }
/** How far a call has come. One that its agent has taken back begins no change, and finishes what it has begun. */
type Progress = { isCancelled: boolean; hasWritten: boolean }
type Call = { context: string; progress: Progress; finish: (answer: Uint8Array) => void }

export async function createArtifactService(options: Options) {
  const { startThread, request, context, authorize, notify, command, adapter } = options
  let keys: Key[] = []
  let thread: ToolThread | null = null
  const calls = new Map<number, Call>()
  /** From the first that is heard of a call, by the name that its agent's program gave it. */
  const begun = new Map<string, Progress>()
  let callCount = 0
  let rest: NodeJS.Timeout | undefined

  const server = createServer((asked, answer) => void serve(asked, answer))
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`

  async function serve(asked: IncomingMessage, answer: ServerResponse): Promise<void> {
    const send = (status: number, body: Uint8Array | string) =>
      void answer.writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' }).end(body)
    // A page in a browser can reach this port too, under any name that leads here.
    if (asked.headers.origin !== undefined || asked.headers.host !== host) return send(403, '{}')
    if (!['POST', 'DELETE'].includes(asked.method!) || asked.url !== '/call') return send(404, '{}')
    const name = String(asked.headers[CALL_HEADER] ?? '')
    try {
      authorize()
      const key = keyOf(asked.headers.authorization)
      if (!key || key.context !== contextNow()) throw new Error(reconnectText)
      if (asked.method === 'DELETE') {
        if (name) takeBack(name)
        return send(200, '{}')
      }
      const progress = begun.get(name) ?? { isCancelled: false, hasWritten: false }
      if (name) begun.set(name, progress)
      send(200, await run(await readBody(asked), key, progress))
    } catch (error) {
      send(200, JSON.stringify({ error: failureOf(error) }))
    } finally {
      if (asked.method === 'POST') begun.delete(name)
    }
  }

  function takeBack(name: string): void {
    const call = begun.get(name)
    if (call) return void (call.isCancelled = true)
    // It has overtaken its call, or comes after the end of it.
    begun.set(name, { isCancelled: true, hasWritten: false })
    setTimeout(() => begun.delete(name), OVERTAKING).unref()
  }

  const contextNow = () => JSON.stringify(context())

  function keyOf(header = ''): Key | undefined {
    const hash = hashOf(header.replace(/^Bearer /, ''))
    return keys.find(key => timingSafeEqual(key.hash, hash))
  }

  function run(body: Uint8Array<ArrayBuffer>[], key: Key, progress: Progress): Promise<Uint8Array> {
    clearTimeout(rest)
    const id = ++callCount
    const { company = '' } = context()
    return new Promise(finish => {
      calls.set(id, { context: key.context, progress, finish })
      thread ??= openThread()
      thread.postMessage({ kind: 'call', id, body, company }, body.map(({ buffer }) => buffer))
    })
  }

  function openThread(): ToolThread {
    const opened = startThread()
    opened.on('message', message => {
      if (message.kind === 'request') return void ask(opened, message)
      const call = calls.get(message.id)
      if (!call) return
      calls.delete(message.id)
      if (message.news) notify(message.news)
      call.finish(message.answer)
      if (calls.size === 0) rest = setTimeout(endThread, IDLE).unref()
    })
    // It may have run out of memory. The next call starts another one.
    opened.on('error', error => {
      if (thread === opened) endCalls(`Verktøyet stoppet (${error.message}).`)
    })
    return opened
  }

  /** Whatever an agent began ends with the account that it began on, also when the same one comes back. */
  async function ask(asking: ToolThread, asked: FromThread & { kind: 'request' }): Promise<void> {
    const { id, request: number, path, method, headers: given, body: sent } = asked
    const progress = calls.get(id)?.progress
    const checkContext = () => {
      authorize()
      if (calls.get(id)?.context !== contextNow()) throw new Error(changedText)
    }
    try {
      checkContext()
      if (progress?.isCancelled && !progress.hasWritten) throw new Error('Kallet er avbrutt.')
      const answer = await request(path, { method, headers: new Headers(given), body: sent })
      const { status, body } = answer
      if (progress && method !== 'GET' && answer.ok) progress.hasWritten = true
      try {
        checkContext()
      } catch (error) {
        void body?.cancel().catch(() => undefined)
        throw error
      }
      // Bytes arrive decoded, whatever length the server told.
      const headers = [...answer.headers].filter(([name]) => name !== 'content-encoding' && name !== 'set-cookie')
      // What was sent goes back as well: each save would leave megabytes here, and clearing them away stops the window.
      asking.postMessage({ kind: 'response', request: number, status, headers, body }, [body, sent].filter(part => part != null))
    } catch (error) {
      asking.postMessage({ kind: 'failed', request: number, failure: failureOf(error) })
    }
  }

  function endCalls(message: string): void {
    const answer = new TextEncoder().encode(JSON.stringify({ error: { message: `${message} ${MAY_HAVE_ARRIVED}` } }))
    for (const { finish } of calls.values()) finish(answer)
    calls.clear()
    endThread()
  }

  function endThread(): void {
    clearTimeout(rest)
    void thread?.terminate()
    thread = null
  }

  function revoke(): void {
    keys = []
    endCalls(reconnectText)
  }

  return {
    /** The key of this label: the same one for as long as the account and company stay, since agents run with it. */
    grant(label: string): Grant {
      const context = contextNow()
      const known = keys.find(key => key.label === label && key.context === context)
      if (known) return known.grant
      const token = randomBytes(32).toString('base64url')
      const grant = { command, args: adapter, connection: { url: `http://${host}/call`, token } }
      keys = [...keys.filter(key => key.label !== label), { label, hash: hashOf(token), context, grant }]
      return grant
    },
    revoke,
    close(): void {
      revoke()
      server.close()
      server.closeAllConnections()
    },
  }
}

/** Of one length, whatever somebody sends. */
const hashOf = (token: string) => createHash('sha256').update(token).digest()

/**
 * In the pieces in which it came: putting megabytes together would keep the window waiting, and so would clearing them
 * away. Reads to the end also what is too much, or the sender would never see the answer.
 */
async function readBody(asked: IncomingMessage): Promise<Uint8Array<ArrayBuffer>[]> {
  const isTaken = Number(asked.headers['content-length'] ?? Number.NaN) <= LARGEST_CALL
  const pieces: Uint8Array<ArrayBuffer>[] = []
  for await (const piece of asked as AsyncIterable<Buffer<ArrayBuffer>>) {
    // Only memory that belongs to nothing else can be handed over.
    if (isTaken) pieces.push(piece.length === piece.buffer.byteLength ? piece : new Uint8Array(piece))
  }
  return isTaken ? pieces : fail('Kallet er for stort: høyst 32 MiB.')
}

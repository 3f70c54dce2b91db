/**
 * Runs the tools in a thread of its own: to draw, read and compare large pages takes tenths of a second, and the desktop
 * process carries every call of the window. What the library asks of the server goes back to that process, which alone
 * has the person's session.
 */
import type { MessagePort } from 'node:worker_threads'
import { createArtifactLibrary, type LibraryOptions } from '../chat-core/artifacts/library/library.ts'
import { failureOf, type FromThread, type ToThread } from './toolThreadMessages.ts'
import { callTool, type ToolNews } from './toolCalls.ts'

type Port = Pick<MessagePort, 'postMessage' | 'on'>

export function serveTools(port: Port): void {
  const waiting = new Map<number, { resolve: (answer: Response) => void; reject: (error: Error) => void }>()
  let requests = 0
  const post = (message: FromThread, transfer: ArrayBuffer[] = []) => port.postMessage(message, transfer)

  const requestFor = (id: number): LibraryOptions['request'] => async (path, { method, headers: given, body: sent }) => {
    const headers = new Headers(given)
    let body: ArrayBuffer | undefined
    if (sent !== undefined) {
      // Only bytes can leave the thread; a form comes with a type that names its boundary.
      const whole = new Response(sent)
      if (sent instanceof FormData) headers.set('content-type', whole.headers.get('content-type')!)
      body = await whole.arrayBuffer()
    }
    const request = ++requests
    return new Promise((resolve, reject) => {
      waiting.set(request, { resolve, reject })
      post({ kind: 'request', id, request, path, method, headers: [...headers], body }, body && [body])
    })
  }

  async function run({ id, body, company }: ToThread & { kind: 'call' }): Promise<void> {
    let answer: unknown
    let news: ToolNews | undefined
    try {
      const call: unknown = JSON.parse(new TextDecoder().decode(Buffer.concat(body)))
      // A room that the person may not see is nothing that an agent could act on.
      const library = createArtifactLibrary({ company, request: requestFor(id), warn: () => {} })
      const done = await callTool(library, call)
      answer = { answer: done.answer ?? null }
      news = done.news
    } catch (error) {
      answer = { error: failureOf(error) }
    }
    const bytes = new TextEncoder().encode(JSON.stringify(answer))
    post({ kind: 'done', id, answer: bytes, news }, [bytes.buffer])
  }

  port.on('message', (message: ToThread) => {
    if (message.kind === 'call') return void run(message)
    const { resolve, reject } = waiting.get(message.request)!
    waiting.delete(message.request)
    if (message.kind === 'failed') return reject(Object.assign(new Error(message.failure.message), message.failure))
    const { status, headers, body } = message
    resolve(new Response(body, { status, headers }))
  })
}

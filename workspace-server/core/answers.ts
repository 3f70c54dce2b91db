/** How the workspace says no, and how it streams. */

/** Thrown anywhere below a route; the client gets `{error, code?, …}` with the status. */
export class Refusal extends Error {
  override name = 'Refusal'
  readonly status: number
  readonly details: Record<string, unknown>

  /** `text` is shown to the person as it stands. */
  constructor(status: number, text: string, details: Record<string, unknown> = {}) {
    super(text)
    this.status = status
    this.details = details
  }
}

/** For clients that read the `message` first. */
export const refusal = (status: number, message: string) => new Refusal(status, message, { message })

export function errorAnswer(error: unknown): Response {
  if (error instanceof Refusal)
    return Response.json({ error: error.message, ...error.details }, { status: error.status })
  console.error(error)
  return Response.json({ error: 'Noe gikk galt på serveren.' }, { status: 500 })
}

const KEEP_ALIVE_MS = 15_000

type Line = (...values: unknown[]) => void

/**
 * An answer of one JSON value a line, each sent at once. `start` is handed the writer and a way to end the answer,
 * and answers how to stop; it may write before it returns.
 */
export function ndjson(start: (write: Line, close: (failure?: Error) => void) => () => void): Response {
  const encoder = new TextEncoder()
  let end = () => {}
  const body = new ReadableStream<Uint8Array>({
    start(controller) {
      const write: Line = (...values) => {
        controller.enqueue(encoder.encode(values.map(value => `${JSON.stringify(value)}\n`).join('')))
      }
      const close = (failure?: Error) => {
        end()
        if (failure) controller.error(failure)
        else controller.close()
      }
      const stop = start(write, close)
      // An empty line now and then keeps the connection alive.
      const keepAlive = setInterval(() => controller.enqueue(encoder.encode('\n')), KEEP_ALIVE_MS)
      keepAlive.unref()
      end = () => {
        clearInterval(keepAlive)
        stop()
      }
    },
    cancel: () => end(),
  })
  return new Response(body, { headers: { 'Content-Type': 'application/x-ndjson', 'Cache-Control': 'no-store' } })
}

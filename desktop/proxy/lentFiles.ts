/**
 * Large files on their way to the server. The page lends them, and the desktop process reads them itself: their way
 * through the page would take several times the work of sending them.
 */
import { randomUUID } from 'node:crypto'
import { open } from 'node:fs/promises'
import { PickedFile } from '../platform.ts'

type Lent = { path: string; changedAt: number }

/** Makes one call to the server. */
export type SendPart = (headers: Headers, body: Uint8Array<ArrayBuffer>) => Promise<Response>

/** How long a page waits for news of its upload at most, unless a single part takes longer. */
const NEWS_MS = 200

export type LentFiles = ReturnType<typeof createLentFiles>

export function createLentFiles() {
  const files = new Map<string, Lent>()
  return {
    /** Answers the token by which calls name the file; null when it can't be read here. */
    lend(file: unknown, changedAt: unknown): string | null {
      if (!(file instanceof PickedFile) || typeof changedAt !== 'number') return null
      const token = randomUUID()
      files.set(token, { path: file.path, changedAt })
      return token
    },

    takeBack(token: unknown): void {
      files.delete(token as string)
    },

    /**
     * Sends the part of the file that `content-range` names, and those behind it as long as the server takes them whole
     * and the page needn't hear of it. Answers what the server said to the last one.
     */
    async send(token: string, headers: Headers, sendPart: SendPart): Promise<Response> {
      const lent = files.get(token)
      const [from, to, total] = (/^bytes (\d+)-(\d+)\/(\d+)$/.exec(headers.get('content-range') ?? '') ?? []).slice(1).map(Number)
      if (!lent || from === undefined || to === undefined || total === undefined) throw new Error('No such part was lent')
      const news = performance.now() + NEWS_MS
      const file = await open(lent.path)
      try {
        const { mtimeMs, size } = await file.stat()
        if (size !== total || Math.abs(mtimeMs - lent.changedAt) > 1) throw new Error('The file has changed meanwhile')
        // While the server takes one part, the next is read.
        let [memory, spare] = [new Uint8Array(to - from + 1), new Uint8Array(to - from + 1)]
        const read = (start: number) => {
          [memory, spare] = [spare, memory]
          return file.read(memory, 0, Math.min(memory.length, total - start), start)
        }
        let reading = read(from)
        for (let start = from; ; ) {
          const { buffer, bytesRead } = await reading
          const end: number = start + bytesRead
          reading = read(end)
          // It matters only when its turn comes.
          reading.catch(() => {})
          headers.set('content-range', `bytes ${start}-${end - 1}/${total}`)
          const answer = await sendPart(headers, buffer.subarray(0, bytesRead))
          if (!answer.ok) return answer
          const text = await answer.text()
          if (!hasReceived(text, end) || end === total || performance.now() > news) return new Response(text, answer)
          start = end
        }
      } finally {
        await file.close()
      }
    },
  }
}

function hasReceived(answer: string, bytes: number): boolean {
  try {
    return (JSON.parse(answer) as { received?: unknown } | null)?.received === bytes
  } catch {
    return false
  }
}

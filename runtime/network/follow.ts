import { pipeline, type Readable, type Transform } from 'node:stream'
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib'
import type { SessionJar } from './cookieJar.ts'
import type { Answer, Outgoing, Send } from './transport.ts'

const MOST_REDIRECTS = 20

/** Sends a request and those that redirects ask for. Answers the last answer, with every address on the way. */
export async function follow(
  send: Send,
  jar: SessionJar,
  outgoing: Outgoing,
  redirect: RequestRedirect = 'follow',
): Promise<{ answer: Answer; method: string; chain: string[] }> {
  const chain = [outgoing.url]
  while (chain.length <= MOST_REDIRECTS + 1) {
    const answer = await send(outgoing, jar)
    if (!answer.redirect) return { answer, method: outgoing.method, chain }
    void answer.body.dump()
    if (redirect === 'manual') throw new Error('Redirect was cancelled')
    if (redirect === 'error') throw new Error('Redirected, which the caller ruled out')
    outgoing = answer.redirect
    chain.push(outgoing.url)
  }
  throw new Error(`More than ${MOST_REDIRECTS} redirects`)
}

const DECODERS: Record<string, () => Transform> = {
  gzip: createGunzip,
  'x-gzip': createGunzip,
  deflate: createInflate,
  br: createBrotliDecompress,
}

/** The body as its author wrote it. */
export function decoded({ headers, body }: Answer): Readable {
  const encodings = headers.flatMap(([name, value]) => (name === 'content-encoding' ? value.toLowerCase().split(',') : []))
  return encodings.reduceRight((stream: Readable, encoding) => {
    const decoder = DECODERS[encoding.trim()]?.()
    // A failure reaches the reader through the last stream.
    return decoder ? pipeline(stream, decoder, () => {}) : stream
  }, body)
}

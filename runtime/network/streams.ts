import type { Readable } from 'node:stream'

/** Unlike `Readable.toWeb`, it takes nothing from the network that its reader hasn't asked for. */
export function toWebStream(
  readable: Readable,
  cancel = () => void readable.destroy(),
): ReadableStream<Uint8Array<ArrayBuffer>> {
  const chunks = readable[Symbol.asyncIterator]()
  // The reader learns of a failure when it asks for more; until then nobody else would listen.
  readable.on('error', () => {})
  return new ReadableStream(
    {
      async pull(controller) {
        const { done, value } = await chunks.next()
        if (done) controller.close()
        else controller.enqueue(value)
      },
      cancel,
    },
    { highWaterMark: 0 },
  )
}

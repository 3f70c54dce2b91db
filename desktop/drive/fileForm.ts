import { randomUUID } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import { ReadableStream } from 'node:stream/web'
import type { UpstreamInit } from '../proxy/upstream.ts'
import { contentTypeOf } from './contentTypes.ts'

/**
 * A form with one file in it, read while it is sent. A `FormData` would be held in memory whole. When `isWhole` says no at
 * the end, the form stays without one, and no server takes it.
 */
export function fileForm(
  handle: FileHandle,
  name: string,
  isWhole: () => Promise<boolean>,
): Pick<UpstreamInit, 'headers' | 'body'> {
  const boundary = `zelto-${randomUUID()}`
  async function* parts() {
    yield Buffer.from(
      `--${boundary}\r\nContent-Disposition: form-data; name="file"; filename="${escapeName(name)}"\r\n` +
        `Content-Type: ${contentTypeOf(name)}\r\n\r\n`,
    )
    yield* handle.createReadStream({ start: 0, autoClose: false })
    if (!(await isWhole())) throw new Error('the file was changed while it was sent')
    yield Buffer.from(`\r\n--${boundary}--\r\n`)
  }
  return {
    headers: new Headers({ 'content-type': `multipart/form-data; boundary=${boundary}` }),
    body: ReadableStream.from(parts()) as BodyInit,
  }
}

/** As browsers write names into a form. */
const escapeName = (name: string) => name.replaceAll('"', '%22').replaceAll('\r', '%0D').replaceAll('\n', '%0A')

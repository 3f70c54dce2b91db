import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream as NodeStream } from 'node:stream/web'
import { Busboy } from '@fastify/busboy'
import type { Call, Core } from '../../core/core.ts'
import { refusal } from './access.ts'
import { newId, type NewVersion } from './changes.ts'

/** What the disk of a laptop can take. */
export const MOST_BYTES = 10 * 1024 ** 3

type Fields = Record<string, string | undefined>

/**
 * Receives a form whose first part is the file, which goes to the disk as it comes, and hands it on. What `store`
 * refuses leaves nothing behind.
 */
export async function receiveFile<T>(c: Call, core: Core, store: (file: NewVersion, fields: Fields) => T): Promise<T> {
  if (Number(c.req.header('content-length')) > MOST_BYTES) throw refusal(413, 'Filen er for stor.')
  const id = newId()
  try {
    const { file, fields } = await spool(c, core, id)
    return store(file, fields)
  } catch (error) {
    core.bodies.remove(id)
    throw error
  }
}

async function spool(c: Call, { bodies }: Core, id: string): Promise<{ file: NewVersion; fields: Fields }> {
  const contentType = c.req.header('content-type') ?? ''
  const { body } = c.req.raw
  if (!/^multipart\/form-data;.*boundary=/i.test(contentType) || !body) throw refusal(400, 'Ingen fil fulgte med.')

  const fields: Fields = {}
  let part: Readable | undefined
  let file: Promise<NewVersion> | undefined
  const form = new Busboy({ headers: { 'content-type': contentType }, limits: { files: 1 } })
  form.on('field', (name, value) => void (fields[name] = value))
  form.on('file', (_name, stream, sentName, _encoding, mimeType) => {
    part = stream
    // As browsers write it.
    const filename = sentName.replaceAll('%22', '"')
    file = bodies.write(id, stream).then(size => ({ id, size, filename, mimeType: mimeTypeOf(mimeType) }))
    file.catch(() => {})
  })
  try {
    await pipeline(Readable.fromWeb(body as NodeStream), form)
  } catch (error) {
    part?.destroy(error as Error)
    await file?.catch(() => {})
    throw refusal(400, 'Filen kom ikke helt fram.')
  }
  if (!file) throw refusal(400, 'Ingen fil fulgte med.')
  return { file: await file, fields }
}

/** The type as it was sent, when it can stand in a header again. */
export function mimeTypeOf(sent: unknown): string {
  return typeof sent === 'string' && /^[\w.+-]+\/[\w.+-]+(;[\x20-\x7e]*)?$/.test(sent) ? sent : 'application/octet-stream'
}

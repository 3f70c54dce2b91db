/** Bodies of the Finder extension, built anew from what each request may say, so that nothing else reaches the server. */
import type { IncomingMessage } from 'node:http'
import type { BodyShape } from './bridgeRoutes.ts'

/**
 * Both limits count bytes. A JSON body of exactly 16384 bytes still passes, one more is a 413.
 */
const MOST_JSON = 16 * 1024
const MOST_UPLOAD = 110 * 1024 * 1024
const LONGEST_NAME = 255

const JSON_TYPE = /^application\/json\s*(;|$)/i
/**
 * The boundary may be quoted or bare, up to 200 characters, and other parameters may follow it.
 * Without one the request is a 415, since nobody could split the form.
 */
const FORM_TYPE = /^multipart\/form-data\s*;.*boundary=("[^"]{1,200}"|[a-z0-9\-'()+_,./:=?]{1,200})\s*(;.*)?$/i
const ID = /^[A-Za-z0-9_-]{1,64}$/

/** Answered with its status alone. */
export class Refused extends Error {
  readonly status: number
  constructor(status: number) {
    super(`refused with ${status}`)
    this.status = status
  }
}

export type BridgeBody = { body: Buffer<ArrayBuffer>; headers: Record<string, string> }

export async function readBridgeBody(request: IncomingMessage, shape: BodyShape): Promise<BridgeBody> {
  const type = request.headers['content-type'] ?? ''
  // Checked before a byte of the body is read.
  if (!(shape === 'multipart' ? FORM_TYPE : JSON_TYPE).test(type)) throw new Refused(415)
  if (shape !== 'multipart') {
    const sent = parseObject(await readBytes(request, MOST_JSON))
    return { body: Buffer.from(JSON.stringify(rebuild(sent, shape))), headers: { 'content-type': 'application/json' } }
  }
  // A key with a space, with other than printable ASCII or with more than 128 characters is
  // dropped without an error; the upload still goes on without it.
  const key = request.headers['idempotency-key']
  const isKey = typeof key === 'string' && /^[!-~]{1,128}$/.test(key)
  return {
    body: await readBytes(request, MOST_UPLOAD),
    headers: { 'content-type': type, ...(isKey && { 'idempotency-key': key }) },
  }
}

/** What is too long by its own word is refused unread. */
async function readBytes(request: IncomingMessage, most: number): Promise<Buffer<ArrayBuffer>> {
  // A chunked request declares no length and counts as 0 here, so the loop below has to hold the
  // limit on its own.
  const declared = request.headers['content-length'] ?? '0'
  if (!/^\d+$/.test(declared) || Number(declared) > most) throw new Refused(413)
  const parts: Buffer[] = []
  let size = 0
  for await (const part of request as AsyncIterable<Buffer>) {
    size += part.length
    // Stops before the part is kept, so `parts` never holds more than `most` bytes.
    if (size > most) throw new Refused(413)
    parts.push(part)
  }
  return Buffer.concat(parts)
}

type Fields = Record<string, unknown>

function parseObject(bytes: Buffer): Fields {
  let value: unknown
  try {
    value = JSON.parse(bytes.toString('utf8'))
  } catch {
    throw new Refused(400)
  }
  return value !== null && typeof value === 'object' && !Array.isArray(value) ? (value as Fields) : refuse()
}

function rebuild(sent: Fields, shape: Exclude<BodyShape, 'multipart'>): Fields {
  switch (shape) {
    case 'folder': {
      const { name, parent_folder_id: parent } = sent
      // A parent of null is left out just like a missing one.
      return { name: nameFrom(name), ...(parent != null && { parent_folder_id: idFrom(parent) }) }
    }
    case 'folderRename': {
      const name = nameFrom(sent['name'])
      return { revision: revisionFrom(sent), name }
    }
    case 'file': {
      const revision = revisionFrom(sent)
      // Asks for presence, not value: `folder_id: null` is a change that is sent on as null, while
      // a missing `folder_id` stays missing. With neither field there is nothing to change, which
      // is a 400.
      const [hasTitle, hasFolder] = ['title', 'folder_id'].map(name => Object.hasOwn(sent, name))
      if (!hasTitle && !hasFolder) refuse()
      const folder = sent['folder_id']
      return {
        revision,
        ...(hasTitle && { title: nameFrom(sent['title']) }),
        ...(hasFolder && { folder_id: folder === null ? null : idFrom(folder) }),
      }
    }
    case 'revision':
      return { revision: revisionFrom(sent) }
  }
}

/**
 * The name goes on untrimmed; only the test for emptiness trims.
 */
const nameFrom = (value: unknown) =>
  typeof value === 'string' && value.trim() !== '' && value.length <= LONGEST_NAME ? value : refuse()

/**
 * The number 12 passes as "12" and stays a number; 1.5 fails because of its dot.
 */
const idFrom = (value: unknown) =>
  ['string', 'number'].includes(typeof value) && ID.test(String(value)) ? value : refuse()

/**
 * 0 is a valid revision, the text "3" is not.
 */
const revisionFrom = ({ revision }: Fields) =>
  Number.isSafeInteger(revision) && (revision as number) >= 0 ? revision : refuse()

function refuse(): never {
  throw new Refused(400)
}

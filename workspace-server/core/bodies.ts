import { constants, createReadStream, existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'

/** Small parts cost a way to the disk each. */
const PORTION = 512 * 1024

/**
 * Files too large to pass through memory or the database. They lie beside it, one for each id, and in memory where
 * the workspace keeps nothing.
 */
export type Bodies = {
  /**
   * Writes what comes behind the first `at` bytes, and answers how many there are then. When the source breaks off,
   * what came before stays.
   */
  write(id: string, source: AsyncIterable<Uint8Array>, at?: number): Promise<number>
  put(id: string, bytes: Uint8Array): void
  size(id: string): number
  has(id: string): boolean
  read(id: string): ReadableStream<Uint8Array<ArrayBuffer>>
  /** All of it at once, for what is known to be small. */
  bytes(id: string): Uint8Array
  /** For programs that read files themselves: a path, or the bytes. */
  source(id: string): string | Uint8Array
  rename(from: string, to: string): void
  remove(id: string): void
}

export function createBodies(data: string | undefined): Bodies {
  return data ? onDisk(join(data, 'bodies')) : inMemory()
}

function onDisk(folder: string): Bodies {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const path = (id: string) => join(folder, id)
  return {
    async write(id, source, at = 0) {
      // Not `w`, which would empty what is there.
      const file = await open(path(id), constants.O_RDWR | constants.O_CREAT, 0o600)
      let end = at
      let waiting: Uint8Array[] = []
      let size = 0
      const flush = async () => {
        if (size) await file.writev(waiting, end)
        end += size
        waiting = []
        size = 0
      }
      try {
        for await (const bytes of source) {
          waiting.push(bytes)
          size += bytes.length
          if (size >= PORTION) await flush()
        }
      } finally {
        await flush().finally(() => file.close())
      }
      return end
    },
    put: (id, bytes) => writeFileSync(path(id), bytes, { mode: 0o600 }),
    size: id => (existsSync(path(id)) ? statSync(path(id)).size : 0),
    has: id => existsSync(path(id)),
    read: id => Readable.toWeb(createReadStream(path(id), { highWaterMark: PORTION })) as ReadableStream<Uint8Array<ArrayBuffer>>,
    bytes: id => readFileSync(path(id)),
    source: path,
    rename: (from, to) => renameSync(path(from), path(to)),
    remove: id => rmSync(path(id), { force: true }),
  }
}

function inMemory(): Bodies {
  const bodies = new Map<string, Uint8Array<ArrayBuffer>>()
  const read = (id: string) => bodies.get(id) ?? new Uint8Array()
  return {
    async write(id, source, at = 0) {
      const parts: Uint8Array[] = []
      try {
        for await (const bytes of source) parts.push(bytes)
      } finally {
        const known = read(id)
        const added = Buffer.concat(parts)
        const body = new Uint8Array(Math.max(known.length, at + added.length))
        body.set(known)
        body.set(added, at)
        bodies.set(id, body)
      }
      return at + parts.reduce((sum, part) => sum + part.length, 0)
    },
    put: (id, bytes) => void bodies.set(id, new Uint8Array(bytes)),
    size: id => read(id).length,
    has: id => bodies.has(id),
    read: id => new Blob([read(id)]).stream(),
    bytes: read,
    source: read,
    rename(from, to) {
      bodies.set(to, read(from))
      bodies.delete(from)
    },
    remove: id => void bodies.delete(id),
  }
}

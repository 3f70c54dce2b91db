/*
 * Keeps files as database rows and makes expiring addresses for them. An address carries its
 * expiry and an HMAC over id and expiry, keyed by the secret in the file's own row; checking
 * computes it again, so no address is stored. `read` checks no signature: whoever serves an
 * address calls `isValid` first.
 */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import type { Clock } from './clock.ts'
import type { Database } from './database.ts'

export const FILE_TABLES = `
CREATE TABLE IF NOT EXISTS files (
  id TEXT PRIMARY KEY, name TEXT NOT NULL, content_type TEXT NOT NULL, bytes BLOB NOT NULL, secret TEXT NOT NULL
);
`

/** Stored files are read from an origin of their own, at addresses that soon stop working. */
export const FILES_ORIGIN = 'https://files.zelto.localhost'
const ADDRESS_LIFE_MS = 15 * 60_000

export type StoredFile = { name: string; content_type: string; bytes: Uint8Array<ArrayBuffer> }

export type Files = ReturnType<typeof createFiles>

export function createFiles(db: Database, clock: Clock) {
  // Undefined for an unknown id. The name in an address isn't signed, so changing it leaves the
  // signature valid.
  const sign = (id: string, expires: number) => {
    const row = db.get<{ secret: string }>('SELECT secret FROM files WHERE id = ?', id)
    return row && createHmac('sha256', row.secret).update(`${id}:${expires}`).digest('base64url')
  }
  return {
    store(bytes: Uint8Array, name: string, contentType: string): string {
      // 12 random bytes become 16 URL-safe characters, so `address` can use the id unescaped.
      const id = randomBytes(12).toString('base64url')
      db.run(
        'INSERT INTO files (id, name, content_type, bytes, secret) VALUES (?, ?, ?, ?, ?)',
        id,
        name,
        contentType,
        bytes,
        randomBytes(16).toString('hex'),
      )
      return id
    },
    read(id: string): StoredFile | null {
      const row = db.get<{ name: string; content_type: string; bytes: ArrayBuffer }>(
        'SELECT name, content_type, bytes FROM files WHERE id = ?',
        id,
      )
      return row ? { ...row, bytes: new Uint8Array(row.bytes) } : null
    },
    address(id: string, name: string): string {
      const expires = clock.now() + ADDRESS_LIFE_MS
      return `${FILES_ORIGIN}/${id}/${encodeURIComponent(name)}?expires=${expires}&signature=${sign(id, expires)}`
    },
    isValid(id: string, expires: number, signature: string): boolean {
      const right = sign(id, expires)
      // Written as a negation so that NaN fails too; `expires <= now` would let it through.
      // Lengths come first because `timingSafeEqual` throws on buffers of unequal size.
      if (!right || !(expires > clock.now()) || right.length !== signature.length) return false
      return timingSafeEqual(Buffer.from(right), Buffer.from(signature))
    },
  }
}

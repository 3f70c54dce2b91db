/*
 * Draws passwords and keeps them in `people` as `salt:hash`, which `passwordMatches` splits to
 * compute the hash again with the same salt.
 */
import { createHash, randomBytes, randomInt, timingSafeEqual } from 'node:crypto'
import type { Database } from './database.ts'

/**
 * 31 characters, leaving out i, l, o, 0 and 1, which are easily confused.
 */
const LETTERS = 'abcdefghjkmnpqrstuvwxyz23456789'

/** Easy to type, 79 bits: drawn so, a password needs no slow hash. */
export function newPassword(): string {
  const group = () => Array.from({ length: 4 }, () => LETTERS[randomInt(LETTERS.length)]).join('')
  return [group(), group(), group(), group()].join('-')
}

export function setPassword(db: Database, email: string, password: string) {
  const salt = randomBytes(12).toString('hex')
  db.run('UPDATE people SET password_hash = ? WHERE email = ?', `${salt}:${hash(salt, password)}`, email)
}

export function passwordMatches(db: Database, email: string, password: string): boolean {
  const row = db.get<{ password_hash: string | null }>('SELECT password_hash FROM people WHERE email = ?', email)
  const [salt = '', known = ''] = (row?.password_hash ?? '').split(':')
  // An unknown person or a null hash ends at the first test. Otherwise both sides are hex digests
  // of equal length, without which `timingSafeEqual` throws.
  return known !== '' && timingSafeEqual(Buffer.from(known), Buffer.from(hash(salt, password)))
}

function hash(salt: string, password: string): string {
  return createHash('sha256').update(`${salt}:${password}`).digest('hex')
}

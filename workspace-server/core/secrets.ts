import { createHash, randomBytes } from 'node:crypto'

/** Opens something for whoever holds it: a session, an invitation, a meeting. Too long to guess. */
export const newSecret = () => randomBytes(32).toString('base64url')

/** What the database keeps in its place. */
export const hashOf = (secret: string) => createHash('sha256').update(secret).digest('hex')

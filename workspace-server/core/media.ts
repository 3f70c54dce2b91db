import { MEDIA_ORIGINS } from '../../common/settings.ts'
import type { Clock } from './clock.ts'
import type { Database } from './database.ts'
import { hashOf, newSecret } from './secrets.ts'

export const MEDIA_TABLES = `
CREATE TABLE IF NOT EXISTS media_seats (
  token_hash TEXT PRIMARY KEY, room TEXT NOT NULL, identity TEXT NOT NULL, name TEXT NOT NULL
) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS media_seats_of_room ON media_seats (room, identity);
`

/** Somebody's place in a media room. An identity has one in each. */
export type Seat = { room: string; identity: string; name: string }

export type MediaEvent =
  | ({ kind: 'came' } & Seat)
  | ({ kind: 'left'; why: Leaving } & Seat)
  /** Somebody is speaking; told again and again while they do. */
  | { kind: 'spoke'; room: string; identity: string }
  | { kind: 'caption'; room: string; speaker: string; caption: Caption }

/** By themselves or with their connection, sent out, with everybody when the room closes, or cut off by a test. */
type Leaving = 'gone' | 'removed' | 'closed' | 'cut'

/** What somebody says, in writing. It grows under one id until it is final. */
export type Caption = { id: string; text: string; final: boolean }

export type Media = ReturnType<typeof createMedia>

/**
 * The rooms in which people see and hear each other: who may come in, who is there, who must go. The server in `media/`
 * lets people in and carries sound and picture; without it, as in tests, a seat is all there is.
 */
export function createMedia(db: Database, clock: Clock) {
  const rooms = new Map<string, Map<string, Seat>>()
  const listeners = new Set<(event: MediaEvent) => void>()
  const tell = (event: MediaEvent) => {
    for (const listener of listeners) listener(event)
  }

  /** Until when somebody has no connection. */
  const cuts = new Map<string, number>()

  const leave = (room: string, identity: string, why: Leaving = 'gone') => {
    const people = rooms.get(room)
    const seat = people?.get(identity)
    if (!people || !seat) return
    people.delete(identity)
    if (!people.size) rooms.delete(room)
    tell({ kind: 'left', why, ...seat })
  }

  return {
    /** Where clients connect. */
    url: MEDIA_ORIGINS[0]!,
    /** Lets somebody in, again and again, until they are removed or the room closes. */
    token({ room, identity, name }: Seat): string {
      const token = newSecret()
      db.run(
        'INSERT INTO media_seats (token_hash, room, identity, name) VALUES (?, ?, ?, ?)',
        hashOf(token),
        room,
        identity,
        name,
      )
      return token
    },
    seatOf: (token: string) =>
      db.get<Seat>('SELECT room, identity, name FROM media_seats WHERE token_hash = ?', hashOf(token)),
    people: (room: string): Seat[] => [...(rooms.get(room)?.values() ?? [])],
    enter(seat: Seat) {
      const people = rooms.get(seat.room) ?? new Map<string, Seat>()
      rooms.set(seat.room, people.set(seat.identity, seat))
      tell({ kind: 'came', ...seat })
    },
    leave: (room: string, identity: string) => leave(room, identity),
    remove(room: string, identity: string) {
      db.run('DELETE FROM media_seats WHERE room = ? AND identity = ?', room, identity)
      leave(room, identity, 'removed')
    },
    close(room: string) {
      db.run('DELETE FROM media_seats WHERE room = ?', room)
      for (const identity of rooms.get(room)?.keys() ?? []) leave(room, identity, 'closed')
    },
    /** Somebody's network is gone for a while. */
    cut(identity: string, seconds: number) {
      cuts.set(identity, clock.now() + seconds * 1000)
      for (const room of rooms.keys()) leave(room, identity, 'cut')
    },
    isCut: (identity: string) => clock.now() < (cuts.get(identity) ?? 0),
    spoke: (room: string, identity: string) => tell({ kind: 'spoke', room, identity }),
    /** Shows everybody in the room what one of them says. */
    caption: (room: string, speaker: string, caption: Caption) => tell({ kind: 'caption', room, speaker, caption }),
    listen(listener: (event: MediaEvent) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

/*
 * Answers the requests that list, create, read, join and end meetings, and lends other modules the
 * helpers for finding, opening and inserting rooms. Most requests pass through `roomOf`, which
 * ties the join code in the path to the company in the query; joining goes by the code alone. That
 * code is the key everywhere: in the table, in the rings, and as the name of the media room. A
 * room is stored as scheduled or open, opens when the first person joins, and ends at the host's
 * word. `requireLive` has to come before `openRoom`, since opening doesn't look for an ended room
 * itself.
 */
import { randomInt, randomUUID } from 'node:crypto'
import { Refusal } from '../../core/answers.ts'
import type { App, Call, Core } from '../../core/core.ts'
import { optionalText, readBody } from '../../core/request.ts'
import type { Lobby } from './lobby.ts'
import type { RoomRow } from './tables.ts'

export const ROOMS = '/api/mote/rooms'
const GUEST_POLICIES = ['lobby', 'open', 'closed'] as const

/** Meetings: a list for each company, and what happens in the one that somebody is in. */
export function roomRoutes(app: App, core: Core, lobby: Lobby) {
  const { clock, db, people } = core

  /** A call is nobody's business but theirs who took part in it. */
  app.get(ROOMS, c => {
    const company = companyOf(c, core)
    // The state of a ring isn't asked about, so a callee who declined or missed the call sees it
    // too. `?2` is numbered because the same person is compared in two places.
    const rooms = db.all<RoomRow>(
      `SELECT * FROM meeting_rooms r WHERE company = ?1 AND (context_kind IS NULL OR created_by = ?2
         OR EXISTS (SELECT 1 FROM meeting_rings WHERE code = r.join_code AND callee = ?2))
       ORDER BY created_at DESC`,
      company,
      c.var.me,
    )
    return c.json({ rooms: rooms.map(roomRecord) })
  })

  app.post(ROOMS, async c => {
    const company = companyOf(c, core)
    const body = await readBody(c)
    const start = optionalText(body.scheduled_start)
    // Refused before anything is stored. A time in the past passes.
    if (start && Number.isNaN(Date.parse(start))) throw new Refusal(400, 'Tidspunktet kan ikke leses.')
    // A policy outside the list becomes undefined here, and `addRoom` then falls back to 'lobby'.
    const room = addRoom(core, c.var.me, company, {
      title: optionalText(body.title) ?? null,
      guest_policy: GUEST_POLICIES.find(policy => policy === body.guest_policy),
      scheduled_start: start ? clock.iso(Date.parse(start)) : null,
    })
    return c.json({ room: roomRecord(room) })
  })

  app.get(`${ROOMS}/:code`, c => {
    const room = roomOf(c, core)
    const role = roleOf(c, room)
    // Those who aren't the host get an empty lobby, not a refusal.
    return c.json({
      room: roomRecord(room),
      participants: participantsOf(core, room),
      lobby: role === 'host' ? lobby.waiting(room.join_code) : [],
      role,
    })
  })

  /** The code alone finds the room: whoever follows a link needn't know whose meeting it is. */
  app.post(`${ROOMS}/:code/join`, c => {
    const found = findRoom(core, c.req.param('code'))
    // Colleagues get in by their company, guests by an undeleted message from the host that holds,
    // say, `/mote/morgen01`, in a conversation they haven't left. An unknown code and a forbidden
    // one get the same 404.
    if (!found || !(people.worksIn(c.var.me, found.company) || isAsked(core, c.var.me, found))) {
      throw new Refusal(404, 'Møtet finnes ikke.')
    }
    // After the check of access, so that outsiders get 404 and not 410, and before `openRoom`,
    // which would set an ended room to open again.
    requireLive(found)
    const room = openRoom(core, found)
    // The company goes along by itself, because `roomRecord` takes it out and the caller may have
    // known just the code.
    return c.json({ ok: true, ...seatIn(core, c.var.me, room), role: roleOf(c, room), company: room.company })
  })

  app.post(`${ROOMS}/:code/end`, c => {
    const room = roomOf(c, core)
    requireHost(c, room)
    endRoom(core, room)
    return c.json({ ok: true })
  })
}

export function companyOf(c: Call, { people }: Core): string {
  const company = c.req.query('company') ?? ''
  // The result isn't used: it takes a throw to stop a caller here.
  people.requireCompany(c.var.me, company)
  return company
}

/** The room that a path names, in the company that the query names. */
export function roomOf(c: Call, core: Core): RoomRow {
  const company = companyOf(c, core)
  const room = findRoom(core, c.req.param('code') ?? '')
  // Without a room the left side is undefined, which equals no string, so this one comparison
  // covers both a missing room and another company's.
  if (room?.company !== company) throw new Refusal(404, 'Møtet finnes ikke.')
  return room
}

export function requireLive({ status }: RoomRow) {
  if (status === 'ended') throw new Refusal(410, 'Møtet er avsluttet.')
}

export function requireHost(c: Call, room: RoomRow) {
  if (roleOf(c, room) !== 'host') throw new Refusal(403, 'Bare verten kan gjøre dette.')
}

/** Guests of a conversation may come to the meeting to which its host has posted the way there. */
const isAsked = ({ db }: Core, guest: string, { company, created_by: host, join_code: code }: RoomRow) =>
  db.get(
    `SELECT 1 FROM members g JOIN conversations c ON c.id = g.conversation_id JOIN messages m ON m.conversation_id = c.id
     WHERE g.email = ? AND g.role = 'guest' AND g.left_at IS NULL AND c.company = ?
       AND m.sender = ? AND m.deleted = 0 AND instr(m.body, ?)`,
    guest,
    company,
    host,
    `/mote/${code}`,
  ) !== undefined

const roleOf = (c: Call, room: RoomRow) => (room.created_by === c.var.me ? 'host' : 'participant')

/**
 * Whoever is in the media room right now, without the transcriber. Roles are read from the
 * identity: the creator's `u:` address is the host, `g:` marks a guest, and the rest are
 * participants.
 */
function participantsOf({ media }: Core, { created_by, join_code }: RoomRow) {
  return media
    .people(join_code)
    .filter(({ identity }) => identity !== TRANSCRIBER.identity)
    .map(({ identity, name }) => ({
      identity,
      name,
      role: identity === identityOf(created_by) ? 'host' : identity.startsWith('g:') ? 'guest' : 'participant',
    }))
}

/** By this identity clients know that what is said is written down. */
export const TRANSCRIBER = { identity: 'a:nuvra-transcriber', name: 'Nuvra' }

/** What everybody else in the media room knows a colleague by. */
export const identityOf = (email: string) => `u:${email}`

/** Lets a colleague into the media room. */
export function seatIn({ media, people }: Core, me: string, room: RoomRow) {
  const seat = { room: room.join_code, identity: identityOf(me), name: people.find(me)?.name ?? '' }
  return { token: media.token(seat), livekit_url: media.url, room: roomRecord(room) }
}

function roomRecord({ company: _company, ...record }: RoomRow) {
  return record
}

type NewRoom = Partial<Pick<RoomRow, 'title' | 'guest_policy' | 'scheduled_start' | 'context_kind' | 'context_key'>>

/**
 * With a start time the room is 'scheduled' and `opened_at` stays null until somebody joins;
 * without one it is open from this moment.
 */
export function addRoom({ clock, db }: Core, host: string, company: string, wanted: NewRoom): RoomRow {
  const room: RoomRow = {
    room_key: randomUUID(),
    join_code: newCode(),
    company,
    title: wanted.title ?? null,
    status: wanted.scheduled_start ? 'scheduled' : 'open',
    guest_policy: wanted.guest_policy ?? 'lobby',
    context_kind: wanted.context_kind ?? null,
    context_key: wanted.context_key ?? null,
    created_by: host,
    scheduled_start: wanted.scheduled_start ?? null,
    opened_at: wanted.scheduled_start ? null : clock.iso(),
    ended_at: null,
    created_at: clock.iso(),
  }
  insertRoom(db, room)
  return room
}

/**
 * The keys of the row become the column names, so it may hold nothing that isn't a column of
 * `meeting_rooms`. Keys and values come in the same order, which pairs each `?` with its column.
 */
export function insertRoom(db: Core['db'], room: RoomRow) {
  const columns = Object.keys(room)
  db.run(
    `INSERT INTO meeting_rooms (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
    ...Object.values(room),
  )
}

/** Everybody is out, and nobody is rung for it any more. */
function endRoom({ clock, db, events, media }: Core, room: RoomRow) {
  db.transaction(() => {
    // The condition on the status keeps the first `ended_at` when a meeting is ended twice.
    db.run(
      `UPDATE meeting_rooms SET status = 'ended', ended_at = ? WHERE join_code = ? AND status <> 'ended'`,
      clock.iso(),
      room.join_code,
    )
    db.run(`UPDATE meeting_rings SET state = 'cancelled' WHERE code = ? AND state = 'ringing'`, room.join_code)
    events.signal({ kind: 'rings' })
    // The transcript module listens for this and sends its transcriber away.
    events.signal({ kind: 'meeting-ended', code: room.join_code })
  })
  // Comes after the transaction, so if that throws, the media room stays open.
  media.close(room.join_code)
}

/**
 * Stored codes must be in lower case, since the code asked for is lowered before it is compared.
 */
export const findRoom = ({ db }: Core, code: string) =>
  db.get<RoomRow>('SELECT * FROM meeting_rooms WHERE join_code = ?', code.toLowerCase())

/** A planned meeting begins with whoever comes first. */
export function openRoom({ clock, db }: Core, room: RoomRow): RoomRow {
  // Latecomers leave `opened_at` as the first one set it.
  if (room.status === 'open') return room
  const opened = clock.iso()
  db.run(`UPDATE meeting_rooms SET status = 'open', opened_at = ? WHERE join_code = ?`, opened, room.join_code)
  return { ...room, status: 'open', opened_at: opened }
}

const CODE_LETTERS = 'abcdefghijklmnopqrstuvwxyz0123456789'

function newCode(): string {
  // `randomInt` leaves out its upper bound, so the index runs from 0 to 35. Should a code be taken
  // already, the UNIQUE column makes the insert fail.
  return Array.from({ length: 8 }, () => CODE_LETTERS[randomInt(CODE_LETTERS.length)]).join('')
}

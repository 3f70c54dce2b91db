/** What the chat window hands over when somebody joins a meeting, rebuilt field by field: nothing else reaches the room. */
import type { RoomHandoff, RoomSeat, SavedAccount, SeatRoom } from '../../common/records.ts'
import { apiOrigin } from '../policy.ts'

/** Null when the room couldn't do anything with it. */
export function roomSeat(raw: unknown): RoomSeat | null {
  // Anything that is no object counts as one without fields, so null gets as far as the check of
  // the code and is refused there.
  const { code, company, join: rawJoin, room: rawRoom, video, audio, videoDeviceId, audioDeviceId, goesOn } = fieldsOf(raw)
  const join = fieldsOf(rawJoin)
  const token = textUpTo(4096, join.token)
  const media = mediaAddress(join.livekit_url)
  // An empty token stands for a missing one, one of another type and one over 4096 characters
  // alike.
  if (!isCode(code) || typeof company !== 'string' || !/^[\w-]{1,64}$/.test(company) || !token || !media) return null
  // The outer room replaces the one in join as a whole; only the title falls back by itself. A
  // room of { status: 'odd' } beside a join room titled 'Planer' keeps that title.
  const room = seatRoom(fieldsOf(rawRoom ?? join.room), code, titleOf(rawRoom) ?? titleOf(join.room))
  // Any word but 'host' gives the lesser role, so 'owner' becomes 'participant'.
  const role = join.role === 'host' ? 'host' : 'participant'
  // An unusable id becomes an empty text, and the spreads below then leave its key out altogether.
  const [camera, microphone] = [videoDeviceId, audioDeviceId].map(id => textUpTo(200, id))
  return {
    code,
    company,
    role,
    room,
    join: { token, livekit_url: media, role, company, room },
    video: video !== false,
    audio: audio !== false,
    ...(camera && { videoDeviceId: camera }),
    ...(microphone && { audioDeviceId: microphone }),
    ...(goesOn === true && { goesOn }),
  }
}

/** Null when nobody is signed in who could sit there. */
export function roomHandoff(call: RoomSeat | null, account: SavedAccount | null): RoomHandoff | null {
  if (!call || !account?.baseUrl || !account.me) return null
  const { baseUrl, me, company } = account
  // Picked one by one, because the saved record also holds the cookie, which must not reach the
  // room's page.
  return { account: { baseUrl, apiOrigin: apiOrigin(baseUrl), me, company }, call }
}

export const isCode = (code: unknown): code is string => typeof code === 'string' && /^[a-z\d-]{4,32}$/i.test(code)

function seatRoom(row: Fields, code: string, title: string | null): SeatRoom {
  const time = (value: unknown) => textUpTo(40, value) || null
  return {
    room_key: textUpTo(64, row.room_key),
    join_code: textUpTo(32, row.join_code) || code,
    title,
    status: oneOf(['open', 'scheduled', 'ended'], row.status),
    guest_policy: oneOf(['lobby', 'open', 'closed'], row.guest_policy),
    context_kind: textUpTo(64, row.context_kind) || null,
    context_key: textUpTo(200, row.context_key) || null,
    created_by: textUpTo(200, row.created_by) || null,
    scheduled_start: time(row.scheduled_start),
    opened_at: time(row.opened_at),
    ended_at: time(row.ended_at),
    created_at: time(row.created_at),
  }
}

/** The page's policy lets it reach media servers over this scheme alone. */
function mediaAddress(raw: unknown): string | null {
  const address = textUpTo(512, raw)
  // Unusable input is an empty text by now, which doesn't parse, so the constructor below can't
  // throw.
  if (!URL.canParse(address)) return null
  const { protocol, href } = new URL(address)
  return protocol === 'wss:' ? href : null
}

type Fields = Readonly<Record<string, unknown>>

const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {})
const titleOf = (room: unknown) => textUpTo(200, fieldsOf(room).title) || null
/**
 * Too long a text is dropped whole, never cut, since part of a token or an id would be another
 * one.
 */
const textUpTo = (most: number, value: unknown) => (typeof value === 'string' && value.length <= most ? value : '')
/**
 * The first name is the default, so the order of each list matters: an unknown status becomes
 * 'open', an unknown guest policy 'lobby'.
 */
const oneOf = <Name extends string>(names: readonly [Name, ...Name[]], value: unknown): Name =>
  names.find(name => name === value) ?? names[0]

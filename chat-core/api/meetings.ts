/** Meetings: rooms on the server that people join by a short code. */
import { isRecord } from '../values.ts'
import { emptyAnswer, listIn } from './answers.ts'
import type { ApiClient } from './client.ts'

export type GuestPolicy = 'lobby' | 'open' | 'closed'
export type MeetingRole = 'host' | 'participant'

export type RoomRow = {
  room_key?: string
  /** What people join with. */
  join_code: string
  title?: string | null
  status?: 'open' | 'scheduled' | 'ended' | (string & {})
  /** Guests wait for the host, walk in, or stay out. */
  guest_policy?: GuestPolicy
  context_kind?: string | null
  context_key?: string | null
  /** The e-mail of whoever made the room, who is its host. */
  created_by?: string | null
  scheduled_start?: string | null
  opened_at?: string | null
  ended_at?: string | null
  created_at?: string | null
}

/** A seat in the media room of a meeting. */
export type MeetingJoin = {
  token: string
  /** The media server. */
  livekit_url: string
  room: RoomRow
  role: MeetingRole
  company: string
}

export type LobbyDecision = 'admit' | 'deny'
export type LobbyGuest = { guest_id: string; display_name?: string | null; email?: string | null }

/** A link for one guest, who needs no account and doesn't wait. */
export type MeetingInvite = {
  invite_id: string
  display_name?: string | null
  email?: string | null
  used_count?: number
  /** 0: as often as wanted. */
  max_uses?: number
  expires_at?: string | null
  revoked_at?: string | null
}

/** Without numbers the link serves once, within a week. */
export type NewInvite = {
  displayName?: string
  email?: string
  expiresInHours?: number
  /** 0: as often as wanted. */
  maxUses?: number
}

export type NewRoom = { title?: string; guestPolicy?: GuestPolicy; scheduledStart?: string }

export type RoomAnswer = {
  room?: RoomRow
  participants?: unknown[]
  lobby?: LobbyGuest[]
  role?: MeetingRole
}

const ROOMS = '/api/mote/rooms'
const pathOf = (code: string) => `${ROOMS}/${encodeURIComponent(code)}`

/** Every call belongs to a company: the one of the meeting. */
const scoped = (client: ApiClient, company: string) =>
  [client.forCompany(company), { query: { company } }] as const

export async function fetchMeetingRooms(client: ApiClient, company: string): Promise<RoomRow[]> {
  const [call, options] = scoped(client, company)
  return listIn(await call.get(ROOMS, options), 'rooms', isRoom)
}

export async function createMeetingRoom(
  client: ApiClient,
  company: string,
  { title, guestPolicy = 'lobby', scheduledStart }: NewRoom,
): Promise<RoomRow> {
  const [call, options] = scoped(client, company)
  const body = {
    ...(title && { title }),
    guest_policy: guestPolicy,
    ...(scheduledStart && { scheduled_start: scheduledStart }),
  }
  const answer = await call.post<{ room?: unknown } | null>(ROOMS, body, options)
  if (!isRoom(answer?.room)) throw emptyAnswer('room')
  return answer.room
}

export async function fetchMeetingRoom(client: ApiClient, company: string, code: string): Promise<RoomAnswer> {
  const [call, options] = scoped(client, company)
  const answer = await call.get<RoomAnswer | null>(pathOf(code), options)
  if (!isRoom(answer?.room)) throw emptyAnswer('room')
  return answer
}

export async function joinMeetingRoom(client: ApiClient, company: string, code: string): Promise<MeetingJoin> {
  const [call, options] = scoped(client, company)
  return readJoin(await call.post(`${pathOf(code)}/join`, {}, options), { company, role: 'participant' })
}

export function endMeetingRoom(client: ApiClient, company: string, code: string): Promise<unknown> {
  const [call, options] = scoped(client, company)
  return call.post(`${pathOf(code)}/end`, {}, options)
}

export function decideLobbyGuest(
  client: ApiClient,
  company: string,
  code: string,
  guestId: string,
  decision: LobbyDecision,
): Promise<unknown> {
  const [call, options] = scoped(client, company)
  return call.post(`${pathOf(code)}/guests/${encodeURIComponent(guestId)}`, { decision }, options)
}

export async function fetchMeetingInvites(client: ApiClient, company: string, code: string): Promise<MeetingInvite[]> {
  const [call, options] = scoped(client, company)
  return listIn(await call.get(`${pathOf(code)}/invites`, options), 'invites', isInvite)
}

/** `path` leads into the meeting. The server tells it this once. */
export async function createMeetingInvite(
  client: ApiClient,
  company: string,
  code: string,
  { displayName, email, expiresInHours, maxUses }: NewInvite,
): Promise<{ invite: MeetingInvite; path: string }> {
  const [call, options] = scoped(client, company)
  const body = {
    display_name: displayName || undefined,
    email: email || undefined,
    expires_in_hours: expiresInHours,
    max_uses: maxUses,
  }
  const answer = await call.post<{ invite?: unknown; path?: unknown } | null>(`${pathOf(code)}/invites`, body, options)
  if (!isInvite(answer?.invite) || typeof answer.path !== 'string') throw emptyAnswer('invite')
  return { invite: answer.invite, path: answer.path }
}

export function revokeMeetingInvite(client: ApiClient, company: string, code: string, inviteId: string) {
  const [call, options] = scoped(client, company)
  return call.post(`${pathOf(code)}/invites/${encodeURIComponent(inviteId)}/revoke`, {}, options)
}

/** Answers whether what is said is being written down now. */
export async function postTranscriptPolicy(client: ApiClient, company: string, code: string, on: boolean) {
  const [call, options] = scoped(client, company)
  const answer = await call.post<{ transcript?: { policy?: string } } | null>(`${pathOf(code)}/transcript`, { on }, options)
  return answer?.transcript?.policy === 'live'
}

/** Only an answer with a seat lets anybody into the media room. */
export function readJoin(answer: unknown, known: Pick<MeetingJoin, 'company' | 'role'>): MeetingJoin {
  if (!isRecord(answer) || !isRoom(answer.room)) throw emptyAnswer('room')
  const { token, livekit_url: url, company, role, room } = answer
  if (typeof token !== 'string' || typeof url !== 'string') throw emptyAnswer('seat')
  return {
    token,
    livekit_url: url,
    room,
    company: typeof company === 'string' && company ? company : known.company,
    role: role === 'host' || role === 'participant' ? role : known.role,
  }
}

const isInvite = (value: unknown): value is MeetingInvite => isRecord(value) && typeof value.invite_id === 'string'

const isRoom = (value: unknown): value is RoomRow =>
  isRecord(value) && typeof value.join_code === 'string' && value.join_code !== ''

/** The web address of a meeting. `inviteId` makes it one guest's own. */
export function meetingLink(baseUrl: string, code: string, inviteId?: string): string {
  const link = `${baseUrl.replace(/\/+$/, '')}/mote/${encodeURIComponent(code)}`
  return inviteId ? `${link}#i=${encodeURIComponent(inviteId)}` : link
}

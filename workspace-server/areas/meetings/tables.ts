export const MEETING_TABLES = `
CREATE TABLE IF NOT EXISTS meeting_rooms (
  room_key TEXT PRIMARY KEY, join_code TEXT NOT NULL UNIQUE, company TEXT NOT NULL, title TEXT, status TEXT NOT NULL,
  guest_policy TEXT NOT NULL, context_kind TEXT, context_key TEXT, created_by TEXT NOT NULL, scheduled_start TEXT,
  opened_at TEXT, ended_at TEXT, created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS meeting_rooms_of_company ON meeting_rooms (company, created_at);
CREATE TABLE IF NOT EXISTS meeting_rings (
  code TEXT NOT NULL, callee TEXT NOT NULL, caller TEXT NOT NULL, with_video INTEGER NOT NULL, state TEXT NOT NULL,
  rings_until TEXT NOT NULL, created_at TEXT NOT NULL, caller_left_at TEXT, PRIMARY KEY (code, callee)
) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS meeting_rings_now ON meeting_rings (callee) WHERE state = 'ringing';
CREATE TABLE IF NOT EXISTS meeting_invites (
  invite_id TEXT PRIMARY KEY, code TEXT NOT NULL, secret_hash TEXT NOT NULL, display_name TEXT, email TEXT,
  used_count INTEGER NOT NULL, max_uses INTEGER NOT NULL, expires_at TEXT NOT NULL, revoked_at TEXT,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS meeting_invites_of_room ON meeting_invites (code, created_at);
CREATE TABLE IF NOT EXISTS meeting_calendars (
  calendar_id TEXT PRIMARY KEY, company TEXT NOT NULL, display_name TEXT NOT NULL, dark INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS meeting_events (
  event_id TEXT PRIMARY KEY, company TEXT NOT NULL, calendar_id TEXT, summary TEXT NOT NULL, start TEXT NOT NULL,
  end TEXT NOT NULL, code TEXT, url TEXT, description TEXT, attendees TEXT NOT NULL, created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS meeting_events_of_calendar ON meeting_events (calendar_id, start);
`

export type RoomRow = {
  room_key: string
  /** What people join with; the media room has the same name. */
  join_code: string
  company: string
  title: string | null
  status: 'open' | 'scheduled' | 'ended'
  /** Guests wait for the host, walk in, or stay out. */
  guest_policy: 'lobby' | 'open' | 'closed'
  /** A call comes from a conversation; `context_key` names it as `company:id`. */
  context_kind: 'chat_conversation' | null
  context_key: string | null
  /** The host. */
  created_by: string
  scheduled_start: string | null
  opened_at: string | null
  ended_at: string | null
  created_at: string
}

export type RingRow = {
  code: string
  callee: string
  caller: string
  with_video: number
  state: 'ringing' | 'answered' | 'declined' | 'missed' | 'cancelled'
  rings_until: string
  created_at: string
  /** Since when the caller is gone from the room. */
  caller_left_at: string | null
}

export type InviteRow = {
  invite_id: string
  code: string
  /** The link holds the secret itself. */
  secret_hash: string
  display_name: string | null
  email: string | null
  used_count: number
  /** 0: as often as wanted. */
  max_uses: number
  expires_at: string
  revoked_at: string | null
  created_at: string
}

/** A meeting room of the house, the kind with a door. */
export type CalendarRow = {
  calendar_id: string
  company: string
  display_name: string
  /** It can't be read at the moment. */
  dark: number
}

/** Somebody has a meeting room, or only a time. */
export type BookedEvent = {
  event_id: string
  summary: string
  /** Times, or days when it takes whole ones. */
  start: string
  end: string
  /** The way in: a meeting of ours, or an address elsewhere. */
  code: string | null
  url: string | null
  /** Null when it was booked outside the workspace. */
  created_at: string | null
}

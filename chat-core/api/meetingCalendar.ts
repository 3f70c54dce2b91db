/** The server's view of the meeting rooms of a company, the kind with a door: their day, and booking them. */
import { isRecord } from '../values.ts'
import { listIn } from './answers.ts'
import type { ApiClient } from './client.ts'

export type MeetingCalendarRoom = {
  calendar_id: string
  display_name?: string | null
  /** The room can't be read at the moment, so its day may be incomplete. */
  dark?: boolean
}

export type MeetingCalendarStatus = {
  rooms: readonly MeetingCalendarRoom[]
  connected: boolean
  /** Where the company's calendar is connected. */
  connect_url?: string
}

export type AgendaEvent = {
  event_id: string
  summary?: string | null
  start?: string
  end?: string | null
  all_day?: boolean
  /** It is going on now. */
  live?: boolean
  starts_in_min?: number | null
  /** Just booked, and not yet stored by the calendar. */
  pending?: boolean
  /** A meeting of ours, or an address elsewhere. */
  join?: { kind?: 'nuvra' | 'meet' | (string & {}); code?: string; url?: string } | null
}

export type MeetingAgenda = { events: AgendaEvent[]; day: string | null; refreshing: boolean }

/** What comes with the booked time: a meeting of ours, one elsewhere, or nothing. */
export type MeetingMode = 'nuvra' | 'meet' | 'none'

export type MeetingBooking = {
  title: string
  /** An ISO time. */
  start: string
  end?: string
  durationMin?: number
  mode?: MeetingMode
  tz?: string
  attendees?: readonly string[]
  /** Left out: the server takes a free room, if there is one. */
  calendarId?: string
  description?: string
}

const CALENDAR = '/api/mote/calendar'

export async function fetchMeetingCalendarStatus(client: ApiClient, company: string): Promise<MeetingCalendarStatus> {
  const answer = await client.forCompany(company).get(`${CALENDAR}/status`, { query: { company } })
  const rooms = listIn(answer, 'rooms', isCalendarRoom)
  const { connected, connect_url: url } = answer as Record<string, unknown>
  return { rooms, connected: connected === true, ...(typeof url === 'string' && { connect_url: url }) }
}

/** Without a day it is today, where the server is. */
export async function fetchMeetingAgenda(
  client: ApiClient,
  company: string,
  { calendar, day, tz }: { calendar: string; day?: string | null; tz?: string },
): Promise<MeetingAgenda> {
  const answer = await client.forCompany(company).get(`${CALENDAR}/agenda`, { query: { company, calendar, day, tz } })
  const events = listIn(answer, 'events', isAgendaEvent)
  const { day: shown, refreshing } = answer as Record<string, unknown>
  return { events, day: typeof shown === 'string' ? shown : null, refreshing: refreshing === true }
}

/** Answers the code of the meeting that was made for it, if there is one. */
export async function bookMeetingEvent(
  client: ApiClient,
  company: string,
  { title, start, end, durationMin, mode = 'nuvra', tz, attendees, calendarId, description }: MeetingBooking,
): Promise<{ joinCode?: string }> {
  const body = {
    title, start, end, duration_min: durationMin, mode, tz,
    attendees: attendees?.length ? attendees : undefined,
    calendar_id: calendarId,
    description,
  }
  const answer = await client.forCompany(company).post(`${CALENDAR}/events`, body, { query: { company } })
  const code = isRecord(answer) && isRecord(answer.room) ? answer.room.join_code : null
  return typeof code === 'string' && code ? { joinCode: code } : {}
}

const isCalendarRoom = (value: unknown): value is MeetingCalendarRoom =>
  isRecord(value) && typeof value.calendar_id === 'string' && value.calendar_id !== ''

const isAgendaEvent = (value: unknown): value is AgendaEvent => isRecord(value) && typeof value.event_id === 'string'

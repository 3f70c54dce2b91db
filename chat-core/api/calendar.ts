/** The server calls of a company's calendar. */
import { isCalendarDay } from '../../common/calendarDays.ts'
import { isRecord } from '../values.ts'
import { listIn } from './answers.ts'
import { inCompany, noWhenMissing, type ApiClient } from './client.ts'

export type CalendarAnswer = 'accepted' | 'tentative' | 'declined'

export type CalendarAttendee = {
  /** Some calendars name people alone. */
  email?: string
  name?: string
  /** `needs-action`, `accepted`, `declined`, `tentative` or `delegated`. */
  partstat?: string
  is_organizer?: boolean
}

export type CalendarEvent = {
  /** All occurrences of a series share it. */
  uid: string
  /** Local times without a zone, "2026-01-05T10:00:00". They are shown as they come. */
  start: string
  end: string
  all_day?: boolean
  summary?: string | null
  location?: string | null
  /** `cancelled`: it stays, so that people see it. */
  status?: string | null
  is_recurring?: boolean
  /** One of a series; `start` then tells which. */
  is_occurrence?: boolean
  description?: string | null
  attendees?: readonly CalendarAttendee[] | null
  organizer?: string | null
  timezone?: string | null
  /** `imip`: it came as an invitation by e-mail. */
  source?: string | null
}

/** What a person writes of an event. */
export type CalendarEventInput = Partial<
  Pick<
    CalendarEvent,
    'start' | 'end' | 'all_day' | 'summary' | 'location' | 'description' | 'attendees' | 'organizer' | 'timezone'
  >
>

export type CalendarList = { ok?: boolean; calendars?: readonly unknown[]; timezone?: string }
/** Days, both included. */
export type CalendarWindow = { from: string; to: string }

export async function probeCalendar(client: ApiClient, company: string): Promise<boolean> {
  const answer = await fetchCalendars(client, company).catch(noWhenMissing)
  return answer !== false && answer?.ok === true
}

export async function fetchCalendars(client: ApiClient, company: string): Promise<CalendarList> {
  return scoped(client, company).get('/api/zelto-calendar/calendars', { query: { company } })
}

export async function fetchCalendarEvents(
  client: ApiClient,
  company: string,
  { from, to }: CalendarWindow,
): Promise<CalendarEvent[]> {
  const answer = await scoped(client, company).get('/api/zelto-calendar/events', { query: { company, from, to } })
  // A window without events may come without a list.
  if (isRecord(answer) && answer.events === undefined) return []
  return listIn(answer, 'events', isCalendarEvent)
}

export async function createCalendarEvent(
  client: ApiClient,
  company: string,
  event: CalendarEventInput,
): Promise<void> {
  await scoped(client, company).post('/api/zelto-calendar/events', event, { query: { company } })
}

export async function updateCalendarEvent(
  client: ApiClient,
  company: string,
  uid: string,
  changes: CalendarEventInput,
): Promise<void> {
  await scoped(client, company).patch(eventPath(uid), changes, { query: { company } })
}

/** Answers whether the event was cancelled rather than deleted. */
export async function deleteCalendarEvent(client: ApiClient, company: string, uid: string): Promise<boolean> {
  const answer = await scoped(client, company).del<{ cancelled?: boolean }>(eventPath(uid), { query: { company } })
  return answer?.cancelled === true
}

export async function answerCalendarEvent(
  client: ApiClient,
  company: string,
  uid: string,
  partstat: CalendarAnswer,
): Promise<void> {
  await scoped(client, company).post(`${eventPath(uid)}/svar`, { partstat }, { query: { company } })
}

const eventPath = (uid: string) => `/api/zelto-calendar/events/${encodeURIComponent(uid)}`

const scoped = (client: ApiClient, company: string) => inCompany(client, company, 'Mangler selskap for kalenderen.')

const isCalendarEvent = (value: unknown): value is CalendarEvent =>
  isRecord(value) && typeof value.uid === 'string' && isLocalTime(value.start) && isLocalTime(value.end)

const isLocalTime = (value: unknown) => typeof value === 'string' && isCalendarDay(value.slice(0, 10))

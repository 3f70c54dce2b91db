import { createStore, type StoreApi } from 'zustand/vanilla'
import { isUnanswered, type ApiClient } from '../api/client.ts'
import {
  bookMeetingEvent, fetchMeetingAgenda, fetchMeetingCalendarStatus,
  type AgendaEvent, type MeetingBooking, type MeetingCalendarRoom, type MeetingCalendarStatus,
} from '../api/meetingCalendar.ts'
import { onCompanyChange, sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { agendaJoinTarget } from './agenda.ts'
import { refusalText } from './refusals.ts'

type MeetingDayFields = {
  /** Whose meeting rooms these are. */
  company: string
  /** Null: not known, or it can't be had. */
  status: MeetingCalendarStatus | null
  rooms: readonly MeetingCalendarRoom[]
  /** The chosen room, whose day is shown and which is booked. */
  calendarId: string | null
  /** The day that was asked for; null is today, also after midnight. */
  chosenDay: string | null
  /** The day that is shown. */
  day: string | null
  events: readonly AgendaEvent[]
  loading: boolean
  /** The server is still bringing the day up to date. */
  refreshing: boolean
  error: string | null
}

export type MeetingDayState = MeetingDayFields & {
  /** Fetches the rooms of a company and the day of the chosen one. Left out: the open company. */
  refresh(company?: string): Promise<void>
  select(calendarId: string, day?: string): Promise<void>
  loadAgenda(): Promise<void>
  /**
   * Books the chosen room, if one of this company is chosen. Rejects with the server's failure, which is `isUnanswered`
   * while nobody knows whether it is booked.
   */
  book(booking: MeetingBooking, company?: string): Promise<{ joinCode?: string }>
  reset(): void
}

export type MeetingDayStore = StoreApi<MeetingDayState>

const nothing: MeetingDayFields = {
  company: '', status: null, rooms: [], calendarId: null, chosenDay: null, day: null, events: [],
  loading: false, refreshing: false, error: null,
}

/** The meeting rooms of one company, the kind with a door. */
export function createMeetingDayStore(chat: ChatStore): MeetingDayStore {
  let agendas = 0
  /** Bookings of which nobody knows whether they were made. */
  const unanswered = new Set<string>()
  const client = () => chat.getState().client

  /** When the answer gets lost, the room's day tells what came of it: then, or when the person tries again. */
  async function bookOnce(api: ApiClient, company: string, booking: MeetingBooking): Promise<{ joinCode?: string }> {
    const key = JSON.stringify([company, booking.calendarId, booking.title, booking.start])
    const known = unanswered.has(key) ? await findBooked(api, company, booking) : null
    unanswered.delete(key)
    if (known) return known
    try {
      return await bookMeetingEvent(api, company, booking)
    } catch (failure) {
      const booked = isUnanswered(failure) ? await findBooked(api, company, booking) : null
      if (booked) return booked
      if (isUnanswered(failure)) unanswered.add(key)
      throw failure
    }
  }

  const store = createStore<MeetingDayState>((set, get) => ({
    ...nothing,

    async refresh(company = chat.getState().company) {
      if (!company) return
      if (company !== get().company) get().reset()
      const isSameAccount = sameAccount(chat.getState)
      const isWanted = () => isSameAccount() && get().company === company
      set({ company, loading: true, error: null })
      try {
        const status = await fetchMeetingCalendarStatus(client(), company)
        if (!isWanted()) return
        const { rooms } = status
        const chosen = rooms.find(({ calendar_id: id }) => id === get().calendarId) ?? rooms[0]
        set({ status, rooms, calendarId: chosen?.calendar_id ?? null, loading: false })
      } catch {
        // Without its rooms a company can still meet, so nobody is told.
        if (isWanted()) set({ status: null, rooms: [], loading: false })
        return
      }
      await get().loadAgenda()
    },

    async select(calendarId, day) {
      set({ calendarId, chosenDay: day ?? get().chosenDay, events: [] })
      await get().loadAgenda()
    },

    async loadAgenda() {
      const { calendarId: calendar, chosenDay, company } = get()
      if (!calendar) return
      const turn = ++agendas
      set({ loading: true, error: null })
      try {
        const agenda = await fetchMeetingAgenda(client(), company, { calendar, day: chosenDay })
        if (turn === agendas) set({ ...agenda, loading: false })
      } catch (failure) {
        if (turn === agendas) set({ loading: false, error: refusalText(failure, 'kunne ikke hente dagen') })
      }
    },

    async book(booking, company = chat.getState().company) {
      const isTheirs = () => get().company === company
      const calendarId = (isTheirs() && chosenMeetingRoom(get())?.calendar_id) || booking.calendarId
      const isSameAccount = sameAccount(chat.getState)
      const booked = await bookOnce(client(), company, { ...booking, calendarId })
      if (isSameAccount() && isTheirs()) void get().loadAgenda()
      return booked
    },

    reset() {
      // Whatever is still being fetched belongs to what is gone.
      agendas += 1
      set(nothing)
    },
  }))

  onCompanyChange(chat, () => store.getState().reset())
  return store
}

/** Looks for a booking in its room. Answers null when it isn't there, or nobody can tell. */
async function findBooked(
  client: ApiClient,
  company: string,
  { calendarId: calendar, start, title }: MeetingBooking,
): Promise<{ joinCode?: string } | null> {
  if (!calendar) return null
  // The time is written in UTC, and so is its day.
  const day = { calendar, day: start.slice(0, 10), tz: 'UTC' }
  const { events } = await fetchMeetingAgenda(client, company, day).catch(() => ({ events: [] }))
  const event = events.find(one => one.summary === title && Date.parse(one.start ?? '') === Date.parse(start))
  if (!event) return null
  const target = agendaJoinTarget(event)
  return target?.kind === 'nuvra' ? { joinCode: target.code } : {}
}

/** The room whose day is shown and which is booked. */
export const chosenMeetingRoom = ({ calendarId, rooms }: MeetingDayFields): MeetingCalendarRoom | undefined =>
  rooms.find(room => room.calendar_id === calendarId) ?? rooms[0]

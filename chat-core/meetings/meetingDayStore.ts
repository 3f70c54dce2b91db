import { createStore, type StoreApi } from 'zustand/vanilla'
import type { ApiClient } from '../api/client.ts'
import {
  bookMeetingEvent, fetchMeetingAgenda, fetchMeetingCalendarStatus,
  type AgendaEvent, type MeetingBooking, type MeetingCalendarRoom, type MeetingCalendarStatus,
} from '../api/meetingCalendar.ts'
import { onCompanyChange, sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { createSendOnce, newIn } from '../sendOnce.ts'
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
  const bookOnce = createSendOnce<
    MeetingBooking & { company: string; me: string }, readonly string[], { joinCode?: string }
  >()
  const client = () => chat.getState().client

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
      const api = client()
      const wanted = { ...booking, calendarId }
      const booked = await bookOnce({
        work: { ...wanted, company, me: api.me },
        note: async () => (await eventsThen(api, company, wanted)).map(eventId),
        send: () => bookMeetingEvent(api, company, wanted),
        find: async ({ before }) => bookedAmong(newIn(await eventsThen(api, company, wanted), before, eventId), wanted),
      })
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

const eventId = ({ event_id: id }: AgendaEvent) => id

/** What goes on in the room on the day of a booking. */
async function eventsThen(client: ApiClient, company: string, { calendarId: calendar, start }: MeetingBooking) {
  if (!calendar) throw new Error('calendar: nobody knows which room the server takes')
  // The start is written in UTC, and so is its day.
  return (await fetchMeetingAgenda(client, company, { calendar, day: start.slice(0, 10), tz: 'UTC' })).events
}

function bookedAmong(events: readonly AgendaEvent[], { start, title }: MeetingBooking): { joinCode?: string } | undefined {
  const event = events.find(one => one.summary === title && Date.parse(one.start ?? '') === Date.parse(start))
  const target = event && agendaJoinTarget(event)
  return event && (target?.kind === 'nuvra' ? { joinCode: target.code } : {})
}

/** The room whose day is shown and which is booked. */
export const chosenMeetingRoom = ({ calendarId, rooms }: MeetingDayFields): MeetingCalendarRoom | undefined =>
  rooms.find(room => room.calendar_id === calendarId) ?? rooms[0]

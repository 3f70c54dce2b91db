import { createStore, type StoreApi } from 'zustand/vanilla'
import {
  createMeetingInvite, createMeetingRoom, decideLobbyGuest, endMeetingRoom, fetchMeetingInvites, fetchMeetingRoom,
  fetchMeetingRooms, joinMeetingRoom, meetingLink, postTranscriptPolicy, revokeMeetingInvite,
  type LobbyDecision, type LobbyGuest, type MeetingInvite, type MeetingJoin, type MeetingRole, type NewInvite,
  type NewRoom, type RoomRow,
} from '../api/meetings.ts'
import { createLoads, sameAccount, sameCompany } from '../chat/accountChange.ts'
import { compareTexts, keepSame } from '../values.ts'
import type { MeetingAccount } from './account.ts'
import { createLobby } from './lobby.ts'
import { refusalText } from './refusals.ts'

/** What the person wants to bring into a meeting. */
export type JoinMedia = {
  video?: boolean
  audio?: boolean
  videoDeviceId?: string
  audioDeviceId?: string
  /** The talk of the meeting before goes on in this one, with microphone and camera as they are there by now. */
  goesOn?: boolean
}

/** The meeting in which this window takes part, with microphone and camera as they are while it is shown here. */
export type ActiveMeeting = JoinMedia & {
  code: string
  company: string
  join: MeetingJoin
  room: RoomRow
  role: MeetingRole
  /** Guests who wait to be let in. */
  lobby: LobbyGuest[]
}

/** The meeting that the person is about to join. Without a company the code alone finds it. */
export type PendingMeeting = {
  code: string
  company?: string
  title?: string
  /** The address by which a browser lets them in as a guest. */
  guestLink?: string
}

export type MeetingsState = {
  rooms: RoomRow[]
  /** Links for single guests of the active meeting, the newest first. */
  invites: MeetingInvite[]
  /** The one that was just made. Nobody can read its link again. */
  freshInvite: { inviteId: string; link: string } | null
  loading: boolean
  /** The last try to fetch `rooms` went wrong. */
  failed: boolean
  /** While the first screen of a meeting is shown, it is about that one. */
  error: string | null
  active: ActiveMeeting | null
  /** Where the active meeting is shown: in this window, or in one of its own, which takes a moment to open. */
  place: 'here' | 'opening' | 'window'
  /** The call that goes on on the workspace's own meeting page, while that has a window of the app. */
  onPage: { code: string; title?: string | null } | null
  pending: PendingMeeting | null
  /** The server is being asked for a seat. */
  joining: boolean

  /** Fetches the meetings of the open company. */
  refresh(): Promise<void>
  create(room: NewRoom, company?: string): Promise<RoomRow>
  /** Shows the screen on which people choose camera and microphone. */
  stage(meeting: PendingMeeting): void
  cancelPending(): void
  /**
   * Answers false when it was cancelled, another account has opened or `goesOn` answers false meanwhile. Rejects with a
   * text for the person, also in `error`.
   */
  join(code: string, company?: string, media?: JoinMedia, goesOn?: () => boolean): Promise<boolean>
  /** Goes into a meeting in which the server has given a seat already. */
  adopt(join: MeetingJoin, media?: JoinMedia): void
  /** Microphone and camera have been switched on or off in a meeting. */
  setMedia(meeting: ActiveMeeting, media: { audio: boolean; video: boolean }): void
  /** Fetches what the server knows of the meeting. */
  poll(): Promise<void>
  /** Lets a guest in or turns them away. A refusal stands in `error`, and the guest waits again. */
  decide(guestId: string, decision: LobbyDecision): Promise<void>
  /** Answers whether the meeting is being written down now. Rejects with the server's failure. */
  setTranscribed(on: boolean): Promise<boolean>
  /** The first screen of the next meeting stays, if the person sees it. */
  leave(): void
  /** Ends the meeting for everybody. Rejects with a text for the person, also in `error`. */
  end(): Promise<void>
  /** The link that everybody may have. Empty outside a meeting. */
  inviteLink(): string
  loadInvites(): Promise<void>
  /** Makes a link for one guest and answers it. Rejects with a text for the person. */
  mintInvite(guest?: NewInvite): Promise<string>
  revokeInvite(inviteId: string): Promise<void>
  clearFreshInvite(): void
  clearError(): void
  /** Another account opens. */
  reset(): void
}

export type MeetingsStore = StoreApi<MeetingsState>

export function createMeetingsStore(account: MeetingAccount): MeetingsStore {
  const client = () => account.getState().client

  let lobby = createLobby()
  /** The company whose meetings `rooms` holds. */
  let listed = ''
  const roomLoads = createLoads(() => sameCompany(account.getState))

  return createStore<MeetingsState>()((set, get) => {
    /** Changes the meeting that an answer is about, if the person is still in it. */
    const change = (meeting: ActiveMeeting, next: (active: ActiveMeeting) => Partial<ActiveMeeting>) =>
      set(({ active }) => (isSameMeeting(active, meeting) ? { active: keepSame(active, { ...active, ...next(active) }) } : {}))
    const listError = (error: string | null) => (get().pending ? {} : { error })

    return {
      ...nothing,
      place: 'here',
      onPage: null,

      async refresh() {
        const { company } = account.getState()
        if (!company) return
        // Under this company's name nobody shall find the meetings of another.
        if (company !== listed) set({ rooms: [], failed: false, ...listError(null) })
        listed = company
        set({ loading: true })
        try {
          const rooms = (await roomLoads.newest(() => fetchMeetingRooms(client(), company)))?.toSorted(byState)
          if (rooms) set(state => ({ rooms: keepSame(state.rooms, rooms), loading: false, failed: false, ...listError(null) }))
        } catch {
          set({ loading: false, failed: true, ...listError('kunne ikke hente møtene') })
        }
      },

      async create(wanted, company = account.getState().company) {
        const isCurrent = sameAccount(account.getState)
        const room = await createMeetingRoom(client(), company, wanted)
        if (isCurrent() && company === listed) {
          roomLoads.outdate()
          set(({ rooms }) => ({ rooms: [room, ...rooms.filter(one => one.join_code !== room.join_code)] }))
        }
        return room
      },

      stage: pending => set({ pending, joining: false, error: null }),
      cancelPending: () => set({ pending: null, joining: false }),

      async join(code, company = account.getState().company, media = {}, goesOn = () => true) {
        const isCurrent = sameAccount(account.getState)
        const { pending } = get()
        // Whoever has left the first screen meanwhile must not find themselves in the meeting, seen and heard.
        const isWanted = () => isCurrent() && goesOn() && (pending?.code !== code || get().pending === pending)
        set({ joining: true, error: null })
        try {
          const join = await joinMeetingRoom(client(), company, code)
          if (!isWanted()) return false
          get().adopt(join, media)
          return true
        } catch (failure) {
          if (!isWanted()) return false
          const error = refusalText(failure, 'kunne ikke bli med')
          set({ joining: false, error })
          throw new Error(error, { cause: failure })
        }
      },

      adopt(join, media = {}) {
        const { company, role, room } = join
        const { active: before } = get()
        const kept = media.goesOn && before && { audio: before.audio, video: before.video }
        const active = { ...media, ...kept, code: room.join_code, company, join, room, role, lobby: [] }
        const isSame = isSameMeeting(before, active)
        if (!isSame) lobby = createLobby()
        set({ active, pending: null, joining: false, error: null, ...(!isSame && noInvites) })
        void get().poll()
      },

      setMedia: (meeting, media) => change(meeting, () => media),

      async poll() {
        const { active: meeting } = get()
        if (!meeting) return
        const takeLobby = lobby.ask()
        const answer = await fetchMeetingRoom(client(), meeting.company, meeting.code).catch(() => null)
        if (!answer) return
        change(meeting, ({ room, role }) => ({
          room: answer.room ?? room,
          role: answer.role ?? role,
          lobby: takeLobby(answer.lobby ?? []),
        }))
      },

      async decide(guestId, decision) {
        const { active: meeting } = get()
        if (!meeting) return
        const here = lobby
        set({ error: null })
        change(meeting, () => ({ lobby: here.decide(guestId) }))
        try {
          await decideLobbyGuest(client(), meeting.company, meeting.code, guestId, decision)
          here.settle(guestId, true)
          void get().poll()
        } catch (failure) {
          const waiting = here.settle(guestId, false)
          if (!isSameMeeting(get().active, meeting)) return
          change(meeting, () => ({ lobby: waiting }))
          set({ error: refusalText(failure, 'Kunne ikke oppdatere lobbyen') })
        }
      },

      async setTranscribed(on) {
        const { active: meeting } = get()
        return meeting !== null && postTranscriptPolicy(client(), meeting.company, meeting.code, on)
      },

      leave() {
        const { active, error, joining, pending, place } = get()
        // A first screen that lay behind this meeting was never seen: it would come up with the camera on.
        const next = active && place === 'here' ? null : pending
        set({ active: null, pending: next, joining: next !== null && joining, error: next && error, ...noInvites })
        void get().refresh()
      },

      async end() {
        const { active: meeting } = get()
        if (!meeting) return
        try {
          await endMeetingRoom(client(), meeting.company, meeting.code)
        } catch (failure) {
          const error = refusalText(failure, 'Kunne ikke avslutte møtet')
          if (isSameMeeting(get().active, meeting)) set({ error })
          throw new Error(error, { cause: failure })
        }
        if (isSameMeeting(get().active, meeting)) get().leave()
      },

      inviteLink() {
        const { active } = get()
        const { session } = account.getState()
        return active && session ? meetingLink(session.baseUrl, active.code) : ''
      },

      async loadInvites() {
        const { active: meeting } = get()
        if (!meeting) return
        const invites = await fetchMeetingInvites(client(), meeting.company, meeting.code).catch(() => null)
        if (invites && isSameMeeting(get().active, meeting)) set({ invites })
      },

      async mintInvite(guest = {}) {
        const { active: meeting } = get()
        const { session } = account.getState()
        if (!meeting || !session) throw new Error('Ikke i et møte')
        const { company, code } = meeting
        const { invite, path } = await createMeetingInvite(client(), company, code, guest)
        const { invite_id: inviteId } = invite
        const link = session.baseUrl.replace(/\/+$/, '') + path
        if (isSameMeeting(get().active, meeting)) {
          const others = get().invites.filter(one => one.invite_id !== inviteId)
          set({ invites: [invite, ...others], freshInvite: { inviteId, link } })
        }
        return link
      },

      async revokeInvite(inviteId) {
        const { active: meeting } = get()
        if (!meeting) return
        // The list tells whether it worked.
        await revokeMeetingInvite(client(), meeting.company, meeting.code, inviteId).catch(() => undefined)
        if (get().freshInvite?.inviteId === inviteId) set({ freshInvite: null })
        await get().loadInvites()
      },

      clearFreshInvite: () => set({ freshInvite: null }),
      clearError: () => set({ error: null }),
      reset: () => set(nothing),
    }
  })
}

/** Whether a meeting, or the way into it, lies over the chat window. */
export const isMeetingShown = ({ active, pending, place }: MeetingsState) =>
  (active !== null && place !== 'window') || pending !== null

const noInvites = { invites: [], freshInvite: null }
const nothing = {
  rooms: [], loading: false, failed: false, error: null, active: null, pending: null, joining: false, ...noInvites,
}

/** Whether somebody can still come in with it. */
export function inviteStatusText(invite: MeetingInvite, now: number): string {
  const { expires_at: end, max_uses: most = 0, revoked_at: revoked, used_count: used = 0 } = invite
  if (revoked) return 'trukket tilbake'
  if (Date.parse(end ?? '') <= now) return 'utløpt'
  return most > 0 && used >= most ? 'oppbrukt' : 'aktiv'
}

const isSameMeeting = (active: ActiveMeeting | null, meeting: ActiveMeeting): active is ActiveMeeting =>
  active !== null && active.code === meeting.code && active.company === meeting.company

const ORDER = ['open', 'scheduled', 'ended']
const rankOf = ({ status = '' }: RoomRow) => (ORDER.includes(status) ? ORDER.indexOf(status) : ORDER.length)

/** What is going on first, then the newest. */
const byState = (a: RoomRow, b: RoomRow) => rankOf(a) - rankOf(b) || compareTexts(b.created_at, a.created_at)

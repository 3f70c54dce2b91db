import { ZeltoHttpError } from '../api/client.ts'
import { meetingLink } from '../api/meetings.ts'
import { parseRef } from '../api/refs.ts'
import type { ConversationRef } from '../api/types.ts'
import { onAccountChange, sameAccount, sameConversation } from '../chat/accountChange.ts'
import { findRow } from '../chat/rows.ts'
import type { ChatStore } from '../chat/state.ts'
import type { CallsStore } from './callsStore.ts'
import type { JoinMedia, MeetingsStore } from './meetingsStore.ts'
import { refusalText } from './refusals.ts'
import { isMutual, isOutgoingRinging, type IncomingCall, type OutgoingCall } from './rings.ts'

export type CallKind = 'audio' | 'video'
/**
 * Shows a call on the workspace's own meeting page. Answers whether `leavePage` will be told when that goes; rejects with a
 * text for the person.
 */
export type OpenMeetingPage = (
  baseUrl: string,
  meeting: { code: string; company: string; answer: 'video' | 'lyd' },
) => Promise<boolean>
export type MeetingFlows = ReturnType<typeof createMeetingFlows>

/** The ways into meetings and out of them. Every button that rings somebody leads here; failures stand in the calls' `error`. */
export function createMeetingFlows(chat: ChatStore, { calls, meetings }: { calls: CallsStore; meetings: MeetingsStore }) {
  /** The meeting that was left last. A ring into it that was asked for just before may still begin. */
  let left = ''
  /** My own call until we know of it, which may be later than those whom it rings. */
  let placing: Promise<OutgoingCall | null> | null = null

  /** One start at a time: a second call would ring where nobody could end it. */
  async function start(ref: ConversationRef, kind: CallKind, begin: () => Promise<void>): Promise<void> {
    if (calls.getState().starting) return
    const starting = { ref, kind }
    left = ''
    // What went wrong belongs to an earlier call.
    calls.setState({ starting, error: null })
    const isCurrent = sameAccount(chat.getState)
    try {
      await begin()
    } catch (error) {
      if (isCurrent()) calls.setState({ error: refusalText(error, 'Kunne ikke ringe') })
    } finally {
      calls.setState(now => (now.starting === starting ? { starting: null } : {}))
    }
  }

  /** Rings everybody else in a conversation and waits for them in the room. */
  const ring = (ref: ConversationRef, kind: CallKind) =>
    start(ref, kind, async () => {
      const video = kind === 'video'
      const seat = meetings.getState().active?.join.token
      /** Whoever has gone into another meeting meanwhile, or is on the way there, stays there. */
      const isStillFree = () => {
        const { active, joining, pending } = meetings.getState()
        const isJoining = calls.getState().answering !== null || (pending !== null && joining)
        return !isJoining && (!active || active.join.token === seat)
      }
      const placed = calls.getState().place(ref, { withVideo: video, goesOn: isStillFree })
      placing = placed.then(({ call }) => call, () => null)
      try {
        const { join } = await placed
        if (join) meetings.getState().adopt(join, { video })
      } finally {
        placing = null
      }
    })

  /** Makes a room for a group, and posts the way there. */
  const openRoom = (ref: ConversationRef) =>
    start(ref, 'video', async () => {
      const { conversations, session } = chat.getState()
      const row = findRow(conversations, ref)
      if (!row || !session) return
      const isStillThere = sameConversation(chat.getState)
      const title = row.display_title || row.title || 'Møte'
      const { company } = parseRef(ref)
      const room = await meetings.getState().create({ title, guestPolicy: 'open' }, company)
      if (!isStillThere()) throw new Error('Samtalen er endret. Åpne møtet fra møteoversikten.')
      const link = meetingLink(session.baseUrl, room.join_code)
      void chat.getState().send(`🎥 Møte startet — bli med her: ${link}`)
      meetings.getState().stage({ code: room.join_code, company, title })
    })

  function hangUpRinging(): void {
    if (isOutgoingRinging(calls.getState().outgoing, calls.getState().now())) void calls.getState().hangUp()
  }

  function leave(): void {
    meetings.getState().leave()
    hangUpRinging()
  }

  /** Two who ring each other and both answer have changed rooms. One of them goes back, unless they have left meanwhile. */
  async function findEachOther(own: OutgoingCall | typeof placing, theirs: IncomingCall, media: JoinMedia): Promise<void> {
    const seat = meetings.getState().active?.join.token
    const isStillThere = () => seat !== undefined && meetings.getState().active?.join.token === seat
    const mine = await own
    if (!mine || !isMutual(mine, theirs) || !await calls.getState().isAwaitedIn(mine, theirs, isStillThere)) return
    try {
      await meetings.getState().join(mine.code, mine.company, { ...media, goesOn: true }, isStillThere)
    } catch (error) {
      calls.setState({ error: refusalText(error, 'Kunne ikke bli med i samtalen') })
    }
  }

  calls.subscribe(({ outgoing }, before) => {
    if (outgoing !== before.outgoing && outgoing?.code === left) hangUpRinging()
  })
  meetings.subscribe(({ active, pending }, before) => {
    if (before.active && before.active.code !== active?.code) left = before.active.code
    if (active?.code === left) left = ''
    if (pending && pending !== before.pending) calls.setState({ error: null })
    // Nobody shall answer into a room that was left for another one.
    if (before.active && active && active.code !== before.active.code) {
      if (calls.getState().outgoing?.code === before.active.code) hangUpRinging()
    }
  })
  onAccountChange(chat, () => {
    leave()
    calls.setState({ starting: null })
    meetings.getState().reset()
  })

  return {
    ring,

    /** Rings the other one of a direct conversation; a group gets a room that people may join. */
    async startMeeting(ref: ConversationRef, kind: CallKind): Promise<void> {
      const row = findRow(chat.getState().conversations, ref)
      await (row?.kind === 'direct' ? ring(ref, kind) : openRoom(ref))
    },

    /**
     * Goes into the meeting on the first screen, which also shows why that failed. One that this account knows nothing of
     * may still be open to its guest: in the browser, by `openOutside`.
     */
    async enter(media: JoinMedia, openOutside?: (address: string) => void): Promise<void> {
      const { pending } = meetings.getState()
      if (!pending) return
      const { code, company, guestLink } = pending
      try {
        await meetings.getState().join(code, company, media)
      } catch (failure) {
        const { cause } = failure as Error
        if (!guestLink || !openOutside || !(cause instanceof ZeltoHttpError) || cause.status !== 404) return
        meetings.getState().cancelPending()
        openOutside(guestLink)
        // The browser has a microphone of its own, and nobody shall be heard in two meetings.
        if (meetings.getState().active) leave()
      }
    },

    /** A call that can't be joined here is opened by `openPage`, if there is one; the failure is told all the same. */
    async answer(call: IncomingCall, kind: CallKind, openPage?: OpenMeetingPage): Promise<void> {
      const { answering, outgoing } = calls.getState()
      if (answering) return
      calls.setState({ answering: { call, kind }, error: null })
      const mine = isMutual(outgoing, call) ? outgoing : placing
      try {
        const answer = await calls.getState().answer(call)
        if (!answer.ok) throw new Error(answer.reason)
        const { account, code, company } = call
        const video = kind === 'video'
        try {
          await meetings.getState().join(code, company, { video })
          void findEachOther(mine, call, { video })
        } catch (failure) {
          const isFollowed = await openPage?.(account.baseUrl, { code, company, answer: video ? 'video' : 'lyd' })
          if (isFollowed) meetings.setState({ onPage: { code, title: call.title } })
          // The page has a microphone of its own, and nobody shall be heard in two meetings.
          if (openPage) {
            if (meetings.getState().active) leave()
            meetings.getState().cancelPending()
          }
          throw failure
        }
      } catch (error) {
        calls.setState({ error: refusalText(error, 'Kunne ikke bli med i samtalen') })
      } finally {
        calls.setState({ answering: null })
      }
    },

    leave,
    /** The workspace's own meeting page has gone. What rings for the meeting in the app goes on ringing. */
    leavePage(): void {
      meetings.setState({ onPage: null })
      if (!meetings.getState().active) hangUpRinging()
    },
  }
}

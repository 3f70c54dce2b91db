import { meetingLink } from '../api/meetings.ts'
import { parseRef } from '../api/refs.ts'
import type { ConversationRef } from '../api/types.ts'
import { onAccountChange, sameAccount, sameConversation } from '../chat/accountChange.ts'
import { findRow } from '../chat/rows.ts'
import type { ChatStore } from '../chat/state.ts'
import type { CallsStore } from './callsStore.ts'
import type { MeetingsStore } from './meetingsStore.ts'
import { refusalText } from './refusals.ts'
import { isOutgoingRinging, type IncomingCall } from './rings.ts'

export type CallKind = 'audio' | 'video'
/** Shows a call on the workspace's own meeting page. Rejects with a text for the person. */
export type OpenMeetingPage = (
  baseUrl: string,
  meeting: { code: string; company: string; answer: 'video' | 'lyd' },
) => Promise<void>
export type MeetingFlows = ReturnType<typeof createMeetingFlows>

/** The ways into meetings and out of them. Every button that rings somebody leads here; failures stand in the calls' `error`. */
export function createMeetingFlows(chat: ChatStore, { calls, meetings }: { calls: CallsStore; meetings: MeetingsStore }) {
  let isStarting = false

  /** One start at a time: a second call would ring where nobody could end it. */
  async function start(begin: () => Promise<void>): Promise<void> {
    if (isStarting) return
    isStarting = true
    const isCurrent = sameAccount(chat.getState)
    try {
      await begin()
    } catch (error) {
      if (isCurrent()) calls.setState({ error: refusalText(error, 'Kunne ikke ringe') })
    } finally {
      isStarting = false
    }
  }

  /** The window shows at once that something happens. */
  async function asJoining(enter: () => Promise<unknown>): Promise<void> {
    meetings.setState({ joining: true })
    try {
      await enter()
    } finally {
      meetings.setState({ joining: false })
    }
  }

  /** Rings everybody else in a conversation and waits for them in the room. */
  const ring = (ref: ConversationRef, kind: CallKind) =>
    start(async () => {
      const video = kind === 'video'
      await asJoining(async () =>
        meetings.getState().adopt(await calls.getState().place(ref, { withVideo: video }), { video }))
    })

  /** Makes a room for a group, and posts the way there. */
  const openRoom = (ref: ConversationRef) =>
    start(async () => {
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
    if (isOutgoingRinging(calls.getState().outgoing, Date.now())) void calls.getState().hangUp()
  }

  function leave(): void {
    meetings.getState().leave()
    hangUpRinging()
  }

  // Nobody shall answer into a room that was left for another one.
  meetings.subscribe(({ active }, before) => {
    if (before.active && active && active.code !== before.active.code) {
      if (calls.getState().outgoing?.code === before.active.code) hangUpRinging()
    }
  })
  onAccountChange(chat, () => {
    leave()
    meetings.getState().reset()
  })

  return {
    ring,

    /** Rings the other one of a direct conversation; a group gets a room that people may join. */
    async startMeeting(ref: ConversationRef, kind: CallKind): Promise<void> {
      const row = findRow(chat.getState().conversations, ref)
      await (row?.kind === 'direct' ? ring(ref, kind) : openRoom(ref))
    },

    /** A call that can't be joined here is opened by `openPage`, if there is one; the failure is told all the same. */
    async answer(call: IncomingCall, kind: CallKind, openPage?: OpenMeetingPage): Promise<void> {
      try {
        await asJoining(async () => {
          const answer = await calls.getState().answer(call)
          if (!answer.ok) throw new Error(answer.reason)
          const { account, code, company } = call
          const video = kind === 'video'
          try {
            await meetings.getState().join(code, company, { video })
          } catch (failure) {
            await openPage?.(account.baseUrl, { code, company, answer: video ? 'video' : 'lyd' })
            throw failure
          }
        })
      } catch (error) {
        calls.setState({ error: refusalText(error, 'Kunne ikke bli med i samtalen') })
      }
    },

    leave,
    hangUpRinging,
  }
}

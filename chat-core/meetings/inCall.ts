import { createStore, type StoreApi } from 'zustand/vanilla'
import { systemClock, type Clock } from '../clock.ts'
import { upsertCaptionSegment, type Captions } from './captions.ts'
import type { Sender } from './mediaRoom.ts'
import {
  applyMeetingSignal, clearMeetingUnread, decodeMeetingSignal, dropParticipant, encodeMeetingSignal, helloReplies,
  initialInCallState, newSignalId, pruneReactions, setMeetingLayout, toggleMeetingPin,
  type InCallState, type MeetingSignal, type ReactionEmoji,
} from './signals.ts'

/** Hands are told in their order, so that whoever comes late sees the same queue as everybody else. */
const TURN_MS = 150
const LAST_TURN_MS = 1500
/** For so long a line may have been gone before anybody noticed, and was then looked for. */
const DOUBT_MS = 180_000

export type InCallWorld = {
  /** To everybody, or to one person. Answers whether it was sent. */
  publish(bytes: Uint8Array, to?: string): Promise<boolean>
  me(): Sender
  /** The identity of the host. */
  host(): string
  onAskedToMute(): void
  clock?: Clock
}

export type TranscribedSegment = { id: string; text: string; final: boolean }

export type InCall = StoreApi<InCallState & { captions: Captions }> & {
  onFrame(bytes: Uint8Array, from: Sender): void
  onTranscription(segments: readonly TranscribedSegment[], speaker: Sender): void
  onParticipantLeft(identity: string): void
  /** Call it whenever the others see me come. */
  greet(): void
  prune(now: number): void
  setChatOpen(open: boolean): void
  /** These answer whether it was sent. What wasn't doesn't stay on my own screen. */
  sendChat(text: string): Promise<boolean>
  react(emoji: ReactionEmoji): Promise<boolean>
  toggleHand(): Promise<boolean>
  askToMute(identity: string): Promise<boolean>
  /** Puts somebody on the stage, or takes them away; '' shows everybody alike. */
  togglePin(identity: string): void
}

/** Chat, hands, reactions and captions of one meeting, as long as somebody is in it. */
export function createInCall({ publish, me, host, onAskedToMute, clock = systemClock }: InCallWorld): InCall {
  const store = createStore<InCallState & { captions: Captions }>()(() => ({ ...initialInCallState, captions: [] }))
  let chatOpen = false
  let handRaised = false
  let handChanges = 0
  let hasGreeted = false
  /** When the others saw me come again. */
  let returnedAt = 0
  /** Since when I have known each of the others. */
  const known = new Map<string, number>()

  const change = (next: (state: InCallState) => InCallState) => store.setState(state => next(state))
  const send = (signal: MeetingSignal) => publish(encodeMeetingSignal(signal))
  const reduce = (signal: MeetingSignal, { identity, name }: Sender, mine: boolean) =>
    change(state =>
      applyMeetingSignal(state, { signal, identity, name, mine, at: clock.now(), chatOpen: mine || chatOpen }))
  const sendAsMine = (signal: MeetingSignal) => {
    const sending = send(signal)
    reduce(signal, me(), true)
    return sending
  }

  /**
   * Tells one of the others once more what I wrote shortly before I came again: the line may have been gone already. Whoever
   * has read it knows it by its id, and for those who came later it was never meant.
   */
  function repeatTo(identity: string): void {
    const since = Math.max(known.get(identity) ?? Infinity, clock.now() - DOUBT_MS)
    for (const { at, key, mine, senderIdentity, text } of store.getState().chat) {
      if (!mine || at < since || at >= returnedAt) continue
      void publish(encodeMeetingSignal({ t: 'chat', id: key.slice(senderIdentity.length + 1), text }), identity)
    }
  }

  return {
    ...store,

    onFrame(bytes, from) {
      const signal = decodeMeetingSignal(bytes)
      if (!signal) return
      const mine = from.identity === me().identity
      const isFromHost = from.identity === host()
      if (signal.t === 'mute' && !mine && isFromHost) onAskedToMute()
      // Nobody else can say whether the meeting is being recorded.
      if (signal.t === 'rec' && !isFromHost) return
      reduce(signal, from, mine)
      if (mine) return
      if (!known.has(from.identity)) known.set(from.identity, clock.now())
      // This client never records.
      const replies = helloReplies(signal, { handRaised, recording: false, isHost: false })
      if (replies.length === 0) return
      const turn = Math.max(0, store.getState().hands.indexOf(me().identity))
      clock.setTimeout(() => replies.forEach(send), Math.min(turn * TURN_MS, LAST_TURN_MS))
      // Their line may have been gone together with mine.
      repeatTo(from.identity)
    },

    onTranscription(segments, { identity, name }) {
      store.setState(({ captions }) => ({
        captions: segments.reduce<Captions>(
          (all, { id, text, final }) =>
            upsertCaptionSegment(all, {
              id, text, final, speakerIdentity: identity, speakerName: name, at: clock.now(),
            }),
          captions,
        ),
      }))
    },

    onParticipantLeft: identity => change(state => dropParticipant(state, identity)),

    greet() {
      if (hasGreeted) returnedAt = clock.now()
      hasGreeted = true
      void send({ t: 'hello' })
      for (const identity of known.keys()) repeatTo(identity)
      // A hand that went up before I had a seat stands there without an identity.
      change(state => ({
        ...state,
        hands: state.hands.flatMap(hand => hand || (handRaised ? me().identity : [])),
      }))
      if (!handRaised) return
      // The others have seen it go with me. It comes back last, for them and for me.
      clock.setTimeout(() => {
        if (!handRaised) return
        change(state => ({ ...state, hands: state.hands.filter(hand => hand !== me().identity) }))
        void sendAsMine({ t: 'hand', up: true })
      }, LAST_TURN_MS + TURN_MS)
    },

    prune: now => change(state => pruneReactions(state, now)),
    setChatOpen(open) {
      chatOpen = open
      if (open) change(clearMeetingUnread)
    },
    async sendChat(text) {
      const trimmed = text.trim()
      if (!trimmed) return true
      const sending = sendAsMine({ t: 'chat', id: newSignalId(), text: trimmed })
      const mine = store.getState().chat.at(-1)?.key
      const isSent = await sending
      if (!isSent) change(state => ({ ...state, chat: state.chat.filter(({ key }) => key !== mine) }))
      return isSent
    },
    async react(emoji) {
      const sending = sendAsMine({ t: 'react', emoji })
      const mine = store.getState().reactions.at(-1)?.key
      const isSent = await sending
      if (!isSent) change(state => ({ ...state, reactions: state.reactions.filter(({ key }) => key !== mine) }))
      return isSent
    },
    async toggleHand() {
      const up = !handRaised
      const isToBeTold = !hasGreeted
      const mine = ++handChanges
      handRaised = up
      const isSent = await sendAsMine({ t: 'hand', up })
      // At first the greeting tells of my hand. Later the newest press decides.
      if (isSent || isToBeTold || mine !== handChanges) return true
      handRaised = !up
      reduce({ t: 'hand', up: !up }, me(), true)
      return false
    },
    askToMute: async identity =>
      identity === me().identity || publish(encodeMeetingSignal({ t: 'mute' }), identity),
    togglePin: identity =>
      change(state => (identity ? toggleMeetingPin(state, identity) : setMeetingLayout(state, 'grid'))),
  }
}

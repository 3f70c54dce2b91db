/** What people in a meeting tell each other beside sound and pictures. It lives in the meeting alone. */
import { isRecord } from '../values.ts'

export const meetingTopic = 'mote'
export const meetingChatMaxChars = 2000
export const meetingReactionEmoji = ['👍', '👏', '🎉', '😂', '😮', '❤️', '🤔'] as const
export const reactionLifetimeMs = 4000
const KEPT_LINES = 200

export type ReactionEmoji = (typeof meetingReactionEmoji)[number]

/**
 * Names no sender: who sent it and when comes beside it, in `ReceivedSignal`.
 */
export type MeetingSignal =
  /** Somebody has come; the others answer with their hands. */
  | { t: 'hello' }
  | { t: 'chat'; id: string; text: string }
  | { t: 'react'; emoji: ReactionEmoji }
  | { t: 'hand'; up: boolean }
  /** The host records, or has stopped. */
  | { t: 'rec'; on: boolean }
  /** The host asks one person to turn the microphone off. */
  | { t: 'mute' }

export type MeetingChatLine = {
  key: string
  senderIdentity: string
  senderName: string
  mine: boolean
  text: string
  at: number
}
export type MeetingReaction = { key: string; identity: string; name: string; emoji: ReactionEmoji; at: number }
export type MeetingLayout = 'grid' | 'spotlight'

export type InCallState = {
  chat: readonly MeetingChatLine[]
  /** In the order in which they went up. */
  hands: readonly string[]
  reactions: readonly MeetingReaction[]
  recording: boolean
  /** Chat lines that came while the chat was closed. */
  unread: number
  layout: MeetingLayout
  pinned: string | null
}

export const initialInCallState: InCallState = {
  chat: [], hands: [], reactions: [], recording: false, unread: 0, layout: 'grid', pinned: null,
}

export const encodeMeetingSignal = (signal: MeetingSignal): Uint8Array => new TextEncoder().encode(JSON.stringify(signal))

/** Null for whatever isn't a signal. */
export function decodeMeetingSignal(bytes: Uint8Array): MeetingSignal | null {
  let value: unknown
  try {
    value = JSON.parse(new TextDecoder().decode(bytes))
  } catch {
    return null
  }
  // From here each signal is built anew from checked fields, so whatever else the sender put in is
  // dropped.
  if (!isRecord(value)) return null
  const { t, id, text, emoji, up, on } = value
  switch (t) {
    case 'chat': {
      if (typeof id !== 'string' || !id || typeof text !== 'string') return null
      // Cut first, then checked for blankness: 2000 spaces followed by a word leave only spaces,
      // and the line is refused.
      const cut = text.slice(0, meetingChatMaxChars)
      return cut.trim() ? { t, id, text: cut } : null
    }
    case 'react': {
      const known = meetingReactionEmoji.find(one => one === emoji)
      return known ? { t, emoji: known } : null
    }
    case 'hand':
      return typeof up === 'boolean' ? { t, up } : null
    case 'rec':
      return typeof on === 'boolean' ? { t, on } : null
    case 'hello':
    case 'mute':
      return { t }
    default:
      return null
  }
}

export type ReceivedSignal = {
  signal: MeetingSignal
  identity: string
  name: string
  mine: boolean
  at: number
  chatOpen: boolean
}

/** The state after a signal; the same one when nothing changes. */
export function applyMeetingSignal(state: InCallState, received: ReceivedSignal): InCallState {
  const { signal, identity, name, mine, at, chatOpen } = received
  switch (signal.t) {
    case 'chat': {
      // The sender is part of the key, so two people may use the same id. A line delivered twice
      // is neither shown nor counted as unread again.
      const key = `${identity}:${signal.id}`
      if (state.chat.some(line => line.key === key)) return state
      const line = { key, senderIdentity: identity, senderName: name, mine, text: signal.text, at }
      // The 201st line pushes out the oldest. `unread` isn't lowered by that, and can exceed the
      // number of lines kept.
      return {
        ...state,
        chat: [...state.chat, line].slice(-KEPT_LINES),
        unread: state.unread + (mine || chatOpen ? 0 : 1),
      }
    }
    case 'react': {
      const { emoji } = signal
      // With the time in the key, the same emoji from one person counts again a moment later, but
      // not twice within one millisecond.
      const key = `${identity}:${at}:${emoji}`
      if (state.reactions.some(reaction => reaction.key === key)) return state
      return { ...state, reactions: [...state.reactions, { key, identity, name, emoji, at }] }
    }
    case 'hand': {
      // Hands are sent again at each `hello`. Leaving the state alone keeps a raised hand at its
      // place in the order instead of moving it to the end.
      if (signal.up === state.hands.includes(identity)) return state
      const others = state.hands.filter(hand => hand !== identity)
      return { ...state, hands: signal.up ? [...others, identity] : others }
    }
    case 'rec':
      return signal.on === state.recording ? state : { ...state, recording: signal.on }
    // Neither changes what is kept here. The answers to a `hello` come from `helloReplies`.
    case 'hello':
    case 'mute':
      return state
  }
}

export function helloReplies(
  signal: MeetingSignal,
  { handRaised, recording, isHost }: { handRaised: boolean; recording: boolean; isHost: boolean },
): MeetingSignal[] {
  if (signal.t !== 'hello') return []
  // A lowered hand is sent too, which corrects a receiver who still has it up. Recording is told
  // only when on, and only by the host, since a newcomer starts with it off.
  return [{ t: 'hand', up: handRaised }, ...(isHost && recording ? [{ t: 'rec', on: true } as const] : [])]
}

export function pruneReactions(state: InCallState, now: number, lifetime = reactionLifetimeMs): InCallState {
  // With the usual lifetime, a reaction 3999 ms old stays and one of 4000 ms goes. When none goes,
  // the same state is returned.
  const reactions = state.reactions.filter(({ at }) => now - at < lifetime)
  return reactions.length === state.reactions.length ? state : { ...state, reactions }
}

/**
 * Lines and reactions of whoever left stay. The layout stays as well, so `spotlight` can be left
 * with nobody pinned.
 */
export function dropParticipant(state: InCallState, identity: string): InCallState {
  if (!state.hands.includes(identity) && state.pinned !== identity) return state
  return {
    ...state,
    hands: state.hands.filter(hand => hand !== identity),
    pinned: state.pinned === identity ? null : state.pinned,
  }
}

export const clearMeetingUnread = (state: InCallState): InCallState =>
  state.unread === 0 ? state : { ...state, unread: 0 }

/**
 * Pin and layout change together: pinning somebody else moves the spotlight, and unpinning goes
 * back to the grid.
 */
export const toggleMeetingPin = (state: InCallState, identity: string): InCallState =>
  state.pinned === identity
    ? { ...state, pinned: null, layout: 'grid' }
    : { ...state, pinned: identity, layout: 'spotlight' }

export function setMeetingLayout(state: InCallState, layout: MeetingLayout): InCallState {
  if (state.layout === layout) return state
  // The grid has no pin, so choosing it forgets the pinned person; going back to `spotlight`
  // doesn't restore them.
  return { ...state, layout, pinned: layout === 'grid' ? null : state.pinned }
}

/**
 * Tells apart ids made within the same millisecond. It starts at zero whenever the module is
 * loaded, and the time in front separates those runs.
 */
let signals = 0
export const newSignalId = () => `${Date.now().toString(36)}-${(++signals).toString(36)}`

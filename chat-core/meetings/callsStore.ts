import { createStore, type StoreApi } from 'zustand/vanilla'
import type { RingRecord } from '../api/calls.ts'
import { clientForSession, type ApiClient } from '../api/client.ts'
import type { MeetingJoin } from '../api/meetings.ts'
import type { ConversationRef, Session } from '../api/types.ts'
import type { WriteAs } from '../chat/writing.ts'
import { systemClock, type Clock } from '../clock.ts'
import type { MeetingAccount } from './account.ts'
import type { CallKind } from './flows.ts'
import { createIncomingCalls } from './incomingCalls.ts'
import { createOutgoingCall } from './outgoingCall.ts'
import { defaultRingSeconds, type IncomingCall, type OutgoingCall } from './rings.ts'

type CallsFields = {
  /** What rings for any of the person's accounts, the newest first. */
  incoming: IncomingCall[]
  /** How long a call rings. */
  ringSeconds: number
  outgoing: OutgoingCall | null
  /** Where a call or a meeting is being started: its button waits. */
  starting: { ref: ConversationRef; kind: CallKind } | null
  /** The call that is being answered, until the person is in it or reads why not. */
  answering: { call: IncomingCall; kind: CallKind } | null
  /** What went wrong with a call or a meeting, for the person. */
  error: string | null
}

export type IncomingActions = {
  /** Follows the calls of these accounts until the answered function is called. */
  watch(accounts: readonly Session[], options?: { isHidden?: () => boolean }): () => void
  refreshIncoming(): Promise<void>
  /** Tells the caller, and opens the account that is called. Joining the room is left to the one who asked. */
  answer(call: IncomingCall): Promise<{ ok: true } | { ok: false; reason: string }>
  decline(call: IncomingCall): Promise<void>
}

export type OutgoingActions = {
  /**
   * Rings everybody else in a conversation, and answers the call with my seat in it. Rejects with a text for the person.
   * Where `goesOn` answers false by then, nobody is rung any more, and there is no seat.
   */
  place(
    ref: ConversationRef,
    options?: { withVideo?: boolean; goesOn?: () => boolean },
  ): Promise<{ call: OutgoingCall; join: MeetingJoin | null }>
  /** Answers false when the server can't be asked. */
  pollOutgoing(): Promise<boolean>
  /** Rings those again who didn't answer. */
  ringAgain(): Promise<void>
  /**
   * Rings more people into a meeting. Rejects with a text for the person. Where `goesOn` answers false by then, nobody is
   * rung into that meeting any more.
   */
  invite(
    meeting: { code: string; company: string; title?: string | null },
    emails: readonly string[],
    options?: { withVideo?: boolean; goesOn?: () => boolean },
  ): Promise<RingRecord[]>
  /**
   * Shows how the rings go that were made elsewhere for this meeting. While `goesOn` answers true, new ones are looked for
   * too.
   */
  follow(
    meeting: { code: string; company: string; title?: string | null },
    withVideo: boolean,
    goesOn?: () => boolean,
  ): void
  /**
   * Whether I have to go back to the room of my own call, now that I am in that of `theirs`: two who ring each other and
   * both answer change places. Answers false once `goesOn` does.
   */
  isAwaitedIn(mine: OutgoingCall, theirs: IncomingCall, goesOn: () => boolean): Promise<boolean>
  hangUp(): Promise<void>
  clearOutgoing(): void
}

export type CallsState = CallsFields & IncomingActions & OutgoingActions & {
  /** The time on the server's clock, which says until when it rings. */
  now(): number
  clearError(): void
}
export type CallsStore = StoreApi<CallsState>

export type SetCalls = (change: Partial<CallsFields> | ((state: CallsState) => Partial<CallsFields>)) => void
export type GetCalls = () => CallsState
export type CallsCore = {
  account: MeetingAccount
  clock: Clock
  writeAs: WriteAs
  /** A call may belong to an account that isn't open; a refused login of it ends nothing here. */
  clientFor(session: Session): ApiClient
}

/** All calls that this window knows of: those that ring for the person, and the one that they placed. */
export function createCallsStore(
  account: MeetingAccount,
  { writeAs, clock = systemClock }: { writeAs: WriteAs; clock?: Clock },
): CallsStore {
  const clientFor = (session: Session) => clientForSession(session, account.getState().client)
  const core: CallsCore = { account, clock, writeAs, clientFor }
  return createStore<CallsState>()((set, get) => ({
    incoming: [],
    ringSeconds: defaultRingSeconds,
    outgoing: null,
    starting: null,
    answering: null,
    error: null,
    now: () => account.getState().client.world.serverClock.at(clock.now()),
    ...createIncomingCalls(set, get, core),
    ...createOutgoingCall(set, get, core),
    clearError: () => set({ error: null }),
  }))
}

/*
 * Holds at most one outgoing call in the store and follows its rings by asking the server again
 * and again. Placing a call, inviting into an unknown room and following one go through `show`,
 * which cancels a different call that still rings, stores the new one and starts the polling. Each
 * answer replaces the stored rings and may set off the notice of a missed call. A request can
 * outlast its call, so answers about a known call are merged only while its code is still stored.
 * `place` and `invite` reject with a text for the person, whereas `ringAgain` puts its text in the
 * store.
 */
import {
  cancelCall, createCall, fetchCall, ringCallees, type NewCall, type PlacedCall, type RingRecord,
} from '../api/calls.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { parseRef } from '../api/refs.ts'
import { getConversation } from '../api/teamChat.ts'
import type { Conversation, Session } from '../api/types.ts'
import { sameAccount } from '../chat/accountChange.ts'
import { DIRECT, findRow } from '../chat/rows.ts'
import { sleep } from '../clock.ts'
import { keepSame } from '../values.ts'
import type { CallsCore, GetCalls, OutgoingActions, SetCalls } from './callsStore.ts'
import { createMissedCallNotice } from './missedCall.ts'
import { noSharedCompanyText, refusalText } from './refusals.ts'
import {
  anyRingAnswered, anyRinging, isMeetingPlace, isOutgoingRinging, missedCallees, mostCallees, ringOf, ringsUntil,
  sharedCompany, type OutgoingCall,
} from './rings.ts'

const POLL_MS = 2_000
const LONGEST_PAUSE_MS = 30_000
/** A ring whose time is over has an end on the server a moment later. */
const GRACE_MS = 5_000
/** How often, and after which pause, two who have changed rooms look for each other. */
const LOOKS = 15
const LOOK_MS = 1_000

/** The call that this window has placed, and how it goes with those who are rung. */
export function createOutgoingCall(set: SetCalls, get: GetCalls, core: CallsCore): OutgoingActions {
  const { account, clientFor, clock, writeAs } = core
  const tellOfMissedCall = createMissedCallNotice({ clock, writeAs })
  let timer: unknown
  let pollRun = 0
  /** Whether people may be rung into it elsewhere at any time. */
  let isFollowed = () => false

  const isStill = (code: string) => get().outgoing?.code === code
  // `next` gets the call as it is in the store at that moment, not a copy from before a request.
  // Once another code is there, or none, nothing is written.
  const change = (code: string, next: (call: OutgoingCall) => Partial<OutgoingCall>) =>
    set(({ outgoing }) =>
      (outgoing?.code === code ? { outgoing: keepSame(outgoing, { ...outgoing, ...next(outgoing) }) } : {}))

  // A failed request is swallowed, so callers may leave it unawaited. It takes three fields rather
  // than a whole call because `invite` may have to cancel a room that isn't in the store.
  const cancel = ({ account: caller, company, code }: Pick<OutgoingCall, 'account' | 'company' | 'code'>) =>
    // It rings until its time is over, then.
    cancelCall(clientFor(caller), company, code).catch(() => undefined)

  // Clearing the timer doesn't reach a tick that is waiting for its answer. Raising `pollRun`
  // does: that tick finds a different number afterwards and sets no new timer.
  function stopPolling(): void {
    clock.clearTimeout(timer)
    pollRun += 1
  }

  /** Asks how the rings go for as long as one of them rings, or may do so again. */
  function startPolling(): void {
    stopPolling()
    const run = pollRun
    // The end for rings that have no readable one of their own. With 45 ring seconds and the
    // grace, such a ring is asked about for 50 seconds.
    const deadline = get().now() + Math.max(1, get().ringSeconds) * 1000
    let failures = 0
    const tick = async () => {
      const isAnswered = await pollOutgoing()
      if (run !== pollRun) return
      const { outgoing } = get()
      // The grace lets a last poll fetch how the ring ended. Without it the ring could stay
      // `ringing` here, and `nobodyAnswered` would never hold.
      const isLive = outgoing && !outgoing.over && (isFollowed() || outgoing.rings.some(ring =>
        ring.state === 'ringing' && get().now() < (ringsUntil(ring) ?? deadline) + GRACE_MS))
      if (!isLive) return
      failures = isAnswered ? 0 : Math.min(failures + 1, 4)
      // After one failure the pause is 4 seconds, then 8, then 16; the fourth would give 32 and is
      // held at 30. One answer brings it back to 2.
      timer = clock.setTimeout(tick, Math.min(POLL_MS * 2 ** failures, LONGEST_PAUSE_MS))
    }
    timer = clock.setTimeout(tick, POLL_MS)
  }

  // Tells whether polling may keep its usual pace, not whether anything changed. Only a failed
  // request gives false, and the rings then stay as they were.
  async function pollOutgoing(): Promise<boolean> {
    const { outgoing: call } = get()
    if (!call || call.over) return true
    const { code, company } = call
    const answer = await fetchCall(clientFor(call.account), company, code).catch(() => null)
    if (!answer) return false
    // After hanging up, an answer from before would let it ring on here.
    if (!isStill(code) || get().outgoing?.over) return true
    // The default applies only while `answeredAt` is undefined, so later polls keep the first
    // time. `isMutual` compares with that time.
    change(code, ({ answeredAt = anyRingAnswered(answer.rings) ? get().now() : undefined }) =>
      ({ rings: answer.rings, over: answer.isOver, answeredAt }))
    // Nothing is awaited since the check of the code, so there is still a call here. This runs at
    // each answer; the notice itself sees to it that a code is told of once.
    tellOfMissedCall(get().outgoing!)
    return true
  }

  /** Nobody shall answer into a room that was left for another one. */
  function show(call: OutgoingCall, ringSeconds = 0): void {
    const { outgoing: before } = get()
    if (before && before.code !== call.code && isOutgoingRinging(before, get().now())) void cancel(before)
    // The earlier `goesOn` belonged to the earlier call. `follow` must therefore set its own after
    // `show`, not before.
    isFollowed = () => false
    // Zero ring seconds leave the stored number untouched.
    set({ outgoing: call, ...(ringSeconds && { ringSeconds }) })
    startPolling()
  }

  /** The rings of some people in place of their earlier ones. */
  const withRings = (rings: readonly RingRecord[], fresh: readonly RingRecord[]) => {
    // Somebody rung anew must not appear twice. If A missed and B answered, a fresh ring for A
    // gives B answered, A ringing.
    const emails = fresh.map(ring => ring.callee_email.toLowerCase())
    return [...rings.filter(ring => !emails.includes(ring.callee_email.toLowerCase())), ...fresh]
  }

  async function findShared(callees: string[], { anew = false } = {}): Promise<string> {
    // When loading fails, the directory already held is used. The state is read only after this
    // wait, to see what was loaded.
    if (anew) await account.getState().loadDirectory({ force: true }).catch(() => undefined)
    const { companies, company, directory } = account.getState()
    return sharedCompany(directory, callees, company, companies.map(one => one.slug))
  }

  /** A direct conversation belongs to no company, but people are rung in one. */
  async function callOutsideCompanies(session: Session, call: NewCall): Promise<PlacedCall> {
    const { company: open } = account.getState()
    // The directory is loaded anew here only when neither a shared nor an open company is known.
    // The open one may be wrong for these people; the refusal below deals with that.
    const company = (await findShared(call.callees)) || open || (await findShared(call.callees, { anew: true }))
    if (!company) throw new Error(noSharedCompanyText)
    try {
      return await createCall(clientFor(session), company, call)
    } catch (error) {
      if (!(error instanceof Error) || error.message !== 'not_in_company') throw error
      const other = await findShared(call.callees, { anew: true })
      // The same company would only be refused again, so the first error goes on to the caller,
      // where `refusalText` has words for it.
      if (!other || other === company) throw error
      return createCall(clientFor(session), other, call)
    }
  }

  async function calleesIn(row: Conversation, session: Session): Promise<string[]> {
    const known = row.participants?.length
      ? row.participants
      : (await getConversation(clientFor(session), row.conversation_id)).conversation?.participants
    // Guests are from elsewhere, and nobody can be rung outside the company.
    const present = (known ?? []).filter(member => !member.left_at && member.role !== 'guest')
      .map(member => member.member_email)
    const callees = othersIn(present, session)
    if (callees.length === 0) throw new Error('Ingen å ringe i samtalen')
    return callees
  }

  return {
    async place(ref, { withVideo = true, goesOn = () => true } = {}) {
      const { company: openCompany, conversations, session } = account.getState()
      if (!session) throw new Error('Logg inn for å ringe')
      const row = findRow(conversations, ref)
      if (!row) throw new Error('Samtalen er ikke tilgjengelig')
      // Taken before the first wait, so that a change of account during any of the requests is
      // noticed.
      const isCurrent = sameAccount(account.getState)
      const callees = await calleesIn(row, session)
      const company = row.company_slug || parseRef(ref).company || openCompany
      const title = row.display_title || row.title || 'Samtale'
      const wanted: NewCall = { callees, withVideo, title, conversation: ref }
      set({ error: null })
      let placed: PlacedCall
      try {
        placed = company === DIRECT
          ? await callOutsideCompanies(session, wanted)
          : await createCall(clientFor(session), company, wanted)
      } catch (error) {
        throw new Error(refusalText(error, 'Kunne ikke ringe'), { cause: error })
      }
      const { join, rings, ringSeconds } = placed
      const call: OutgoingCall = {
        code: join.room.join_code, company: join.company, account: session, title, callees, withVideo, conversationId: ref,
        rings, over: false,
      }
      // By now the server has the call, so giving up here means cancelling it too. With the
      // account unchanged the caller gets the call without a `join`; otherwise it rejects.
      if (!isCurrent() || !goesOn()) {
        void cancel(call)
        if (isCurrent()) return { call, join: null }
        throw new Error('Anropet er avsluttet.')
      }
      show(call, ringSeconds)
      return { call, join }
    },

    pollOutgoing,

    async ringAgain() {
      const { outgoing: call } = get()
      const callees = missedCallees(call?.rings ?? [])
      if (!call || callees.length === 0) return
      const { code, company, withVideo } = call
      set({ error: null })
      try {
        const fresh = await ringCallees(clientFor(call.account), company, code, callees, withVideo)
        // A call that was hung up opens again: while `over` is true, `pollOutgoing` wouldn't ask
        // the server at all.
        change(code, ({ rings }) => ({ over: false, rings: withRings(rings, fresh) }))
      } catch (error) {
        set({ error: refusalText(error, 'Kunne ikke ringe igjen') })
      }
      // Without an answer it may ring all the same.
      if (isStill(code)) startPolling()
    },

    async invite({ code, company, title }, emails, { withVideo, goesOn = () => true } = {}) {
      const { session } = account.getState()
      if (!session) throw new Error('Logg inn for å ringe')
      const callees = othersIn(emails, session)
      if (callees.length === 0) throw new Error('Velg noen å ringe')
      const isCurrent = sameAccount(account.getState)
      const video = withVideo ?? get().outgoing?.withVideo ?? true
      set({ error: null })
      let fresh: RingRecord[]
      try {
        fresh = await ringCallees(clientFor(session), company, code, callees, video)
      } catch (error) {
        throw new Error(refusalText(error, 'Kunne ikke ringe'), { cause: error })
      }
      if (!goesOn()) {
        void cancel({ account: session, company, code })
        return fresh
      }
      // The people have been rung, but the call isn't shown under an account that didn't ring
      // them.
      if (!isCurrent()) return fresh
      const { outgoing: known } = get()
      if (known?.code === code) {
        // Both lists are in lower case, so the set keeps each person once. Polling starts again
        // because it may have ended, and the new rings need a new deadline.
        change(code, call => ({
          over: false,
          callees: [...new Set([...call.callees, ...callees])],
          rings: withRings(call.rings, fresh),
        }))
        startPolling()
      } else {
        // Without a `conversationId`, no conversation is told if nobody answers.
        show({
          code, company, account: session, title: title || 'Samtale', callees, withVideo: video, rings: fresh, over: false,
        })
      }
      return fresh
    },

    follow({ code, company, title }, withVideo, goesOn) {
      const { session } = account.getState()
      if (!session) return
      const { outgoing } = get()
      // A known call that isn't over keeps its rings and callees. Otherwise an empty one is
      // stored, and the polls fill in its rings.
      if (outgoing?.code !== code || outgoing.over) {
        show({
          code, company, account: session, title: title || 'Samtale', callees: [], withVideo, rings: [], over: false,
        })
      }
      if (goesOn) isFollowed = goesOn
      startPolling()
      // The timer first fires after 2 seconds; this asks at once.
      void pollOutgoing()
    },

    // True when the two should meet in my room. It is false when the other one neither answered
    // nor rings in mine, when theirs is the place, when `goesOn` ends it, or after 15 looks
    // without a decision.
    async isAwaitedIn(mine, theirs, goesOn) {
      const look = ({ account: one, company, code }: Pick<OutgoingCall, 'account' | 'company' | 'code'>) =>
        fetchCall(clientFor(one), company, code)
      for (let looks = 0; looks < LOOKS && goesOn(); looks += 1) {
        if (looks > 0) await sleep(clock, LOOK_MS)
        const [here, there] = await Promise.all([
          look(mine).catch(() => null),
          look(theirs).catch((error: unknown) => (isRefused(error) ? { rings: undefined } : null)),
        ])
        if (!here || !there) continue
        // Where only the caller may know how a call goes, the codes alone decide.
        const { rings = here.rings } = there
        // Any other state, or no ring at all, means that the other one isn't coming into my room.
        const state = ringOf(here.rings, theirs.caller_email)?.state
        if (state !== 'answered' && state !== 'ringing') return false
        // While it still rings, somebody may answer, and the two would decide differently.
        if (anyRinging(here.rings)) await cancel(mine)
        else if (!anyRinging(rings)) {
          // Both rooms have stopped ringing, so the counts stand. Two answered in mine against one
          // in theirs gives true; with equal counts the lower code wins.
          return goesOn() && isMeetingPlace({ ...mine, rings: here.rings }, { ...theirs, rings })
        }
      }
      return false
    },

    async hangUp() {
      stopPolling()
      const { outgoing: call } = get()
      if (!call) return
      await cancel(call)
      // Polling has stopped, so the rings are marked here. As `cancelled` they count among those
      // whom `ringAgain` rings. If another call was stored during the wait, it stays untouched.
      change(call.code, ({ rings }) => ({
        over: true,
        rings: anyRinging(rings)
          ? rings.map(ring => (ring.state === 'ringing' ? { ...ring, state: 'cancelled' as const } : ring))
          : rings,
      }))
    },

    // Only forgets the call here; the server isn't told to stop ringing.
    clearOutgoing() {
      stopPolling()
      set({ outgoing: null })
    },
  }
}

const isRefused = (error: unknown) => error instanceof ZeltoHttpError && [403, 404].includes(error.status)

/** Who can be rung: everybody once, in lower case, and not myself. */
function othersIn(emails: readonly string[], { me }: Session): string[] {
  const others = new Set(emails.map(email => email.trim().toLowerCase()).filter(Boolean))
  others.delete(me.toLowerCase())
  // Counted after duplicates and myself are gone: nine addresses with my own among them still
  // pass.
  if (others.size > mostCallees) throw new Error(`En samtale kan ringe høyst ${mostCallees} personer`)
  return [...others]
}

/** Who is being rung and how it went: decisions about calls, without a server. */
import type { CallRow, RingRecord, RingState } from '../api/calls.ts'
import type { ConversationRef, DirectoryMember, Session } from '../api/types.ts'
import { accountId } from '../../common/account.ts'

/** A call that rings for one of my accounts. Every request about it goes out as that account. */
export type IncomingCall = CallRow & { account: Session }

/** The call that was placed from this window, or into which more people were rung. */
export type OutgoingCall = {
  code: string
  company: string
  account: Session
  title: string
  /** In lower case. */
  callees: string[]
  withVideo: boolean
  /** Where it was placed from, and where people read that nobody answered. */
  conversationId?: ConversationRef
  rings: RingRecord[]
  /** When we first heard that somebody has answered. */
  answeredAt?: number
  /** Its room is closed, or it was hung up. */
  over: boolean
}

export const mostCallees = 8
export const defaultRingSeconds = 45

const stateTexts: Readonly<Record<RingState, string>> = {
  ringing: 'ringer…',
  answered: 'svarte',
  declined: 'avslo',
  missed: 'ingen svar',
  cancelled: 'avbrutt',
}
export const ringStateText = (state: string): string =>
  Object.hasOwn(stateTexts, state) ? stateTexts[state as RingState] : state

type Rings = readonly Pick<RingRecord, 'state'>[]

export const anyRinging = (rings: Rings) => rings.some(ring => ring.state === 'ringing')
export const anyRingAnswered = (rings: Rings) => rings.some(ring => ring.state === 'answered')
export const nobodyAnswered = (rings: Rings) => rings.length > 0 && !anyRinging(rings) && !anyRingAnswered(rings)

const MISSED: readonly RingState[] = ['missed', 'declined', 'cancelled']
export const missedCallees = (rings: readonly RingRecord[]) =>
  rings.filter(({ state }) => MISSED.includes(state)).map(ring => ring.callee_email)

type Deadline = { rings_until?: string | null }

/** When it stops ringing; null when nobody knows. */
export function ringsUntil({ rings_until: until }: Deadline): number | null {
  const time = Date.parse(until ?? '')
  return Number.isNaN(time) ? null : time
}

export function ringSecondsLeft(ring: Deadline, now: number): number | null {
  const until = ringsUntil(ring)
  return until === null ? null : Math.max(0, Math.ceil((until - now) / 1000))
}

/** Whether it rings at the other end, and nobody has answered yet. */
export function isOutgoingRinging(call: OutgoingCall | null, now: number): boolean {
  if (!call || call.over || anyRingAnswered(call.rings)) return false
  return call.rings.some(ring => ring.state === 'ringing' && ringSecondsLeft(ring, now) !== 0)
}

export const ringOf = (rings: readonly RingRecord[], email: string) =>
  rings.find(ring => ring.callee_email.toLowerCase() === email.toLowerCase())

/** Whether two ring each other: each waits in a room of their own. Whoever has been with me and calls back doesn't count. */
export function isMutual(mine: OutgoingCall | null, { account, caller_email: them, created_at: start }: IncomingCall) {
  if (!mine || mine.over || accountId(mine.account) !== accountId(account) || !ringOf(mine.rings, them)) return false
  return mine.answeredAt === undefined || Date.parse(start ?? '') < mine.answeredAt
}

type Place = { code: string; rings: Rings }

/** Two who rang each other have changed rooms: whether they meet in mine. The other one decides the same of theirs. */
export function isMeetingPlace(mine: Place, theirs: Place): boolean {
  const countOf = ({ rings }: Place) => rings.filter(ring => ring.state === 'answered').length
  // Where others have come, somebody would be left alone.
  return countOf(mine) === countOf(theirs) ? mine.code < theirs.code : countOf(mine) > countOf(theirs)
}

/** Calls that were answered or declined in this window, with the ring time for which that holds. */
export type SettledCalls = ReadonlyMap<string, number>

/** The calls to show. One that was settled comes back when it rings anew. */
export const unsettledCalls = <Call extends CallRow>(calls: readonly Call[], settled: SettledCalls, now: number) =>
  calls.filter(call => {
    const until = ringsUntil(call)
    const settledUntil = settled.get(call.code)
    if (settledUntil !== undefined && (until === null || until <= settledUntil)) return false
    return until === null || until > now
  })

/** The company in which all of them can be rung; the open one first, then in the order of my own. */
export function sharedCompany(
  directory: readonly DirectoryMember[],
  callees: readonly string[],
  current: string,
  mine: readonly string[],
): string {
  const companiesOf = (callee: string) =>
    directory
      .filter(({ email, company_slug: slug }) => slug && email.toLowerCase() === callee.toLowerCase())
      .map(member => member.company_slug!)
  const [first = [], ...others] = callees.map(companiesOf)
  const shared = first.filter(slug => others.every(slugs => slugs.includes(slug)))
  if (shared.includes(current)) return current
  return mine.find(slug => shared.includes(slug)) ?? shared.toSorted()[0] ?? ''
}

/** Of which devices a person hears. Whoever was known before is no stranger; somebody's very first device isn't new. */
import type { Message } from '../api/types.ts'
import type { Account } from './account.ts'
import type { PeerDevice } from './directory.ts'
import { addEvents, personKey, type KeyRing, type SecurityEvent } from './keyRing.ts'
import type { PeerSession } from './sessionStart.ts'

/** Those among the newly listed devices that somebody has to hear of, before they take the place of the known ones. */
export function newsAmong(
  { me, ring }: Account,
  person: string,
  { added, listed }: { added: PeerDevice[]; listed: ReadonlyMap<string, PeerDevice> },
): PeerDevice[] {
  const untold = added.filter(({ deviceId }) => !isTold(lastEvent(ring, person, deviceId)))
  if (wasListed(me, ring, person)) return untold
  // The first list is taken on trust, unless a device that has written isn't in it.
  const writers = writersOf(ring, person)
  return writers.every(id => listed.has(id)) ? [] : untold.filter(({ deviceId }) => !writers.includes(deviceId))
}

/**
 * Tells of a device that has written without standing in the directory's last list. `sessions` are those that were
 * there with it before.
 */
export function noteWriter(
  account: Account,
  { from, message, sender, sessions }: { from: string; message: Message; sender: string; sessions: PeerSession[] },
): void {
  const { me, ring } = account
  if (ring.peers.get(sender)?.has(from)) return
  const last = lastEvent(ring, sender, from)
  if (isTold(last)) return
  // What a withdrawn device wrote while it was listed may be read much later.
  if (last && Date.parse(message.created_at) <= Date.parse(last.at)) return
  const isKnown = sessions.some(hasWritten)
  const isFirst = !wasListed(me, ring, sender) && writersOf(ring, sender).every(id => id === from)
  if (!last && (isKnown || isFirst)) return
  const place = { afterSeq: message.message_seq - 1, at: eventTime(account) }
  addEvents(ring, personKey(sender), [{ kind: 'new_device', email: sender, deviceId: from, deviceName: '', ...place }])
}

const DAY_MS = 86_400_000

/**
 * The time of a key event. Threads place it among messages that bear the server's time, so a clock of this machine that
 * is slow must not put it out of sight; nor must the server, whose clock counts for nothing when it is the slower one.
 */
export function eventTime({ client, clock }: Account): string {
  const now = clock.now()
  const serverTime = client?.world.serverClock.at(now) ?? now
  return new Date(Math.min(Math.max(now, serverTime), now + DAY_MS)).toISOString()
}

/** The directory knows the names of devices that were told of when they wrote. */
export function nameDevices({ events }: KeyRing, person: string, listed: ReadonlyMap<string, PeerDevice>): void {
  const told = events.get(personKey(person)) ?? []
  const nameOf = ({ deviceId = '', deviceName }: SecurityEvent) => !deviceName && listed.get(deviceId)?.deviceName
  if (!told.some(nameOf)) return
  events.set(personKey(person), told.map(event => ({ ...event, deviceName: nameOf(event) || event.deviceName })))
}

const lastEvent = ({ events }: KeyRing, person: string, deviceId: string) =>
  events.get(personKey(person))?.findLast(event => event.deviceId === deviceId)

const isTold = (last: SecurityEvent | undefined) => last !== undefined && last.kind !== 'device_removed'

/** Whether the directory has ever told of this person's devices. */
function wasListed(me: string, { events, peers }: KeyRing, person: string): boolean {
  const known = peers.get(person)
  // This device isn't among mine, so a list without others was one as well.
  if (person === me) return known !== undefined
  return Boolean(known?.size) || events.get(personKey(person))?.some(event => event.kind === 'device_removed') === true
}

/** The devices of somebody that have written to this one. */
const writersOf = ({ sessions }: KeyRing, person: string): string[] =>
  [...sessions].flatMap(([key, list]) =>
    key.startsWith(`${person}|`) && list.some(hasWritten) ? [key.slice(person.length + 1)] : [])

/** A session that was started here is pending until something came back on it. */
const hasWritten = (session: PeerSession) => session.pendingX3dh === undefined

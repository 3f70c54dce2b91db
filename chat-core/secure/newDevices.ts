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
  { clock, me, ring }: Account,
  { from, message, sender, sessions }: { from: string; message: Message; sender: string; sessions: PeerSession[] },
): void {
  if (ring.peers.get(sender)?.has(from)) return
  const last = lastEvent(ring, sender, from)
  // What a withdrawn device wrote while it was listed may be read much later.
  if (isTold(last) || (last && Date.parse(message.created_at) <= Date.parse(last.at))) return
  const isAnother = !sessions.some(hasWritten) && writersOf(ring, sender).some(id => id !== from)
  if (!isAnother && !wasListed(me, ring, sender)) return
  const at = new Date(clock.now()).toISOString()
  const afterSeq = message.message_seq - 1
  addEvents(ring, personKey(sender), [
    { kind: 'new_device', email: sender, deviceId: from, deviceName: '', afterSeq, at },
  ])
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

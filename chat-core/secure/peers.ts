import type { ApiClient } from '../api/client.ts'
import type { Account } from './account.ts'
import { claimBundles, listDevices, type PeerDevice } from './directory.ts'
import { addEvents, personKey, sessionKey, type KeyRing, type SecurityEvent } from './keyRing.ts'
import { peerIdentityKey, startSession, type PeerSession } from './sessionStart.ts'

const MAX_SESSIONS = 3
/** Each claim uses up one-time prekeys of its owner, so wrong keys aren't asked for again at every try. */
const REFUSAL_MS = 3_600_000

/**
 * Asks the directory for somebody's devices, notes what has changed since the last time, and starts a session with
 * every device that needs one. Fails when a call fails or a device's keys are wrong.
 */
export function ensurePeers(
  account: Account,
  client: ApiClient,
  email: string,
  afterSeq: number,
): Promise<PeerDevice[]> {
  const person = email.toLowerCase()
  const running = account.listings.get(person)
  if (running) return running
  const listing = refresh(account, client, person, afterSeq).finally(() => account.listings.delete(person))
  account.listings.set(person, listing)
  return listing
}

async function refresh(
  account: Account,
  client: ApiClient,
  person: string,
  afterSeq: number,
): Promise<PeerDevice[]> {
  const { ring, stay } = account
  const own = ring.identity.deviceId
  const listed = new Map<string, PeerDevice>()
  for (const { createdAt: _, ...device } of await stay(listDevices(client, person))) {
    if (device.deviceId !== own) listed.set(device.deviceId, device)
  }
  const known = ring.peers.get(person) ?? new Map<string, PeerDevice>()
  const at = new Date(account.clock.now()).toISOString()
  const event = (kind: SecurityEvent['kind'], { deviceId, deviceName }: PeerDevice): SecurityEvent => ({
    kind,
    email: person,
    deviceId,
    deviceName,
    afterSeq,
    at,
  })

  // Somebody wrote from a device before the directory told of it, and with another key than it tells now.
  const impostors = [...listed.values()].filter(
    device => !known.has(device.deviceId) && dropForeignSessions(ring, person, device),
  )
  if (impostors.length > 0) {
    addEvents(ring, personKey(person), impostors.map(device => event('key_changed', device)))
    account.changed()
  }

  const strangers = [...listed.values()].filter(
    device =>
      known.get(device.deviceId)?.identityKey !== device.identityKey ||
      !sendingSession(ring, person, device.deviceId),
  )
  if (strangers.length > 0) await startSessions(account, client, person, strangers)

  const news = [...listed.values()].flatMap(device => {
    const before = known.get(device.deviceId)
    if (before) return before.identityKey === device.identityKey ? [] : [event('key_changed', device)]
    return known.size > 0 ? [event('new_device', device)] : []
  })
  const gone = [...known.values()].filter(device => !listed.has(device.deviceId))
  addEvents(ring, personKey(person), [...news, ...gone.map(device => event('device_removed', device))])
  ring.peers.set(person, listed)
  account.changed()
  return [...listed.values()]
}

async function startSessions(
  account: Account,
  client: ApiClient,
  person: string,
  devices: PeerDevice[],
): Promise<void> {
  const { ring, clock, stay } = account
  if ((account.refusedUntil.get(person) ?? 0) > clock.now()) throw new Error('secure: keys were refused lately')
  const wanted = new Map(devices.map(device => [device.deviceId, device.identityKey]))
  for (const bundle of await stay(claimBundles(client, person))) {
    const identityKey = wanted.get(bundle.device_id)
    if (identityKey === undefined) continue
    try {
      // The server could list one key, for the safety number, and hand out another to read along.
      if (bundle.identity_key !== identityKey) throw new Error('secure: claimed key differs from the listed one')
      const createdAt = new Date(clock.now()).toISOString()
      const session = await stay(account.inSlices(() => startSession(ring.identity, bundle, createdAt)))
      addSession(ring, sessionKey(person, bundle.device_id), session)
    } catch (error) {
      account.refusedUntil.set(person, clock.now() + REFUSAL_MS)
      throw error
    }
  }
  account.refusedUntil.delete(person)
}

/** The session that messages to a device are sent on: the newest one that can send. */
export const sendingSession = (ring: KeyRing, email: string, deviceId: string): PeerSession | undefined =>
  ring.sessions.get(sessionKey(email, deviceId))?.find(session => session.state.cks !== null)

export function addSession(ring: KeyRing, key: string, session: PeerSession): void {
  ring.sessions.set(key, [session, ...(ring.sessions.get(key) ?? [])].slice(0, MAX_SESSIONS))
}

/** Drops the sessions with another key than the listed one. Answers whether there were any. */
function dropForeignSessions(ring: KeyRing, person: string, device: PeerDevice): boolean {
  const key = sessionKey(person, device.deviceId)
  const sessions = ring.sessions.get(key) ?? []
  const genuine = sessions.filter(session => peerIdentityKey(ring.identity, session) === device.identityKey)
  ring.sessions.set(key, genuine)
  return genuine.length < sessions.length
}

import type { ApiClient } from '../api/client.ts'
import type { Account } from './account.ts'
import { claimBundles, listDevices, type PeerDevice } from './directory.ts'
import { addEvents, personKey, sessionKey, type KeyRing, type SecurityEvent } from './keyRing.ts'
import { eventTime, nameDevices, newsAmong } from './newDevices.ts'
import { peerIdentityKey, startSession, type PeerSession } from './sessionStart.ts'

const MAX_SESSIONS = 3
/** Each claim uses up one-time prekeys of its owner, so wrong keys aren't asked for again at every try. */
const REFUSAL_MS = 180_000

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
  const listed = new Map<string, PeerDevice>()
  for (const { createdAt: _, ...device } of await stay(listDevices(client, person))) {
    if (device.deviceId !== ring.identity.deviceId) listed.set(device.deviceId, device)
  }
  const devices = [...listed.values()]
  const known = ring.peers.get(person) ?? new Map<string, PeerDevice>()
  const at = eventTime(account)
  const event = (kind: SecurityEvent['kind'], { deviceId, deviceName }: PeerDevice): SecurityEvent => ({
    kind,
    email: person,
    deviceId,
    deviceName,
    afterSeq,
    at,
  })

  const added = devices.filter(device => !known.has(device.deviceId))
  const changed = devices.filter(device => {
    const before = known.get(device.deviceId)
    // Or somebody wrote from it before the directory told of it, and with another key than it tells now.
    return before ? before.identityKey !== device.identityKey : dropForeignSessions(ring, person, device)
  })
  if (changed.length > 0) {
    // The person hears of it, once, even if no session can be started with the new key.
    addEvents(ring, personKey(person), changed.map(device => event('key_changed', device)))
    for (const device of changed) if (!added.includes(device)) known.set(device.deviceId, device)
    account.changed()
  }

  const strangers = devices.filter(device => {
    const session = sendingSession(ring, person, device.deviceId)
    return added.includes(device) || !session || peerIdentityKey(ring.identity, session) !== device.identityKey
  })
  if (strangers.length > 0) await startSessions(account, client, person, { devices, strangers })

  const gone = [...known.values()].filter(device => !listed.has(device.deviceId))
  addEvents(ring, personKey(person), [
    ...newsAmong(account, person, { added, listed }).map(device => event('new_device', device)),
    ...gone.map(device => event('device_removed', device)),
  ])
  nameDevices(ring, person, listed)
  ring.peers.set(person, listed)
  account.changed()
  return devices
}

async function startSessions(
  account: Account,
  client: ApiClient,
  person: string,
  { devices, strangers }: { devices: PeerDevice[]; strangers: PeerDevice[] },
): Promise<void> {
  const { ring, clock, refusals, stay } = account
  const listing = devices.map(device => `${device.deviceId} ${device.identityKey}`).join()
  const refusal = refusals.get(person)
  if (refusal && refusal.listing === listing && refusal.until > clock.now()) {
    throw new Error('secure: keys were refused lately')
  }
  const wanted = new Map(strangers.map(device => [device.deviceId, device.identityKey]))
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
      refusals.set(person, { listing, until: clock.now() + REFUSAL_MS })
      throw error
    }
  }
  refusals.delete(person)
}

/** The session that messages to a device are sent on: the newest one that can send. */
export const sendingSession = (ring: KeyRing, email: string, deviceId: string): PeerSession | undefined =>
  ring.sessions.get(sessionKey(email, deviceId))?.find(session => session.state.cks !== null && !session.onlyReads)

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

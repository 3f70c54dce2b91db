import type { LogHead, PeerDevice } from './directory.ts'
import type { SecureRecord } from './engine.ts'
import { createDeviceIdentity, type DeviceIdentity } from './identity.ts'
import type { KeyPairText } from './primitives.ts'
import type { PeerSession } from './sessionStart.ts'

/**
 * Everything that one account keeps on this device for its secure conversations.
 * Names that come from outside (addresses, device ids, conversations) are keys of maps, where no name is special.
 */
export type KeyRing = {
  identity: DeviceIdentity
  /** By `sessionKey`, newest first, at most 3 with one device. */
  sessions: Map<string, PeerSession[]>
  /** The devices of each person as the directory last listed them, by address and device id. */
  peers: Map<string, Map<string, PeerDevice>>
  /** The texts that were read or sent here, by conversation and message. They lie nowhere else. */
  records: Map<string, Map<number, SecureRecord>>
  /** Every secure conversation that was ever listed here. */
  conversations: Set<string>
  /** What threads tell about keys: by `personKey`, or under `log`. */
  events: Map<string, SecurityEvent[]>
  /** The last accepted head of the key log. */
  logHead: LogHead | null
}

export type SecurityEvent = {
  kind: 'key_changed' | 'new_device' | 'device_removed' | 'log_inconsistent'
  /** '' for events of the log, which have no device either. */
  email: string
  deviceId?: string
  deviceName?: string
  /** The thread shows the event after this message. */
  afterSeq: number
  at: string
}

export const sessionKey = (email: string, deviceId: string) => `${email.toLowerCase()}|${deviceId}`
export const personKey = (email: string) => `person:${email.toLowerCase()}`
export const LOG_EVENTS = 'log'

/** Under `personKey` of somebody or `LOG_EVENTS`. */
export function addEvents({ events }: KeyRing, key: string, added: SecurityEvent[]): void {
  if (added.length > 0) events.set(key, [...(events.get(key) ?? []), ...added])
}

export const newKeyRing = (deviceName: string, platform: string): KeyRing => ({
  identity: createDeviceIdentity(deviceName, platform),
  sessions: new Map(),
  peers: new Map(),
  records: new Map(),
  conversations: new Set(),
  events: new Map(),
  logHead: null,
})

/**
 * The same account here as a new device. Its texts stay, and so does the local key, which has sealed the unsent ones;
 * sessions end, since they are with the former device.
 */
export function withNewKeys(ring: KeyRing): KeyRing {
  const { deviceName, platform, localKey } = ring.identity
  return { ...ring, identity: { ...createDeviceIdentity(deviceName, platform), localKey }, sessions: new Map() }
}

/** The saved form, which backups hold too: other clients read it. */
export function writeKeyRing(ring: KeyRing): string {
  const { identity, sessions, peers, records, conversations, events, logHead } = ring
  return JSON.stringify({
    version: 1,
    identity: {
      ...identity,
      signedPrekeys: Object.fromEntries(identity.signedPrekeys),
      oneTimePrekeys: Object.fromEntries(identity.oneTimePrekeys),
    },
    sessions: toObject(sessions, list =>
      list.map(session => ({
        ...session,
        state: { ...session.state, skipped: Object.fromEntries(session.state.skipped) },
      })),
    ),
    peers: toObject(peers, devices => Object.fromEntries(devices)),
    records: toObject(records, messages => Object.fromEntries(messages)),
    events: Object.fromEntries(events),
    logHead,
    conversations: [...conversations],
  })
}

/** Null when the text isn't a saved form that this version understands; throws when it isn't JSON. */
export function readKeyRing(text: string): KeyRing | null {
  const saved = JSON.parse(text) as Saved | null
  if (saved?.version !== 1 || typeof saved.identity?.deviceId !== 'string') return null
  return {
    identity: {
      ...saved.identity,
      signedPrekeys: numbered(saved.identity.signedPrekeys),
      oneTimePrekeys: numbered(saved.identity.oneTimePrekeys),
    },
    sessions: toMap(saved.sessions, list =>
      list.map(session => ({ ...session, state: { ...session.state, skipped: toMap(session.state.skipped, same) } })),
    ),
    peers: toMap(saved.peers, devices => toMap(devices, same)),
    records: toMap(saved.records, numbered),
    // Other clients don't save this list.
    conversations: new Set(saved.conversations ?? Object.keys(saved.records ?? {})),
    events: toMap(saved.events, same),
    logHead: saved.logHead ?? null,
  }
}

/** What to call a saved form that `readKeyRing` doesn't understand. */
export const savedVersion = (text: string) => `version ${(JSON.parse(text) as Saved | null)?.version}`

type Named<T> = Record<string, T>
type SavedSession = Omit<PeerSession, 'state'> & {
  state: Omit<PeerSession['state'], 'skipped'> & { skipped: Named<string> }
}
type Saved = {
  version: number
  identity?: Omit<DeviceIdentity, 'signedPrekeys' | 'oneTimePrekeys'> & {
    signedPrekeys: Named<KeyPairText>
    oneTimePrekeys: Named<KeyPairText>
  }
  sessions?: Named<SavedSession[]>
  peers?: Named<Named<PeerDevice>>
  records?: Named<Named<SecureRecord>>
  events?: Named<SecurityEvent[]>
  logHead?: LogHead | null
  conversations?: string[]
}

const same = <T>(value: T) => value

const toObject = <T, S>(map: Map<string, T>, write: (value: T) => S) =>
  Object.fromEntries(Array.from(map, ([key, value]) => [key, write(value)]))

const toMap = <T, S>(object: Named<T> | undefined, read: (value: T) => S) =>
  new Map(Object.entries(object ?? {}).map(([key, value]) => [key, read(value)]))

const numbered = <T>(object: Named<T> | undefined) =>
  new Map(Object.entries(object ?? {}).map(([key, value]) => [Number(key), value]))

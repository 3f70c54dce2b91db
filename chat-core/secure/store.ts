import { createStore, type StoreApi } from 'zustand/vanilla'
import { accountId as accountIdOf } from '../../common/account.ts'
import type { ApiClient } from '../api/client.ts'
import { systemClock, type Clock } from '../clock.ts'
import { createSlices, type Account } from './account.ts'
import { backupMeta, fetchBackup, passphraseProblem, storeBackup, takeOver } from './backup.ts'
import { revokeDevice, type BackupBlob, type LogHead, type PeerDevice } from './directory.ts'
import { withoutKeys, type SecureAccount, type SecureEngine } from './engine.ts'
import { isRestored, type DeviceIdentity } from './identity.ts'
import { openKeyFile, type KeyFile, type KeyStorage } from './keyFile.ts'
import { followLog, type LogStatus } from './keyLog.ts'
import {
  newKeyRing,
  personKey,
  readKeyRing,
  savedVersion,
  withNewKeys,
  type KeyRing,
  type SecurityEvent,
} from './keyRing.ts'
import { ensurePeers } from './peers.ts'
import { findStanding, publishKeys } from './publishing.ts'
import { safetyNumberOf, type SafetyNumber } from './safetyNumber.ts'
import { createSecureAccount } from './secureAccount.ts'

export type SecureStore = StoreApi<SecureState>

/** What screens may see and do. Keys and texts are not part of it. */
export type SecureState = SecureFields & SecureActions

export type SecureFields = {
  /** `unavailable`: the keys couldn't be loaded, and secure conversations stay closed until the next attach. */
  status: 'idle' | 'loading' | 'ready' | 'unavailable'
  accountId: string | null
  /** This device. */
  identity: DeviceSummary | null
  logHead: LogHead | null
  logStatus: LogStatus
  /** Raised by every change of texts, events, devices and keys: whoever shows them reads them anew. */
  revision: number
}

export type DeviceSummary = Pick<DeviceIdentity, 'deviceId' | 'deviceName' | 'platform' | 'publishedAt'>

/** A `client` of another account than the attached one is refused. */
export type SecureActions = {
  /** For the chat: messages, previews, search and the outbox. */
  engine: SecureEngine
  /** Loads the keys of an account (by the id of `common/account.ts`), or makes them when this device has none. */
  attach(storage: KeyStorage, account: AttachedAccount): Promise<void>
  /** Resolves when the last changes are saved. */
  detach(): Promise<void>
  /**
   * Tells the key directory of this device. One that was withdrawn doesn't come back: it takes new keys first, and others
   * see a new device. Answers whether that worked.
   */
  publish(client: ApiClient): Promise<boolean>
  /** Asks for somebody's devices, and for my own, since the safety number needs both. */
  ensurePeers(client: ApiClient, email: string, afterSeq: number): Promise<PeerDevice[]>
  /** Null while one side has no known device. */
  safetyNumberWith(me: string, email: string): SafetyNumber | null
  /** What threads with this person tell about their keys. */
  securityEventsFor(email: string): readonly SecurityEvent[]
  verifyLog(client: ApiClient): Promise<LogStatus>
  /** Takes a device of mine out of secure conversations. When it is this one, its keys and texts are deleted. */
  revoke(client: ApiClient, deviceId: string): Promise<void>
  backupMeta(client: ApiClient): Promise<BackupBlob>
  /**
   * Rejects with a text for the person, as does `restoreBackup`. With the backup that the person knows of, a newer one of
   * another device is left alone: a `NewerBackup` says which.
   */
  createBackup(client: ApiClient, passphrase: string, known?: BackupBlob): Promise<BackupBlob>
  restoreBackup(client: ApiClient, passphrase: string): Promise<'none' | 'wrong-passphrase' | 'restored'>
}

export type AttachedAccount = { accountId: string; deviceName: string; platform: string }

const NOTHING_ATTACHED = {
  status: 'idle',
  accountId: null,
  identity: null,
  logHead: null,
  logStatus: 'unknown',
} as const
const LOOK_PAUSE_MS = 60_000
const NO_EVENTS: readonly SecurityEvent[] = []

/** Makes the secure chat of one page. It holds the keys of at most one account. */
export function createSecureStore({ clock = systemClock }: { clock?: Clock } = {}): SecureStore {
  let account: Account | null = null
  let secure: SecureAccount = withoutKeys
  /** Where the keys of all accounts lie. */
  let keyStorage: KeyStorage | null = null
  /** Counts attaches and detaches: an older one sees that it is over. */
  let attachment = 0
  /** Settles when the account before has written its last changes. */
  let left: Promise<void> = Promise.resolve()
  const listeners = new Set<() => void>()

  return createStore<SecureState>()((set, get) => {
    function raiseRevision(): void {
      set(({ revision }) => ({ revision: revision + 1 }))
    }

    function tellKeysChanged(): void {
      for (const listener of listeners) listener()
    }

    /** Makes these the loaded keys. Work on the ones before ends at its next wait. */
    function enter(id: string, ring: KeyRing, file: KeyFile): Account {
      let trial: unknown = null
      let lookedAt = -Infinity
      const entered: Account = {
        id,
        me: id.slice(id.indexOf('|') + 1),
        clock,
        ring,
        file,
        client: null,
        listings: new Map(),
        refusals: new Map(),
        unopened: new Map(),
        ahead: new Set(),
        inSlices: createSlices(clock),
        async stay(answer) {
          const value = await answer
          if (account !== entered) throw new Error('secure: these keys were left')
          return value
        },
        bind(client) {
          if (account !== entered || accountIdOf(client) !== id) throw new Error('secure: another account is open')
          return (entered.client = client.forCompany(client.company))
        },
        changed() {
          if (account !== entered) return
          file.saveSoon()
          raiseRevision()
        },
        tryAgain() {
          // Not at once: messages are opened inside state updates, and many together.
          trial ??= clock.setTimeout(() => {
            trial = null
            if (account === entered) tellKeysChanged()
          }, 0)
        },
        leftOut() {
          const { client } = entered
          if (!client || !isRestored(ring.identity) || clock.now() - lookedAt < LOOK_PAUSE_MS) return
          lookedAt = clock.now()
          // After a failure a later message asks again.
          void comeBack(entered, client).catch(() => {})
        },
      }
      account = entered
      secure = createSecureAccount(entered)
      set({ status: 'ready', accountId: id, identity: summaryOf(ring), logHead: ring.logHead })
      raiseRevision()
      tellKeysChanged()
      return entered
    }

    /** Tells the directory of these keys, or of new ones when these were withdrawn. */
    async function tellDirectory(known: Account, client: ApiClient, isWithdrawn: boolean): Promise<void> {
      const current = isWithdrawn ? await changeKeys(known, withNewKeys(known.ring)) : known
      await current.stay(publishKeys(current, current.bind(client)))
      set({ identity: summaryOf(current.ring) })
    }

    /** Others write to this device again, if the directory has let go of it. */
    async function comeBack(current: Account, client: ApiClient): Promise<void> {
      const standing = await findStanding(current, client)
      if (standing !== 'listed') await tellDirectory(current, client, standing === 'withdrawn')
    }

    /** Goes on with other keys of the same account. Resolves when they are saved. */
    async function changeKeys({ id, file }: Pick<Account, 'id' | 'file'>, ring: KeyRing): Promise<Account> {
      file.replace(ring)
      const changed = enter(id, ring, file)
      await file.save()
      return changed
    }

    /** Closes the loaded keys, if any, and clears everything that screens saw of them. */
    function leave(finish: (file: KeyFile) => Promise<void>): Promise<void> {
      const file = account?.file
      attachment += 1
      account = null
      secure = withoutKeys
      set(NOTHING_ATTACHED)
      if (file) {
        left = finish(file)
        raiseRevision()
        tellKeysChanged()
      }
      return left
    }

    /** Answers null for an account that has nothing saved here. */
    async function load(storage: KeyStorage, accountId: string): Promise<KeyRing | null> {
      const saved = await storage.load(accountId)
      if (saved === null) return null
      const ring = readKeyRing(saved)
      // Another version of the app wrote it. It may be somebody's only copy, so it moves aside instead of away.
      if (!ring) await storage.save(`${accountId}|${savedVersion(saved)}`, saved)
      return ring
    }

    /** For a device that has withdrawn itself, and has nothing left. */
    function newPlace(id: string): Pick<Account, 'id' | 'file' | 'ring'> {
      if (!keyStorage) throw new Error('secure: nowhere to keep keys')
      const ring = newKeyRing('', '')
      return { id, ring, file: openKeyFile(ring, { storage: keyStorage, accountId: id, clock, holdsOlder: false }) }
    }

    function loaded(): Account {
      if (!account) throw new Error('Nøkkellageret på denne enheten kunne ikke åpnes.')
      return account
    }

    return {
      ...NOTHING_ATTACHED,
      revision: 0,

      engine: {
        forAccount: id => (account?.id === id ? secure : withoutKeys),
        onKeysChanged(listener) {
          listeners.add(listener)
          return () => void listeners.delete(listener)
        },
        async isKnownSecure(id, ref) {
          if (account?.id === id) return account.ring.conversations.has(ref)
          const saved = (await keyStorage?.load(id)) ?? null
          return saved !== null && readKeyRing(saved)?.conversations.has(ref) === true
        },
      },

      async attach(storage, { accountId, deviceName, platform }) {
        const before = leave(file => file.close())
        const mine = attachment
        keyStorage = storage
        set({ status: 'loading', accountId })
        let saved: KeyRing | null
        try {
          // The same account may be opened again, and then reads what it has just written.
          await before
          saved = await load(storage, accountId)
        } catch (error) {
          console.warn('secure: the keys could not be loaded', error)
          if (mine === attachment) set({ status: 'unavailable' })
          return
        }
        if (mine !== attachment) return
        const ring = saved ?? newKeyRing(deviceName, platform)
        const file = openKeyFile(ring, { storage, accountId, clock, holdsOlder: saved !== null })
        enter(accountId, ring, file)
        if (!saved) await file.save()
      },

      detach: () => leave(file => file.close()),

      async publish(client) {
        try {
          const current = loaded()
          const { publishedAt } = current.ring.identity
          const isWithdrawn = publishedAt !== null && (await findStanding(current, current.bind(client))) === 'withdrawn'
          await tellDirectory(current, client, isWithdrawn)
          return true
        } catch {
          // The next attach publishes again.
          return false
        }
      },

      async ensurePeers(client, email, afterSeq) {
        const current = loaded()
        const bound = current.bind(client)
        const [peers] = await Promise.all([
          ensurePeers(current, bound, email, afterSeq),
          ensurePeers(current, bound, current.me, 0),
        ])
        return peers
      },

      safetyNumberWith: (me, email) => account && safetyNumberOf(account.ring, me, email),

      securityEventsFor: email => account?.ring.events.get(personKey(email)) ?? NO_EVENTS,

      async verifyLog(client) {
        const current = account
        if (!current) return get().logStatus
        let logStatus: LogStatus
        try {
          logStatus = await current.stay(followLog(current, current.bind(client)))
          current.changed()
        } catch {
          logStatus = 'unavailable'
        }
        if (current === account) set({ logStatus, logHead: current.ring.logHead })
        return logStatus
      },

      async revoke(client, deviceId) {
        const current = account
        await revokeDevice(current ? current.bind(client) : client, deviceId)
        if (deviceId !== current?.ring.identity.deviceId) return
        // Another account may be open by now. These keys go all the same, or the next start would publish them again.
        await (current === account ? leave(file => file.erase()) : current.file.erase())
      },

      backupMeta,

      async createBackup(client, passphrase, known) {
        const problem = passphraseProblem(passphrase)
        if (problem) throw new Error(problem)
        if (!account) throw new Error('Denne enheten har ingen nøkkel å sikkerhetskopiere.')
        return storeBackup(account, account.bind(client), passphrase, known)
      },

      async restoreBackup(client, passphrase) {
        const mine = attachment
        const current = get().status === 'idle' ? null : loaded()
        const bound = current ? current.bind(client) : client.forCompany(client.company)
        const backedUp = await fetchBackup(bound, passphrase)
        if (mine !== attachment || account !== current) throw new Error('secure: these keys were left')
        if (typeof backedUp === 'string') return backedUp
        const place = current ?? newPlace(accountIdOf(bound))
        await changeKeys(place, takeOver(backedUp, place.ring))
        await get().publish(client)
        return 'restored'
      },
    }
  })
}

function summaryOf({ identity }: KeyRing): DeviceSummary {
  const { deviceId, deviceName, platform, publishedAt } = identity
  return { deviceId, deviceName, platform, publishedAt }
}

import { createStore, type StoreApi } from 'zustand/vanilla'
import type { ApiClient } from '../api/client.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import {
  contactOf,
  deletePhonebook,
  getMatchedContacts,
  isPhonebookStale,
  phonebookErrorText,
  phonebookFingerprint,
  syncPhonebook,
  type PhonebookContact,
  type PhonebookSnapshot,
} from './matching.ts'

export type PhonebookPermission = 'granted' | 'limited' | 'denied' | 'undetermined'

/** A device's phone book. Computers have none. */
export type PhonebookReader = {
  permissionState(): Promise<PhonebookPermission>
  requestPermission(): Promise<PhonebookPermission>
  readPhoneBook(): Promise<PhonebookContact[]>
  deviceRegion(): string
  load(): Promise<string>
  save(text: string): Promise<void>
  /** Answers how to stop listening. */
  onChanged?(changed: () => void): () => void
}

export type PhonebookState = {
  reader: PhonebookReader | null
  permission: PhonebookPermission
  /** The person knows what is done with their contacts. */
  explained: boolean
  syncing: boolean
  /** In batches. */
  progress: { done: number; total: number } | null
  snapshot: PhonebookSnapshot | null
  error: string | null
  attach(reader: PhonebookReader): Promise<void>
  /** Without a reader: shows the contacts that another device of the person has found. */
  loadMatched(client: ApiClient): Promise<void>
  explain(): void
  /** Asks the person for their contacts, then looks for them. */
  allow(client: ApiClient): Promise<void>
  /** Does nothing while the phone book is the same and was sent within a day, unless forced. */
  sync(client: ApiClient, options?: { force?: boolean }): Promise<void>
  /** Rejects with the server's failure; everything is still there then. */
  forget(client: ApiClient): Promise<void>
}
export type PhonebookStore = StoreApi<PhonebookState>

export function createPhonebookStore(chat: ChatStore, { clock = systemClock }: { clock?: Clock } = {}): PhonebookStore {
  let isSyncing = false
  const store = createStore<PhonebookState>()((set, get) => ({
    reader: null,
    permission: 'undetermined',
    ...nothing,

    async attach(reader) {
      set({ reader })
      const [permission, stored] = await Promise.all([reader.permissionState(), readStored(reader)])
      set({ permission, explained: isAllowed(permission), snapshot: stored?.snapshot ?? null })
    },

    async loadMatched(client) {
      if (get().reader) return
      const isCurrent = sameAccount(chat.getState)
      try {
        const { contacts = [] } = await getMatchedContacts(client)
        if (!isCurrent()) return
        const syncedAt = new Date(clock.now()).toISOString()
        set({ snapshot: { onZelto: contacts.map(contactOf), invitable: [], unreadable: [], syncedAt }, error: null })
      } catch {
        // The colleagues are listed without them.
      }
    },

    explain: () => set({ explained: true }),

    async allow(client) {
      const permission = await get().reader?.requestPermission()
      if (!permission) return
      set({ permission })
      if (isAllowed(permission)) await get().sync(client, { force: true })
    },

    async sync(client, { force = false } = {}) {
      const { reader } = get()
      if (!reader || isSyncing) return
      isSyncing = true
      const isCurrent = sameAccount(chat.getState)
      try {
        const permission = await reader.permissionState()
        set({ permission })
        if (!isAllowed(permission)) return
        const contacts = await reader.readPhoneBook()
        const fingerprint = phonebookFingerprint(contacts)
        const stored = await readStored(reader)
        if (!isCurrent()) return
        if (!force && !isPhonebookStale(stored?.syncedAt, stored?.fingerprint, fingerprint, clock.now())) return
        set({ syncing: true, error: null, progress: null })
        const snapshot = await syncPhonebook(client, contacts, {
          region: reader.deviceRegion(),
          previous: stored?.snapshot,
          onProgress: (done, total) => isCurrent() && set({ progress: { done, total } }),
        })
        if (!isCurrent()) return
        set({ snapshot })
        await reader.save(JSON.stringify({ fingerprint, syncedAt: snapshot.syncedAt, snapshot } satisfies Stored))
      } catch (failure) {
        if (isCurrent()) set({ error: phonebookErrorText(failure) })
      } finally {
        isSyncing = false
        set({ syncing: false, progress: null })
      }
    },

    async forget(client) {
      await deletePhonebook(client)
      set({ snapshot: null, explained: false, error: null })
      await get().reader?.save('')
    },
  }))
  onAccountChange(chat, () => store.setState(nothing))
  return store
}

const nothing = { explained: false, syncing: false, progress: null, snapshot: null, error: null }

const isAllowed = (permission: PhonebookPermission) => permission === 'granted' || permission === 'limited'

/** What the device keeps, so that an unchanged phone book isn't sent again and again. */
type Stored = { fingerprint: string; syncedAt: string; snapshot: PhonebookSnapshot }

async function readStored(reader: PhonebookReader): Promise<Stored | null> {
  try {
    const stored = JSON.parse(await reader.load()) as Partial<Stored> | null
    return stored?.fingerprint && stored.snapshot ? (stored as Stored) : null
  } catch {
    return null
  }
}

import { createStore, type StoreApi } from 'zustand/vanilla'
import { normalizeSuggestMode, type SuggestMode } from '../assistant/nuvraSettings.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import { createOptimisticChanges } from '../chat/optimisticChanges.ts'
import type { ChatStore } from '../chat/state.ts'
import { recordOf } from '../values.ts'
import type { Profile, ProfileSettings } from './profile.ts'

/** How the person writes, on all their devices. */
export type ComposerPrefs = {
  enterSends: boolean
  spellcheck: boolean
  /** New conversations are translated into this language. */
  readLanguage: string | null
  linkPreviews: boolean
}

/** What the assistant may do in conversations that the person starts from now on. */
export type NuvraDefaults = { canReadDefault: boolean; suggestions: SuggestMode }

export type ChatPreferencesState = {
  composer: ComposerPrefs
  nuvra: NuvraDefaults
  /** The records are what the server has. Until then they are the defaults, and new conversations get nothing. */
  loaded: boolean
  /** Runs by itself whenever another account opens; the settings screen calls it again after a failure. */
  load(): Promise<void>
  /** Shows at once. Rejects with a text for the person after the former choice is back. */
  setComposer(change: Partial<ComposerPrefs>): Promise<void>
  /** Like `setComposer`. */
  setNuvra(change: Partial<NuvraDefaults>): Promise<void>
}
export type ChatPreferencesStore = StoreApi<ChatPreferencesState>

const KEYS = { composer: 'chatComposer', nuvra: 'chatNuvra' } as const

export function createChatPreferencesStore(chat: ChatStore, { profile }: { profile: Profile }): ChatPreferencesStore {
  const store = createStore<ChatPreferencesState>()((set, get) => {
    function createRecord<Field extends keyof typeof KEYS>(
      field: Field,
      clean: (stored: unknown) => ChatPreferencesState[Field],
    ) {
      type Prefs = ChatPreferencesState[Field]
      const key = KEYS[field]
      const changes = createOptimisticChanges<Prefs>(chat.getState, {
        read: () => get()[field],
        write: (_, prefs) => set({ [field]: prefs } as Partial<ChatPreferencesState>),
      })
      return {
        read: (settings: ProfileSettings) => changes.keepIn(key, clean(settings[key])),
        async save(change: Partial<Prefs>): Promise<void> {
          const changed = (prefs: Prefs) => clean({ ...prefs, ...change })
          try {
            await changes.make(key, changed, async client => {
              if (!client.session) throw new Error('not signed in')
              const saved = await profile.profileSettingsUpdate(client, settings =>
                // The stored record may have been changed on another device since it was read.
                ({ ...settings, [key]: changed(clean(settings[key])) }))
              return () => clean(saved[key])
            })
          } catch (error) {
            throw new Error('Kunne ikke lagre. Prøv igjen.', { cause: error })
          }
        },
      }
    }
    const composer = createRecord('composer', composerPrefsOf)
    const nuvra = createRecord('nuvra', nuvraDefaultsOf)

    return {
      ...nothing,

      async load() {
        const { client, session } = chat.getState()
        if (!session) return set(nothing)
        const isCurrent = sameAccount(chat.getState)
        try {
          const settings = await profile.readSettings(client)
          if (isCurrent()) set({ composer: composer.read(settings), nuvra: nuvra.read(settings), loaded: true })
        } catch {
          // The defaults serve until the settings screen or the next start asks again.
        }
      },
      setComposer: composer.save,
      setNuvra: nuvra.save,
    }
  })
  onAccountChange(chat, () => {
    // What one account allows says nothing about another.
    store.setState(nothing)
    void store.getState().load()
  })
  return store
}

const flagOr = (value: unknown, otherwise: boolean) => (typeof value === 'boolean' ? value : otherwise)

export function composerPrefsOf(stored: unknown): ComposerPrefs {
  const record = recordOf(stored)
  return {
    enterSends: flagOr(record.enterSends, true),
    spellcheck: flagOr(record.spellcheck, true),
    readLanguage: languageTagOrNull(record.readLanguage),
    linkPreviews: flagOr(record.linkPreviews, true),
  }
}

export function nuvraDefaultsOf(stored: unknown): NuvraDefaults {
  const record = recordOf(stored)
  return { canReadDefault: flagOr(record.canReadDefault, false), suggestions: normalizeSuggestMode(record.suggestions) }
}

function languageTagOrNull(value: unknown): string | null {
  const tag = typeof value === 'string' ? value.trim() : ''
  return tag.length <= 16 && /^[a-z]{2,3}(-[A-Za-z\d]{2,8})*$/.test(tag) ? tag : null
}

const nothing = { composer: composerPrefsOf(null), nuvra: nuvraDefaultsOf(null), loaded: false }

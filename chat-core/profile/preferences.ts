import { createStore, type StoreApi } from 'zustand/vanilla'
import { normalizeSuggestMode, type SuggestMode } from '../assistant/nuvraSettings.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { isRecord } from '../values.ts'
import type { Profile } from './profile.ts'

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
    /** Counts the changes of each record: while a later one is on its way, an earlier answer is old. */
    const changes = { composer: 0, nuvra: 0 }

    async function save<Field extends 'composer' | 'nuvra'>(
      field: Field,
      change: Partial<ChatPreferencesState[Field]>,
      clean: (stored: unknown) => ChatPreferencesState[Field],
    ): Promise<void> {
      const key = KEYS[field]
      const before = get()[field]
      const ticket = ++changes[field]
      const isCurrent = sameAccount(chat.getState)
      const show = (record: ChatPreferencesState[Field]) => set({ [field]: record } as Partial<ChatPreferencesState>)
      const chosen = clean({ ...before, ...change })
      show(chosen)
      try {
        const { client, session } = chat.getState()
        if (!session) throw new Error('not signed in')
        const saved = await profile.profileSettingsUpdate(client, settings => ({
          ...settings,
          // The stored record may have been changed on another device since it was read.
          [key]: clean({ ...clean(settings[key]), ...change }),
        }))
        if (isCurrent() && ticket === changes[field]) show(clean(saved[key]))
      } catch (error) {
        const current = get()[field]
        // Later choices stay.
        const names = (Object.keys(change) as (keyof typeof chosen)[]).filter(name => current[name] === chosen[name])
        if (isCurrent()) show({ ...current, ...Object.fromEntries(names.map(name => [name, before[name]])) })
        throw new Error('Kunne ikke lagre. Prøv igjen.', { cause: error })
      }
    }

    return {
      ...nothing,

      async load() {
        const { client, session } = chat.getState()
        if (!session) return set(nothing)
        const isCurrent = sameAccount(chat.getState)
        const before = { ...changes }
        try {
          const settings = await profile.readSettings(client)
          if (!isCurrent()) return
          set({
            ...(before.composer === changes.composer && { composer: composerPrefsOf(settings[KEYS.composer]) }),
            ...(before.nuvra === changes.nuvra && { nuvra: nuvraDefaultsOf(settings[KEYS.nuvra]) }),
            loaded: true,
          })
        } catch {
          // The defaults serve until the settings screen or the next start asks again.
        }
      },
      setComposer: change => save('composer', change, composerPrefsOf),
      setNuvra: change => save('nuvra', change, nuvraDefaultsOf),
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
  const record = isRecord(stored) ? stored : {}
  return {
    enterSends: flagOr(record.enterSends, true),
    spellcheck: flagOr(record.spellcheck, true),
    readLanguage: languageTagOrNull(record.readLanguage),
    linkPreviews: flagOr(record.linkPreviews, true),
  }
}

export function nuvraDefaultsOf(stored: unknown): NuvraDefaults {
  const record = isRecord(stored) ? stored : {}
  return { canReadDefault: flagOr(record.canReadDefault, false), suggestions: normalizeSuggestMode(record.suggestions) }
}

function languageTagOrNull(value: unknown): string | null {
  const tag = typeof value === 'string' ? value.trim() : ''
  return tag.length <= 16 && /^[a-z]{2,3}(-[A-Za-z\d]{2,8})*$/.test(tag) ? tag : null
}

const nothing = { composer: composerPrefsOf(null), nuvra: nuvraDefaultsOf(null), loaded: false }

export type KeyPress = { key: string; shift: boolean; meta: boolean; ctrl: boolean; composing: boolean }

/** Whether a key press in the message field sends the message. */
export function shouldSendOnEnter({ key, shift, meta, ctrl, composing }: KeyPress, enterSends: boolean): boolean {
  if (key !== 'Enter' || composing || shift) return false
  return meta || ctrl || enterSends
}

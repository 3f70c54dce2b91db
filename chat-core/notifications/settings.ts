import { createStore, type StoreApi } from 'zustand/vanilla'
import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { sameAccount } from '../chat/world.ts'
import type { Profile } from '../profile/profile.ts'
import { NOTIFICATIONS_KEY, notificationPrefsOf, type NotificationPrefs } from './preferences.ts'

export type NotificationSettingsState = {
  prefs: NotificationPrefs
  /** `prefs` is what the server has. Until then nothing can be chosen. */
  loaded: boolean
  loading: boolean
  saving: boolean
  error: string | null
  /** Runs by itself whenever another account opens; the settings screen calls it again after a failure. */
  load(): Promise<void>
  /**
   * Changes the stored record. Answers whether it was saved; a failure stands in `error`. Does nothing, and answers
   * false, while another change is being saved.
   */
  save(change: (stored: NotificationPrefs) => NotificationPrefs): Promise<boolean>
}
export type NotificationSettingsStore = StoreApi<NotificationSettingsState>

export function createNotificationSettingsStore(
  chat: ChatStore,
  { profile }: { profile: Profile },
): NotificationSettingsStore {
  let latestLoad = 0
  const store = createStore<NotificationSettingsState>()((set, get) => ({
    ...nothing,

    async load() {
      const ticket = ++latestLoad
      const { client, session } = chat.getState()
      set({ ...nothing, loading: session !== null })
      if (!session) return
      const change = await profile.readSettings(client).then(
        settings => ({ prefs: notificationPrefsOf(settings), loaded: true }),
        error => ({ error: textOf(error, 'Kunne ikke hente varselinnstillinger') }),
      )
      if (ticket === latestLoad) set({ ...change, loading: false })
    },

    async save(change) {
      const { client, session } = chat.getState()
      if (get().saving || !session) return false
      const isCurrent = sameAccount(chat.getState)
      set({ saving: true, error: null })
      try {
        const saved = await profile.profileSettingsUpdate(client, settings => ({
          ...settings,
          [NOTIFICATIONS_KEY]: change(notificationPrefsOf(settings)),
        }))
        if (!saved[NOTIFICATIONS_KEY]) throw new Error('Innstillingene kunne ikke lagres. Profilen kan være full.')
        if (isCurrent()) set({ prefs: notificationPrefsOf(saved), loaded: true, saving: false })
        return true
      } catch (error) {
        if (isCurrent()) set({ saving: false, error: textOf(error, 'Kunne ikke lagre varselinnstillinger') })
        return false
      }
    },
  }))
  onAccountChange(chat, () => void store.getState().load())
  return store
}

const nothing = { prefs: {}, loaded: false, loading: false, saving: false, error: null }

const textOf = (error: unknown, otherwise: string) => (error instanceof Error && error.message) || otherwise

import { createStore, type StoreApi } from 'zustand/vanilla'
import { errorText } from '../api/errorText.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import { createOptimisticChanges } from '../chat/optimisticChanges.ts'
import type { ChatStore } from '../chat/state.ts'
import { createQuestion } from '../profile/asking.ts'
import type { Profile } from '../profile/profile.ts'
import { NOTIFICATIONS_KEY, notificationPrefsOf, type NotificationPrefs } from './preferences.ts'

type Change = (stored: NotificationPrefs) => NotificationPrefs

export type NotificationSettingsState = {
  /** What the server has, with the changes that are on their way there. */
  prefs: NotificationPrefs
  /** The server's record is known. Until then nothing can be chosen, also while it is read anew. */
  loaded: boolean
  loading: boolean
  error: string | null
  /**
   * Runs by itself when another account opens. Whoever shows the choices calls it first: on another device they may have
   * become others, and who presses a switch means what it shows. After a failure it goes on until there is an answer.
   * `quietly`: what is shown can be changed meanwhile.
   */
  load(about?: { quietly: boolean }): Promise<void>
  /** Changes the stored record, and shows it at once. Answers whether it was saved; a failure stands in `error`. */
  save(change: Change): Promise<boolean>
}
export type NotificationSettingsStore = StoreApi<NotificationSettingsState>

export function createNotificationSettingsStore(
  chat: ChatStore,
  { profile }: { profile: Profile },
): NotificationSettingsStore {
  const question = createQuestion()

  const store = createStore<NotificationSettingsState>()((set, get) => {
    const changes = createOptimisticChanges<NotificationPrefs>(chat.getState, {
      read: () => get().prefs,
      write: (_, prefs) => set({ prefs }),
    })

    return {
      prefs: {},
      loaded: false,
      loading: false,
      error: null,

      async load({ quietly } = { quietly: false }) {
        const { client, session } = chat.getState()
        set({ loaded: quietly && get().loaded, loading: session !== null, error: null })
        if (!session) return question.drop()
        await question.ask(async isWanted => {
          try {
            const settings = await profile.readSettings(client)
            if (!isWanted()) return
            const prefs = changes.keepIn(NOTIFICATIONS_KEY, notificationPrefsOf(settings))
            set({ prefs, loaded: true, loading: false, error: null })
          } catch (error) {
            if (isWanted()) set({ loading: false, error: errorText(error, 'Kunne ikke hente varselinnstillinger') })
            throw error
          }
        })
      },

      async save(change) {
        if (!chat.getState().session) return false
        const isCurrent = sameAccount(chat.getState)
        set({ error: null })
        try {
          await changes.make(NOTIFICATIONS_KEY, change, async client => {
            const saved = await profile.profileSettingsUpdate(client, settings => ({
              ...settings,
              [NOTIFICATIONS_KEY]: change(notificationPrefsOf(settings)),
            }))
            if (!saved[NOTIFICATIONS_KEY]) throw new Error('Innstillingene kunne ikke lagres. Profilen kan være full.')
            return () => notificationPrefsOf(saved)
          })
          if (isCurrent()) set({ loaded: true })
          return true
        } catch (error) {
          if (isCurrent()) set({ error: errorText(error, 'Kunne ikke lagre varselinnstillinger') })
          return false
        }
      },
    }
  })
  onAccountChange(chat, () => {
    store.setState({ prefs: {} })
    void store.getState().load()
  })
  return store
}

import { createStore, type StoreApi } from 'zustand/vanilla'
import type { Conversation, ConversationRef } from '../api/types.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import { createOptimisticChanges } from '../chat/optimisticChanges.ts'
import type { ChatStore } from '../chat/state.ts'
import { isRecord, keepSame } from '../values.ts'
import { createQuestion } from './asking.ts'
import type { Profile, ProfileSettings } from './profile.ts'

/** What a person has marked on their conversations, apart from what the server counts. All their clients show it. */
export type ChatFlags = { unread: readonly ConversationRef[] }

export type ChatFlagsState = {
  flags: ChatFlags
  loaded: boolean
  error: string | null
  /** Runs by itself when another account opens. Other devices mark conversations, too: it is called again now and then. */
  load(): Promise<void>
  /** Shows at once. A failure takes it back and stands in `error`. */
  setUnread(ref: ConversationRef, on: boolean): Promise<void>
}
export type ChatFlagsStore = StoreApi<ChatFlagsState>

const KEY = 'chatFlags'

export function createChatFlagsStore(chat: ChatStore, { profile }: { profile: Profile }): ChatFlagsStore {
  const question = createQuestion()
  /** Conversations that were opened while the marks are being read: theirs are over. Null: nobody reads. */
  let opened: Set<ConversationRef> | null = null
  const store = createStore<ChatFlagsState>()((set, get) => {
    const changes = createOptimisticChanges<ChatFlags>(chat.getState, {
      read: () => get().flags,
      write: (_, flags) => set({ flags }),
    })

    return {
      ...nothing,

      async load() {
        const { client, session } = chat.getState()
        if (!session) return question.drop()
        opened ??= new Set()
        await question.ask(async isWanted => {
          try {
            const settings = await profile.readSettings(client)
            if (!isWanted()) return
            set({ flags: keepSame(get().flags, changes.keepIn(KEY, flagsOf(settings))), error: null })
            opened?.forEach(ref => void get().setUnread(ref, false))
            opened = null
          } finally {
            // Only marks are missing, and every change works on what the server has.
            if (isWanted()) set({ loaded: true })
          }
        })
      },

      async setUnread(ref, on) {
        // Whoever marks it after opening it wants to find it marked.
        if (on) opened?.delete(ref)
        if (get().flags.unread.includes(ref) === on) return
        const mark = (flags: ChatFlags): ChatFlags => {
          const others = flags.unread.filter(one => one !== ref)
          return { ...flags, unread: on ? [...others, ref] : others }
        }
        set({ error: null })
        if (!chat.getState().session) return set(({ flags }) => ({ flags: mark(flags) }))
        const isCurrent = sameAccount(chat.getState)
        try {
          await changes.make(KEY, mark, async client => {
            const saved = await profile.profileSettingsUpdate(client, settings =>
              ({ ...settings, [KEY]: mark(flagsOf(settings)) }))
            return saved[KEY] ? () => flagsOf(saved) : mark
          })
        } catch {
          if (isCurrent()) set({ error: 'Kunne ikke lagre merkingen.' })
        }
      },
    }
  })

  onAccountChange(chat, () => {
    store.setState(nothing)
    opened = null
    void store.getState().load()
  })
  chat.subscribe(({ activeId }, before) => {
    if (!activeId || activeId === before.activeId) return
    opened?.add(activeId)
    void store.getState().setUnread(activeId, false)
  })
  return store
}

const nothing = { flags: { unread: [] }, loaded: false, error: null }

/** Unread by the server's count or by the person's own mark. */
export const isUnreadOrFlagged = (row: Conversation, marked: readonly ConversationRef[]) =>
  (row.unread_count ?? 0) > 0 || marked.includes(row.conversation_id)

/** Everything is read, and the person marked it unread. */
export const isFlaggedUnread = (row: Conversation, marked: readonly ConversationRef[]) =>
  !row.unread_count && marked.includes(row.conversation_id)

function flagsOf(settings: ProfileSettings): ChatFlags {
  const stored = settings[KEY]
  if (!isRecord(stored)) return { unread: [] }
  const marks: unknown[] = Array.isArray(stored.unread) ? stored.unread : []
  const unread = marks.filter((ref): ref is ConversationRef => typeof ref === 'string')
  return { ...stored, unread }
}

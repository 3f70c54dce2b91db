/*
 * Keeps the paged list of files for one open conversation in a store. Opening, changing the type
 * and refreshing start again from the first page, while loading more continues from the stored
 * cursor; both ways run through one fetch function. A shared request counter and an account check
 * decide whether an answer may still be written, so a slow reply can't overwrite a newer list.
 */
import { createStore, type StoreApi } from 'zustand/vanilla'
import { listIn } from '../api/answers.ts'
import { driveErrorText } from '../api/driveErrors.ts'
import { listConversationFiles } from '../api/teamChat.ts'
import type { ConversationFile, ConversationRef } from '../api/types.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { isRecord } from '../values.ts'

/** What the list can be narrowed to; null is everything. */
export type ConversationFileType = 'pdf' | 'image' | 'doc' | 'sheet' | 'other'

type FileFields = {
  /** Null while no list is open. */
  conversationId: ConversationRef | null
  /** Newest first: attachments, and documents that lie in Files. */
  items: readonly ConversationFile[]
  cursor: string | null
  loading: boolean
  loaded: boolean
  error: string | null
  type: ConversationFileType | null
}

/** All that was ever shared in one conversation. */
export type ConversationFilesState = FileFields & {
  open(ref: ConversationRef): void
  close(): void
  setType(type: ConversationFileType | null): void
  refresh(): Promise<void>
  loadMore(): Promise<void>
}
export type ConversationFilesStore = StoreApi<ConversationFilesState>

const emptyList = { items: [], cursor: null, loading: false, loaded: false, error: null }
const closed: FileFields = { ...emptyList, conversationId: null, type: null }

export function createConversationFilesStore(chat: ChatStore): ConversationFilesStore {
  /** The newest request wins. */
  let latest = 0

  const store = createStore<ConversationFilesState>()((set, get) => {
    async function fetchPage(cursor: string | null, failed: string): Promise<void> {
      const { conversationId, type } = get()
      if (!conversationId) return
      const isSameAccount = sameAccount(chat.getState)
      const request = ++latest
      // Both parts are fixed before the request leaves: a later fetch, `open`, `close` or change
      // of type raises `latest`, and a switch of account fails the second check.
      const isWanted = () => request === latest && isSameAccount()
      set({ loading: true, error: null })
      try {
        const page = await listConversationFiles(chat.getState().client, conversationId, { cursor, type })
        // An outdated answer leaves `loading` alone, because that flag now belongs to whatever
        // replaced it.
        if (!isWanted()) return
        const found = listIn(page, 'items', isFile)
        // Without a cursor the page replaces the items; with one it is added after them.
        set(({ items }) => ({
          items: [...(cursor ? items : []), ...found],
          cursor: page?.next_cursor ?? null,
          loading: false,
          loaded: true,
        }))
      } catch (error) {
        // Items and cursor stay after a failure, so `loadMore` can try the same page again.
        if (isWanted()) set({ loading: false, loaded: true, error: driveErrorText(error, failed) })
      }
    }

    const show = (changes: Partial<FileFields>) => {
      latest += 1
      // `emptyList` has no `conversationId`, so a change of type stays in the same conversation.
      set({ ...emptyList, ...changes })
      void get().refresh()
    }

    return {
      ...closed,
      open: conversationId => show({ conversationId, type: null }),
      close() {
        latest += 1
        set(closed)
      },
      setType(type) {
        // On a closed list this only stores the type, since `fetchPage` returns without a
        // conversation.
        if (type !== get().type) show({ type })
      },
      refresh: () => fetchPage(null, 'Kunne ikke hente filene i samtalen.'),
      async loadMore() {
        const { cursor, loading } = get()
        if (cursor && !loading) await fetchPage(cursor, 'Kunne ikke hente flere.')
      },
    }
  })
  onAccountChange(chat, () => store.getState().close())
  return store
}

const isFile = (item: unknown): item is ConversationFile => isRecord(item) && Number.isSafeInteger(item.message_seq)

import { accountId } from '../../common/account.ts'
import { fillConversation, fillMessage } from '../api/answers.ts'
import type { Company, Conversation, ConversationRef, Message, PendingMessage, Session } from '../api/types.ts'
import { redactSecureConversation, stripSecureMessage } from '../secure/conversations.ts'
import { noSecureEngine, type SecureEngine } from '../secure/engine.ts'
import { withoutNulls } from '../values.ts'
import { createMailPages, type MailPages } from './mailPages.ts'
import { NamespacedStore, type KeyValueStorage } from './namespacedStore.ts'

/** A text of a person that may have to wait here. */
type OwnText = {
  body: string
  /** It is for a secure conversation. */
  secure?: boolean
  /** It may be for one. */
  unsure?: boolean
  /** The text as the database has it. `body` is '' until it could be opened. */
  sealed?: string
}

/** What a draft is compared with when the server is asked for it. */
export type KnownDraft = {
  /** What the server had. Several while it may have any of them. */
  texts: string[]
  /** The newest message when the draft was begun. Missing when one from here was on its way. */
  seq?: number
}

/** What somebody has written and not sent, as long as the server doesn't have it. */
export type KeptDraft = OwnText & {
  conversationId: ConversationRef
  known?: KnownDraft
  /** They went with this file, and are a draft only when it hasn't arrived. */
  upload?: string
  /** All of the file was on its way, so that it may still arrive after the page has ended. */
  hasLeft?: boolean
  /** The file's. */
  name?: string
  /** The newest message before it was sent. */
  after?: number
}

/** What the chat draws at once after a start, before the server has answered. */
export type ChatSnapshot = {
  companies: Company[]
  /** At most 200, newest message first. */
  conversations: Conversation[]
  savedAt: number
}

/**
 * What one page keeps of its accounts between two starts. Nothing here is the truth: the server's answer takes its
 * place as soon as there is one. Only the outbox and the drafts exist nowhere else. Failures of the database are cache misses.
 *
 * The text of a secure conversation is never written in the clear.
 */
export type ChatCache = Pick<MailPages, 'loadMailPage' | 'saveMailPage'> & {
  /** The account's own part of the database, for other features that keep something there. */
  chatCacheFor(session: Session | null): NamespacedStore | null

  loadSnapshot(session: Session | null): Promise<ChatSnapshot | null>
  saveSnapshot(session: Session | null, companies: Company[], conversations: Conversation[]): Promise<void>

  loadThreadCache(session: Session | null, ref: ConversationRef): Promise<Message[] | null>
  /** Keeps the newest 50 messages, and the 100 threads that were used last. */
  saveThreadCache(session: Session | null, ref: ConversationRef, messages: Message[]): Promise<void>
  removeThreadCache(session: Session | null, ref: ConversationRef): Promise<void>

  /** Entries that this device's keys can't open yet have their `sealed` text and an empty `body`. */
  loadOutbox(session: Session | null): Promise<PendingMessage[]>
  /** Leaves out entries that have to be sealed and can't: without keys they live in memory alone. */
  saveOutbox(session: Session | null, pending: PendingMessage[]): Promise<void>
  /** The drafts are kept like the outbox. */
  loadDrafts(session: Session | null): Promise<KeptDraft[]>
  saveDrafts(session: Session | null, drafts: KeptDraft[]): Promise<void>
  /** Opens sealed entries, once the keys are there. The same list comes back when none opened. */
  openSealed<Entry extends OwnText>(session: Session | null, entries: Entry[]): Entry[]

  /** The size in characters, or null without a database. */
  chatCacheBytes(session: Session | null): Promise<number | null>
  /** Empties the cache for a person who wants the space back. What the person has written or chosen stays. */
  clearChatCache(session: Session | null): Promise<void>
  /** Leaves nothing of the account. */
  dropChatCache(session: Session | null): Promise<void>
  /** Calls back when nothing may be left of an account, for what features keep in memory. */
  onDropped(forget: (session: Session) => void): void
}

const SNAPSHOT_ROWS = 200
const THREAD_MESSAGES = 50
const THREADS = 100

export function createChatCache(
  storage: KeyValueStorage | null,
  { secure = noSecureEngine, now = Date.now }: { secure?: SecureEngine; now?: () => number } = {},
): ChatCache {
  const stores = new Map<string, NamespacedStore>()
  const { loadMailPage, saveMailPage, dropMailPages } = createMailPages(storage)
  const listeners: ((session: Session) => void)[] = []

  function chatCacheFor(session: Session | null): NamespacedStore | null {
    if (!storage || !session) return null
    const namespace = chatNamespace(session)
    const store = stores.get(namespace) ?? new NamespacedStore(storage, namespace)
    stores.set(namespace, store)
    return store
  }

  function openSealed<Entry extends OwnText>(session: Session | null, entries: Entry[]): Entry[] {
    if (!session) return entries
    const keys = secure.forAccount(accountId(session))
    const opened = entries.map(entry => {
      const body = entry.sealed && !entry.body ? keys.openUnsent(entry.sealed) : null
      return body === null ? entry : { ...entry, body }
    })
    return opened.some((entry, index) => entry !== entries[index]) ? opened : entries
  }

  async function loadTexts<Entry extends OwnText>(session: Session | null, key: string): Promise<Entry[]> {
    const entries = await chatCacheFor(session)?.get(key)
    return openSealed(session, Array.isArray(entries) ? (entries as Entry[]).filter(isForConversation) : [])
  }

  async function saveTexts(session: Session | null, key: string, texts: OwnText[]): Promise<void> {
    const store = chatCacheFor(session)
    if (!session || !store) return
    const keys = secure.forAccount(accountId(session))
    const entries = texts.flatMap(entry => {
      if (!entry.secure && !entry.unsure) return [entry]
      // Sealed anew each time: the keys may have been replaced since.
      const sealed = (entry.body && keys.sealUnsent(entry.body)) || entry.sealed
      return sealed ? [{ ...entry, body: '', sealed }] : []
    })
    await (entries.length > 0 ? store.set(key, entries) : store.remove(key))
  }

  return {
    chatCacheFor,
    openSealed,
    loadMailPage,
    saveMailPage,

    async loadSnapshot(session) {
      const snapshot = withoutNulls(await chatCacheFor(session)?.get('snapshot')) as ChatSnapshot | null | undefined
      if (!Array.isArray(snapshot?.conversations)) return null
      return { ...snapshot, conversations: snapshot.conversations.map(row => redactRow(fillConversation(row))) }
    },
    async saveSnapshot(session, companies, conversations) {
      await chatCacheFor(session)?.set('snapshot', {
        companies,
        conversations: conversations.slice(0, SNAPSHOT_ROWS).map(redactRow),
        savedAt: now(),
      } satisfies ChatSnapshot)
    },

    async loadThreadCache(session, ref) {
      const store = chatCacheFor(session)
      const messages = await store?.get(`thread:${ref}`)
      if (!Array.isArray(messages)) return null
      void store?.touch(`thread:${ref}`)
      return (withoutNulls(messages) as Message[]).map(message => stripSecureMessage(fillMessage(message)))
    },
    async saveThreadCache(session, ref, messages) {
      const store = chatCacheFor(session)
      if (!store) return
      const newest = messages.toSorted((a, b) => a.message_seq - b.message_seq).slice(-THREAD_MESSAGES)
      await store.set(`thread:${ref}`, newest.map(stripSecureMessage))
      await store.evict('thread:', THREADS)
    },
    async removeThreadCache(session, ref) {
      await chatCacheFor(session)?.remove(`thread:${ref}`)
    },

    async loadOutbox(session) {
      const entries = await loadTexts<PendingMessage>(session, 'outbox')
      // Without its token nobody could tell a repeated try from a second message.
      return entries.filter(entry => typeof entry.clientToken === 'string')
    },
    saveOutbox: (session, pending) => saveTexts(session, 'outbox', pending),
    loadDrafts: session => loadTexts(session, 'drafts'),
    saveDrafts: (session, drafts) => saveTexts(session, 'drafts', drafts),

    async chatCacheBytes(session) {
      return (await chatCacheFor(session)?.bytes()) ?? null
    },
    async clearChatCache(session) {
      const store = chatCacheFor(session)
      for (const key of (await store?.keys()) ?? []) {
        if (!isTheirs(key)) await store?.remove(key)
      }
      if (session) await dropMailPages(session)
    },
    onDropped: forget => void listeners.push(forget),
    async dropChatCache(session) {
      if (!session) return
      for (const forget of listeners) forget(session)
      await dropMailPages(session)
      await chatCacheFor(session)?.clear()
      stores.delete(chatNamespace(session))
    },
  }
}

/** Under this key lies what somebody has half-written in a feature other than the chat. */
export const halfWrittenKey = (feature: string) => `half-written:${feature}`
/** Under this one lies how they write, for the moments in which the server can't be asked. */
export const WRITING_KEY = 'writing'
/** Under this one lies how they like to see their artifacts, with what they have pinned. */
export const ARTIFACTS_VIEW_KEY = 'artifacts-view'

/** What can't be fetched again, or is wanted before anything can be fetched. */
const isTheirs = (key: string) =>
  ['outbox', 'drafts', WRITING_KEY, ARTIFACTS_VIEW_KEY].includes(key) || key.startsWith(halfWrittenKey(''))

/** The account's name in the database. */
export function chatNamespace(session: Session): string {
  return `${session.baseUrl.replace(/\/+$/, '')}|${session.me.toLowerCase()}`
}

/** A partial row doesn't tell whether its conversation is secure, so its draft isn't written either. */
function redactRow({ ...row }: Conversation): Conversation {
  // It tells what happened in this page.
  delete row.choices
  return row.partial ? { ...row, draft: null } : redactSecureConversation(row)
}

const isForConversation = (entry: unknown) =>
  typeof (entry as { conversationId?: unknown } | null)?.conversationId === 'string'

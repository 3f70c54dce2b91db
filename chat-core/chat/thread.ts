import { ZeltoHttpError } from '../api/client.ts'
import { makeRef, parseRef } from '../api/refs.ts'
import {
  createConversation,
  listMessages,
  postReaction,
  postReadUpTo,
  postTyping,
  removeMessage,
} from '../api/teamChat.ts'
import type { ConversationRef, Message, MessagePage, PendingMessage, ReadMark } from '../api/types.ts'
import { sleep } from '../clock.ts'
import { runWithRetryToast, type RetryTexts } from '../notices/retry.ts'
import { isSecureConversation } from '../secure/conversations.ts'
import type { Drafts } from './drafts.ts'
import type { Lists } from './lists.ts'
import { findMessage, mergeMessages, THREAD_CAP } from './merging.ts'
import { changeRow, DIRECT, findRow, movedTo } from './rows.ts'
import { keepSame } from './sameValue.ts'
import type { Thread, ThreadActions } from './state.ts'
import { flightKey, sameAccount, type ChatCore, type GetChat, type SetChat } from './world.ts'

/** After a long absence so many pages are fetched to close the gap to the messages that are here. */
const GAP_PAGES = 4
const CACHE_PAUSE_MS = 300
const TYPING_PAUSE_MS = 3000

/** The open conversation. `restartStream` is called whenever another one, or none, is open. */
export function createThread(
  set: SetChat,
  get: GetChat,
  core: ChatCore,
  { lists, drafts, restartStream }: { lists: Lists; drafts: Drafts; restartStream(): void },
) {
  const { cache, clock, flights, gate, notices } = core
  /** Counts what the person opened and closed: only the latest takes effect, however late its answers come. */
  let latest = 0
  /** The next refresh reads back to this number; from there down every message is here and as the server has it. */
  let readBackTo = Infinity
  let isAtEnd = true
  let lastTypingAt = -Infinity
  let cacheTimer: unknown = null
  const directChats = new Map<string, Promise<ConversationRef>>()
  /** The read marks that are on their way. */
  const marking = new Map<ConversationRef, number>()

  // Opening and closing

  async function open(text: string, ticket = ++latest): Promise<void> {
    const isSameAccount = sameAccount(get)
    const isLatest = () => ticket === latest && isSameAccount()
    const ref = findRef(text)
    if (!ref) return set({ error: 'Velg selskap for å åpne samtalen.' })
    const { company } = parseRef(ref)
    const row = findRow(get().conversations, ref)
    if (!row && company !== DIRECT && !get().companies.some(({ slug }) => slug === company)) {
      return set({ error: 'Selskapet er ikke tilgjengelig.' })
    }
    if (!row || row.partial) {
      try {
        await lists.fetchRow(ref)
      } catch (error) {
        if (!isLatest()) return
        const moved = movedTo(error)
        if (moved) return open(moved, ticket)
        return set({
          error: error instanceof ZeltoHttpError && !error.isTransient
            ? 'Samtalen finnes ikke, eller du har ikke tilgang.'
            : 'Kunne ikke åpne samtalen.',
        })
      }
      if (!isLatest()) return
    }

    // Opening the open conversation again keeps everything on the screen.
    if (get().thread?.conversationId !== ref) {
      leave()
      drafts.open(ref)
      readBackTo = Infinity
      isAtEnd = true
      set({ activeId: ref, replyTo: null, thread: emptyThread(ref) })
      await fillFromCache(ref)
      if (!isLatest()) return
    }
    await refreshThread()
    if (isLatest()) restartStream()
  }

  /** A bare id must belong to exactly one row. */
  function findRef(text: string): ConversationRef | null {
    if (text.includes(':')) return text
    const matches = get().conversations.filter(row => parseRef(row.conversation_id).id === text)
    return matches.length === 1 ? matches[0]!.conversation_id : null
  }

  /** What has to happen before another conversation takes the place of the open one. */
  function leave(): void {
    drafts.showOnRow(get().activeId)
    if (cacheTimer !== null) writeCache()
  }

  async function fillFromCache(ref: ConversationRef): Promise<void> {
    const isCurrent = sameAccount(get)
    const cached = await cache.loadThreadCache(get().session, ref)
    const thread = get().thread
    // An answer of the server that came first wins.
    if (!cached?.length || !isCurrent() || thread?.conversationId !== ref || thread.messages.length > 0) return
    readBackTo = cached[0]!.message_seq
    set({
      thread: {
        ...thread,
        messages: core.keys().decryptMessages(ref, cached),
        lastMessageSeq: cached.at(-1)!.message_seq,
        hasMore: readBackTo > 1,
      },
    })
  }

  function writeCache(): void {
    clock.clearTimeout(cacheTimer)
    cacheTimer = null
    const { session, thread } = get()
    if (thread) void cache.saveThreadCache(session, thread.conversationId, thread.messages)
  }

  // Messages that arrive

  /**
   * Takes in messages that the server sent: into the thread when their conversation is open, and out of the outbox the
   * entries that they came from.
   */
  function take(ref: ConversationRef, incoming: Message[]): void {
    const messages = readable(ref, incoming)
    set(state => {
      const { thread } = state
      const pending = withoutArrived(state.pending, incoming)
      if (thread?.conversationId !== ref) return { pending }
      return { pending, thread: withMessages(thread, mergeMessages(thread.messages, messages, capFor(thread))) }
    })
    const thread = get().thread
    if (thread?.conversationId !== ref) return
    keepCached()
    // Something before these messages is missing here.
    if (thread.loaded && !isComplete(thread)) void refreshThread()
  }

  /** Decrypts messages. Those that this device has just sent can only be read by the text that it kept. */
  function readable(ref: ConversationRef, incoming: Message[]): Message[] {
    const keys = core.keys()
    for (const message of incoming) {
      const own = get().pending.find(entry => entry.clientToken === message.client_token)
      if (!message.ciphertext || !own?.body) continue
      const { message_seq: seq, sender_email: sender, created_at: at } = message
      keys.recordOwn(ref, seq, { text: own.body, mentions: own.envelope?.mentions, sender, at })
    }
    return keys.decryptMessages(ref, incoming.map(message => ({ ...message, conversation_id: ref })))
  }

  /** Somebody who reads further back must not lose the messages there. */
  const capFor = (thread: Thread) => (isAtEnd ? Math.max(THREAD_CAP, thread.messages.length) : Infinity)

  function isComplete({ messages }: Thread): boolean {
    while (findMessage(messages, readBackTo)) readBackTo += 1
    return (messages.at(-1)?.message_seq ?? 0) < readBackTo
  }

  function keepCached(): void {
    cacheTimer ??= clock.setTimeout(writeCache, CACHE_PAUSE_MS)
  }

  // Fetching

  async function refreshThread(): Promise<void> {
    const { activeId: ref, session } = get()
    if (!ref || gate.isRateLimited()) return
    await flights.run(flightKey(session, `thread:${ref}`), () => fetchNewest(ref))
  }

  async function fetchNewest(ref: ConversationRef): Promise<void> {
    const isCurrent = sameAccount(get)
    const isOpen = () => isCurrent() && get().activeId === ref
    const before = get().thread
    if (!isOpen() || !before) return
    try {
      const page = await listMessages(get().client, ref)
      if (!isCurrent()) return
      set({ offline: false })
      const messages = page.messages ?? []
      let hasMore = page.has_more ?? false
      for (let pages = 1; isOpen() && hasMore && isAfterGap(messages); pages++) {
        if (isAtEnd && pages >= GAP_PAGES) break
        const older = await listMessages(get().client, ref, { beforeSeq: messages[0]!.message_seq })
        messages.unshift(...(older.messages ?? []))
        hasMore = Boolean(older.has_more && older.messages?.length)
      }
      if (isOpen()) takePage(ref, before, { ...page, messages, has_more: hasMore })
    } catch (error) {
      if (isCurrent()) reportQuietly(error, 'kunne ikke hente meldingene')
    }
  }

  /** Whether messages are missing between these and the older ones of the thread. */
  const isAfterGap = (messages: Message[]) =>
    Boolean(get().thread?.messages.length && messages.length && messages[0]!.message_seq > readBackTo)

  /** `before` is the thread as it was when the page was asked for: what changed since is newer than the page. */
  function takePage(ref: ConversationRef, before: Thread, page: MessagePage & { messages: Message[] }): void {
    const first = page.messages[0]?.message_seq ?? 0
    const isGap = Boolean(page.has_more) && isAfterGap(page.messages)
    const incoming = readable(ref, page.messages)
    set(state => {
      const thread = state.thread!
      const unchanged = incoming.filter(({ message_seq: seq }) =>
        findMessage(thread.messages, seq) === findMessage(before.messages, seq))
      const kept = isGap ? thread.messages.filter(message => message.message_seq >= first) : thread.messages
      const messages = mergeMessages(kept, unchanged, capFor(thread))
      const oldest = messages[0]?.message_seq ?? 0
      const isCut = oldest > Math.min(first, kept[0]?.message_seq ?? first)
      return {
        pending: withoutArrived(state.pending, page.messages),
        thread: keepSame(thread, {
          ...thread,
          messages,
          typing: thread.typing === before.typing ? (page.typing ?? []) : thread.typing,
          presence: page.presence ?? {},
          readState: laterMarks(thread.readState, page.read_state ?? []),
          lastReadSeq: Math.max(thread.lastReadSeq, page.last_read_seq ?? 0),
          lastMessageSeq: Math.max(thread.lastMessageSeq, page.last_message_seq ?? 0),
          pinnedMessage: thread.pinnedMessage === before.pinnedMessage
            ? (page.pinned_message ?? null)
            : thread.pinnedMessage,
          hasMore: isCut || (oldest < first ? thread.hasMore : Boolean(page.has_more)),
          loaded: true,
        }),
      }
    })
    // What was here before the server answered is settled, even where the server doesn't know it.
    const last = Math.max(page.messages.at(-1)?.message_seq ?? 0, before.messages.at(-1)?.message_seq ?? 0)
    readBackTo = Math.max(last + 1, readBackTo === Infinity ? 0 : readBackTo)
    const thread = get().thread!
    if (thread.messages !== before.messages) keepCached()
    if (!isComplete(thread)) void refreshThread()
  }

  async function loadOlder(): Promise<void> {
    const { client, thread } = get()
    const first = thread?.messages[0]?.message_seq ?? 0
    if (!thread || thread.loadingOlder || !thread.hasMore || first <= 1) return
    const ref = thread.conversationId
    const isCurrent = sameAccount(get)
    const changeThread = (change: (thread: Thread) => Partial<Thread>) => {
      if (!isCurrent()) return
      set(state => (state.thread?.conversationId === ref ? { thread: { ...state.thread, ...change(state.thread) } } : {}))
    }
    changeThread(() => ({ loadingOlder: true }))
    try {
      const page = await listMessages(client, ref, { beforeSeq: first })
      const messages = readable(ref, page.messages ?? [])
      changeThread(now => ({
        loadingOlder: false,
        // The page fits only under the message that it was asked for.
        ...(now.messages[0]?.message_seq === first && {
          messages: mergeMessages(now.messages, messages, Infinity),
          hasMore: page.has_more ?? false,
        }),
      }))
    } catch {
      // Scrolling on asks again.
      changeThread(() => ({ loadingOlder: false }))
    }
  }

  function reportQuietly(error: unknown, text: string): void {
    if (!(error instanceof ZeltoHttpError)) throw error
    if (error.status === 0) set({ offline: true })
    else if (!error.isTransient) set({ error: text })
  }

  // What the person does with messages

  const act = (key: string, texts: RetryTexts, action: () => Promise<unknown>) =>
    runWithRetryToast(notices, key, texts, action, { retry: true, gate, sleep: ms => sleep(clock, ms) })

  async function markRead(seq: number): Promise<void> {
    const { activeId: ref, client, thread } = get()
    if (!ref || !seq || Math.max(thread?.lastReadSeq ?? 0, marking.get(ref) ?? 0) >= seq) return
    const isCurrent = sameAccount(get)
    marking.set(ref, seq)
    const isMarked = await act('read', { failed: 'Kunne ikke merke som lest' }, () => postReadUpTo(client, ref, seq))
    if (marking.get(ref) === seq) marking.delete(ref)
    if (!isMarked || !isCurrent()) return
    set(state => {
      const row = findRow(state.conversations, ref)
      const unread = row?.unread_count ?? 0
      // An earlier mark may be confirmed after a later one.
      const readTo = Math.max(row?.last_read_seq ?? 0, seq)
      const left = Math.min(unread, Math.max(0, (row?.last_message_seq ?? 0) - readTo))
      return {
        conversations: changeRow(state.conversations, ref, () => ({ last_read_seq: readTo, unread_count: left })),
        unreadTotal: Math.max(0, state.unreadTotal - (unread - left)),
        ...(state.thread?.conversationId === ref && {
          thread: { ...state.thread, lastReadSeq: Math.max(state.thread.lastReadSeq, seq) },
        }),
      }
    })
  }

  // Direct conversations

  const findDirect = (email: string, secure: boolean) =>
    get().conversations.find(row =>
      row.kind === 'direct'
      && parseRef(row.conversation_id).company === DIRECT
      && isSecureConversation(row) === secure
      && row.participants?.some(member => member.member_email.toLowerCase() === email.toLowerCase()))?.conversation_id

  /** Two quick presses create one conversation. */
  function createDirect(email: string, fallbackCompany: string | undefined, secure: boolean): Promise<ConversationRef> {
    const key = [get().adoption, secure ? 'secure' : 'standard', email.toLowerCase()].join(':')
    const running = directChats.get(key)
    if (running) return running
    const creation = createDirectNow(email, fallbackCompany, secure).finally(() => directChats.delete(key))
    directChats.set(key, creation)
    return creation
  }

  async function createDirectNow(email: string, fallbackCompany: string | undefined, secure: boolean) {
    const { client } = get()
    const createIn = async (company: string) => {
      const answer = await createConversation(client.forCompany(company), {
        kind: 'direct',
        memberEmails: [email],
        mode: secure ? 'secure' : undefined,
      })
      return makeRef(company, answer?.conversation?.conversation_id ?? '')
    }
    const isUnknown = (error: unknown) =>
      error instanceof ZeltoHttpError && error.status === 400 && error.code === 'unknown_recipient'
    const isCurrent = sameAccount(get)
    const hasFallback = !secure && Boolean(fallbackCompany) && fallbackCompany !== DIRECT
    try {
      const ref = await createIn(DIRECT).catch(error => {
        if (!isUnknown(error) || !hasFallback) throw error
        return createIn(fallbackCompany!)
      })
      if (isCurrent()) await lists.actions.refreshConversations()
      return ref
    } catch (error) {
      const text = isUnknown(error) && !hasFallback ? 'Personen kan ikke nås herfra.' : 'Kunne ikke åpne samtalen.'
      if (isCurrent()) set({ error: text })
      throw error
    }
  }

  const actions: ThreadActions = {
    openConversation: text => open(text),
    closeConversation() {
      latest += 1
      leave()
      set({ activeId: null, thread: null, replyTo: null })
      restartStream()
    },
    refreshThread,
    receiveMessage: (ref, message) => take(ref, [message]),
    loadOlder,
    setAtEnd(value) {
      isAtEnd = value
    },
    setReplyTo: message => set({ replyTo: message }),

    async react(seq, emoji) {
      const { activeId: ref, client } = get()
      if (!ref) return
      const texts = { failed: 'Kunne ikke reagere', retrying: 'Kunne ikke reagere. Prøver igjen …' }
      await act('react', texts, () => postReaction(client, ref, seq, emoji))
      await refreshThread()
    },
    async deleteMessage(seq) {
      const { activeId: ref, client } = get()
      if (!ref) return
      const isCurrent = sameAccount(get)
      const texts = {
        failed: 'Kunne ikke slette meldingen',
        retrying: 'Kunne ikke slette meldingen. Prøver igjen …',
      }
      const isDeleted = await act('delete', texts, () => removeMessage(client, ref, seq))
      if (!isCurrent()) return
      await Promise.all([refreshThread(), isDeleted && lists.actions.refreshConversationRow(ref)])
    },
    markRead,
    async notifyTyping() {
      const { activeId: ref, client } = get()
      const now = clock.now()
      if (!ref || now - lastTypingAt < TYPING_PAUSE_MS) return
      lastTypingAt = now
      await postTyping(client, ref).catch(() => undefined)
    },
    async startDirect(email, fallbackCompany, { secure = false } = {}) {
      const ticket = ++latest
      const isCurrent = sameAccount(get)
      const ref = findDirect(email, secure) ?? (await createDirect(email, fallbackCompany, secure))
      if (ticket === latest && isCurrent()) await open(ref, ticket)
    },
  }

  return {
    actions,
    take,
    /** Another account opens. */
    reset(): void {
      latest += 1
      marking.clear()
      leave()
    },
  }
}

export type ThreadPart = ReturnType<typeof createThread>

const emptyThread = (conversationId: ConversationRef): Thread => ({
  conversationId,
  messages: [],
  typing: [],
  presence: {},
  readState: [],
  lastReadSeq: 0,
  lastMessageSeq: 0,
  pinnedMessage: null,
  hasMore: false,
  loadingOlder: false,
  loaded: false,
})

const withMessages = (thread: Thread, messages: Message[]): Thread =>
  keepSame(thread, {
    ...thread,
    messages,
    lastMessageSeq: Math.max(thread.lastMessageSeq, messages.at(-1)?.message_seq ?? 0),
  })

/** The outbox without the entries that these messages came from. */
function withoutArrived(pending: PendingMessage[], messages: readonly Message[]): PendingMessage[] {
  const tokens = new Set(messages.map(message => message.client_token))
  return pending.some(entry => tokens.has(entry.clientToken))
    ? pending.filter(entry => !tokens.has(entry.clientToken))
    : pending
}

/** A mark never goes back, whichever way it came. */
const laterMarks = (known: ReadMark[], answered: ReadMark[]): ReadMark[] =>
  answered.map(mark => {
    const own = known.find(one => one.member_email === mark.member_email)
    return own && own.last_read_seq >= mark.last_read_seq ? own : mark
  })

import { fillMessage, isMessage, listIn } from '../api/answers.ts'
import { ZeltoHttpError, type ApiClient } from '../api/client.ts'
import { listMessages, type PageOptions } from '../api/teamChat.ts'
import type { ConversationRef, Message, MessagePage, PendingMessage, ReadMark, Wire } from '../api/types.ts'
import { keepSame } from '../values.ts'
import { sameAccount } from './accountChange.ts'
import { findMessage, mergeMessages, THREAD_CAP } from './merging.ts'
import type { Thread } from './state.ts'
import { flightKey, followMove, withSecureRows, type ChatCore, type GetChat, type SetChat } from './world.ts'

/** So many pages are fetched to close the gap after a long absence, and to find out what has changed unseen. */
const GAP_PAGES = 4
const CACHE_PAUSE_MS = 300

/** The messages of the open conversation, whichever way they come: cached, fetched, sent from here or told live. */
export function createThreadMessages(set: SetChat, get: GetChat, core: ChatCore) {
  const { cache, clock, flights, gate } = core
  /**
   * The number that the next refresh has to read back to. Below it the thread has no gap, and every message was read
   * from the server since the conversation was opened.
   */
  let readBackTo = Infinity
  /** From here on the next refresh reads anew what is loaded: it may have changed without anybody telling. */
  let doubtedFrom = Infinity
  let isAtEnd = true
  let cacheTimer: unknown = null
  /** For each fetch under way, what was told since it began. */
  const fetches = new Set<ThreadChange[]>()

  // What arrives by itself

  /**
   * Takes in messages that the server sent: into the thread when their conversation is open, and out of the outbox the
   * entries that they came from.
   */
  function take(ref: ConversationRef, incoming: Wire<Message>[]): void {
    const messages = readable(ref, incoming)
    set(({ pending, thread }) => ({
      pending: withoutArrived(pending, incoming),
      ...(thread?.conversationId === ref && {
        thread: withMessages(thread, mergeMessages(thread.messages, messages.filter(fitsInto(thread)), capFor(thread))),
      }),
    }))
    const { thread } = get()
    if (thread?.conversationId !== ref) return
    cacheSoon()
    // Before the first page nobody knows what is missing between these.
    if (!thread.loaded) readBackTo = Math.min(readBackTo, thread.messages[0]?.message_seq ?? Infinity)
    else if (hasGap(thread)) void refreshThread()
  }

  /** Fetches messages. `renew` answers the thread with what was told since, which is newer than any page. */
  async function fetching(fetch: (renew: ThreadChange) => Promise<void>): Promise<void> {
    const told: ThreadChange[] = []
    fetches.add(told)
    try {
      await fetch(thread => told.reduce((renewed, apply) => apply(renewed), thread))
    } finally {
      fetches.delete(told)
    }
  }

  /** Decrypts messages. Those that this device has just sent can only be read by the text that it kept. */
  function readable(ref: ConversationRef, incoming: readonly Wire<Message>[]): Message[] {
    const keys = core.keys()
    for (const message of incoming) {
      const own = get().pending.find(entry => entry.clientToken === message.client_token)
      if (!message.ciphertext || !own?.body) continue
      const { message_seq: seq, sender_email: sender, created_at: at } = message
      keys.recordOwn(ref, seq, { text: own.body, mentions: own.envelope?.mentions, sender, at })
    }
    return keys.decryptMessages(ref, incoming.map(message => ({ ...fillMessage(message), conversation_id: ref })))
  }

  /** Somebody who reads further back must not lose the messages there. */
  const capFor = (thread: Thread) => (isAtEnd ? Math.max(THREAD_CAP, thread.messages.length) : Infinity)

  /** Counts the messages that follow without a gap as known, and answers whether others stand behind one. */
  function hasGap({ messages }: Thread): boolean {
    while (findMessage(messages, readBackTo)) readBackTo += 1
    return (messages.at(-1)?.message_seq ?? 0) >= readBackTo
  }

  // What is fetched

  async function refreshThread(): Promise<void> {
    const { activeId: ref, session } = get()
    if (!ref || gate.isRateLimited()) return
    await flights.run(flightKey(session, `thread:${ref}`), () => fetching(renew => fetchNewest(ref, renew)))
  }

  async function fetchNewest(ref: ConversationRef, renew: ThreadChange): Promise<void> {
    const isCurrent = sameAccount(get)
    const isOpen = () => isCurrent() && get().activeId === ref
    const before = get().thread
    if (!isOpen() || !before) return
    try {
      const page = await readPage(get().client, ref)
      if (!isCurrent()) return
      set({ offline: false })
      let { messages } = page
      let hasMore = page.has_more ?? false
      for (let pages = 1; isOpen() && hasMore; pages += 1) {
        const isGap = isBehindGap(messages)
        if (!isGap && (messages[0]?.message_seq ?? 0) <= doubtedFrom) break
        // Only somebody who reads further up needs every message in between.
        if (pages >= GAP_PAGES && (isAtEnd || !isGap)) break
        const older = await readPage(get().client, ref, { beforeSeq: messages[0]!.message_seq })
        messages = [...older.messages, ...messages]
        hasMore = Boolean(older.has_more && older.messages.length)
      }
      if (isOpen()) takePage(ref, before, { ...page, messages, has_more: hasMore }, renew)
    } catch (error) {
      if (!(error instanceof ZeltoHttpError)) throw error
      const moved = followMove(core.keys(), ref, error)
      if (moved && moved !== ref && isOpen()) void get().openConversation(moved, { movedFrom: ref })
      else if (isCurrent() && error.status === 0) set({ offline: true })
      else if (isOpen() && !error.isTransient) set({ error: 'kunne ikke hente meldingene' })
    }
  }

  /** Whether messages are missing between these and the older ones of the thread. */
  const isBehindGap = ([first]: readonly Wire<Message>[]) =>
    Boolean(get().thread?.messages.length && first && first.message_seq > readBackTo)

  /** `before` is the thread as it was when the page was asked for: what changed since is newer than the page. */
  function takePage(ref: ConversationRef, before: Thread, page: UsablePage, renew: ThreadChange): void {
    const first = page.messages[0]?.message_seq ?? 0
    const hasMore = page.has_more ?? false
    const isApart = hasMore && isBehindGap(page.messages)
    const incoming = readable(ref, page.messages)
    set(({ conversations, pending, thread }) => {
      if (!thread) return {}
      const isOutdated = ({ message_seq: seq }: Message) =>
        before.loaded && findMessage(thread.messages, seq) !== findMessage(before.messages, seq)
      const kept = isApart ? thread.messages.filter(message => message.message_seq >= first) : thread.messages
      const messages = mergeMessages(kept, incoming.filter(message => !isOutdated(message)), capFor(thread))
      const oldest = messages[0]?.message_seq ?? 0
      const isCut = oldest > Math.min(first, kept[0]?.message_seq ?? first)
      return {
        pending: withoutArrived(pending, page.messages),
        // The texts of encrypted messages come and go with the messages.
        conversations: withSecureRows(core.keys(), conversations),
        thread: renew(keepSame(thread, {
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
          // Only who holds the oldest message knows whether there are older ones.
          hasMore: isCut || (oldest < first ? thread.hasMore : hasMore),
          loaded: true,
        })),
      }
    })
    const thread = get().thread!
    // What was here before the server answered is settled, even if the server doesn't know it.
    const last = Math.max(page.messages.at(-1)?.message_seq ?? 0, before.messages.at(-1)?.message_seq ?? 0)
    readBackTo = Math.max(last + 1, readBackTo === Infinity ? 0 : readBackTo)
    doubtedFrom = Infinity
    if (thread.messages !== before.messages) cacheSoon()
    if (hasGap(thread)) void refreshThread()
  }

  const loadOlder = () => fetching(fetchOlder)

  async function fetchOlder(renew: ThreadChange): Promise<void> {
    const { client, thread } = get()
    const first = thread?.messages[0]?.message_seq ?? 0
    if (!thread || thread.loadingOlder || !thread.hasMore || first <= 1) return
    const ref = thread.conversationId
    const isCurrent = sameAccount(get)
    const show = (next: ThreadChange) => {
      if (!isCurrent()) return
      set(state => (state.thread?.conversationId === ref ? { thread: next(state.thread) } : {}))
    }
    show(now => ({ ...now, loadingOlder: true }))
    try {
      const page = await readPage(client, ref, { beforeSeq: first })
      const older = readable(ref, page.messages)
      show(now => {
        // The page fits only under the message that it was asked for.
        if (now.messages[0]?.message_seq !== first) return { ...now, loadingOlder: false }
        const messages = mergeMessages(now.messages, older, Infinity)
        return renew({ ...now, loadingOlder: false, messages, hasMore: page.has_more ?? false })
      })
    } catch {
      // Scrolling on asks again.
      show(now => ({ ...now, loadingOlder: false }))
    }
  }

  // What is cached

  async function fillFromCache(ref: ConversationRef): Promise<void> {
    const isCurrent = sameAccount(get)
    const cached = await cache.loadThreadCache(get().session, ref)
    const { thread } = get()
    // An answer of the server that came first wins.
    if (!cached?.length || !isCurrent() || thread?.conversationId !== ref || thread.messages.length > 0) return
    readBackTo = cached[0]!.message_seq
    const messages = core.keys().decryptMessages(ref, cached)
    set({ thread: { ...withMessages(thread, messages), hasMore: readBackTo > 1 } })
  }

  function cacheSoon(): void {
    cacheTimer ??= clock.setTimeout(writeCache, CACHE_PAUSE_MS)
  }

  function writeCache(): void {
    clock.clearTimeout(cacheTimer)
    cacheTimer = null
    const { session, thread } = get()
    // Before the first answer the cache may know more than the thread.
    if (thread?.loaded) void cache.saveThreadCache(session, thread.conversationId, thread.messages)
  }

  return {
    take,
    /** A change of messages was told. Pages on their way may bring them, or bring them anew, as they were before. */
    remember(apply: ThreadChange): void {
      for (const told of fetches) told.push(apply)
    },
    /** Nobody tells what has changed from this message on, or among all that are here. The next refresh finds it out. */
    doubt(seq = get().thread?.messages[0]?.message_seq ?? Infinity): void {
      doubtedFrom = Math.min(doubtedFrom, seq)
    },
    refreshThread,
    loadOlder,
    setAtEnd(value: boolean): void {
      isAtEnd = value
    },

    /** Shows the cached messages of a conversation that has just been opened. */
    open(ref: ConversationRef): Promise<void> {
      readBackTo = Infinity
      doubtedFrom = Infinity
      isAtEnd = true
      return fillFromCache(ref)
    },
    /** Before another conversation takes the place of the open one. */
    leave(): void {
      if (cacheTimer !== null) writeCache()
    },
  }
}

export type ThreadMessages = ReturnType<typeof createThreadMessages>

export type ThreadChange = (thread: Thread) => Thread
type UsablePage = MessagePage & { messages: Wire<Message>[] }

async function readPage(client: ApiClient, ref: ConversationRef, options?: PageOptions): Promise<UsablePage> {
  const page = await listMessages(client, ref, options)
  return { ...page, messages: listIn(page, 'messages', isMessage) }
}

const withMessages = (thread: Thread, messages: Message[]): Thread =>
  keepSame(thread, {
    ...thread,
    messages,
    lastMessageSeq: Math.max(thread.lastMessageSeq, messages.at(-1)?.message_seq ?? 0),
    // The oldest may have left the memory; the server has them still.
    hasMore: thread.hasMore || (messages[0]?.message_seq ?? 0) > (thread.messages[0]?.message_seq ?? Infinity),
  })

/** A message from before the loaded ones comes with its page: alone, it would hide that others are missing behind it. */
function fitsInto({ hasMore, messages }: Thread): (message: Message) => boolean {
  const first = hasMore ? (messages[0]?.message_seq ?? 0) : 0
  return ({ message_seq: seq }) => seq >= first
}

/** The outbox without the entries that these messages came from. */
function withoutArrived(pending: PendingMessage[], messages: readonly Wire<Message>[]): PendingMessage[] {
  const tokens = new Set(messages.map(message => message.client_token))
  return pending.some(entry => tokens.has(entry.clientToken))
    ? pending.filter(entry => !tokens.has(entry.clientToken))
    : pending
}

/** A mark never goes back, whichever way it came. */
const laterMarks = (known: readonly ReadMark[], answered: readonly ReadMark[]): ReadMark[] =>
  answered.map(mark => {
    const own = known.find(one => one.member_email === mark.member_email)
    return own && own.last_read_seq >= mark.last_read_seq ? own : mark
  })

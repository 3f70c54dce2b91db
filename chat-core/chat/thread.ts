/*
 * Turns what the person does with a conversation into state changes and server calls. Opening
 * finds the ref, fetches a row that is missing or partial, swaps an empty thread into the state,
 * fills it from the cache, refreshes it from the server and then starts realtime. The counter
 * `latest` is shared by opening, closing, starting a direct chat and the account reset; slow work
 * holds its ticket against it after waiting and stops once overtaken. The messages themselves are
 * kept by the `messages` part, while read marks, reactions and deletions go through one retry
 * helper.
 */
import { ZeltoHttpError } from '../api/client.ts'
import { isRef, parseRef } from '../api/refs.ts'
import { postReaction, postReadUpTo, postTyping, removeMessage } from '../api/teamChat.ts'
import type { ConversationRef } from '../api/types.ts'
import { sleep } from '../clock.ts'
import { runWithRetryToast, type RetryTexts } from '../notices/retry.ts'
import { sameAccount } from './accountChange.ts'
import { createDirectChats } from './directChats.ts'
import type { Drafts } from './drafts.ts'
import type { Events } from './events.ts'
import type { Lists } from './lists.ts'
import { changeRow, DIRECT, findRow, NOT_THERE } from './rows.ts'
import type { Thread, ThreadActions } from './state.ts'
import type { ThreadMessages } from './threadMessages.ts'
import { followMove, type ChatCore, type GetChat, type SetChat } from './world.ts'

const TYPING_PAUSE_MS = 3000

type Parts = { lists: Lists; drafts: Drafts; messages: ThreadMessages; events: Events }

/** Opening and closing conversations, and what the person does in the open one. */
export function createThread(set: SetChat, get: GetChat, core: ChatCore, parts: Parts) {
  const { clock, gate, notices } = core
  const { lists, drafts, messages, events } = parts
  const { refreshThread, loadOlder, setAtEnd } = messages
  const findOrCreateDirect = createDirectChats(set, get, { lists })
  /** Counts what the person opened and closed: only the latest takes effect, however late its answers come. */
  let latest = 0
  // Minus infinity lets the first signal through, whatever the clock says.
  let lastTypingAt = -Infinity
  /** The read marks that are on their way. */
  const marking = new Map<ConversationRef, number>()

  /** A conversation that has moved from another ref takes along what the person has begun there. */
  async function open(text: string, movedFrom: ConversationRef | null = null, ticket = ++latest): Promise<void> {
    const isSameAccount = sameAccount(get)
    // Has to be asked again after every await below, since the person or the account may have
    // moved on meanwhile.
    const isLatest = () => ticket === latest && isSameAccount()
    // A link may come while the account still opens, and its rows with it.
    if (!get().conversations.some(row => row.conversation_id === text)) await lists.whenFilled()
    if (!isLatest()) return
    const ref = findRef(text)
    if (!ref) return set({ error: 'Velg selskap for å åpne samtalen.' })
    const { company } = parseRef(ref)
    const { companies, conversations, stale } = get()
    const row = findRow(conversations, ref)
    // Cached companies may lack the newest.
    const isElsewhere = company !== DIRECT && companies.length > 0 && !companies.some(({ slug }) => slug === company)
    // Refuses without asking the server only when the company list can be relied on. A known row,
    // a move or stale data goes on.
    if (!row && !movedFrom && !stale && isElsewhere) {
      return set({ error: 'Selskapet er ikke tilgjengelig.' })
    }
    if (!row || row.partial) {
      try {
        await lists.fetchRow(ref)
      } catch (error) {
        if (!isLatest()) return
        const moved = followMove(core.keys(), ref, error)
        // Hands on the same ticket, so the redirect is still the same opening and a newer one
        // still wins over it.
        if (moved) return open(moved, ref, ticket)
        const isRefused = error instanceof ZeltoHttpError && !error.isTransient
        return set({ error: isRefused ? NOT_THERE : 'Kunne ikke åpne samtalen.' })
      }
      if (!isLatest()) return
    }

    if (get().error === NOT_THERE) set({ error: null })
    // Opening the open conversation again keeps everything on the screen.
    if (get().thread?.conversationId !== ref) {
      // Has to come before the state changes: it reads the old `activeId` for the draft, and a
      // waiting cache write takes the old thread from the state.
      leave()
      if (movedFrom) drafts.move(movedFrom, ref)
      drafts.open(ref, { isCached: row !== undefined && !row.partial })
      const replyTo = movedFrom && get().activeId === movedFrom ? get().replyTo : null
      // The empty thread must be in place before `messages.open`, which fills in cached messages
      // only if the thread has this ref and holds none yet.
      set({ activeId: ref, replyTo, thread: emptyThread(ref) })
      // The person may have written more on another device since the list came.
      if (row && !row.partial) void lists.actions.refreshConversationRow(ref)
      await messages.open(ref)
      if (!isLatest()) return
    }
    await refreshThread()
    if (isLatest()) events.actions.startRealtime()
  }

  const countRequest = () => set(({ openRequests }) => ({ openRequests: openRequests + 1 }))

  /** A bare id must belong to exactly one row. */
  function findRef(text: string): ConversationRef | null {
    if (isRef(text)) return text
    const matches = get().conversations.filter(row => parseRef(row.conversation_id).id === text)
    // If two companies each have a row with id 7, a bare "7" gives null and the person is asked to
    // choose a company.
    return matches.length === 1 ? matches[0]!.conversation_id : null
  }

  /** What has to happen before another conversation takes the place of the open one. */
  function leave(): void {
    drafts.showOnRow(get().activeId)
    messages.leave()
  }

  const attempt = (key: string, texts: RetryTexts, action: () => Promise<unknown>) =>
    runWithRetryToast(notices, key, texts, action, { retry: true, gate, sleep: ms => sleep(clock, ms) })

  async function markRead(seq: number): Promise<void> {
    const { activeId: ref, client, thread } = get()
    // Skips a mark that is already confirmed or on its way. With 40 confirmed and 45 under way, 43
    // is dropped and 46 is sent.
    if (!ref || !seq || Math.max(thread?.lastReadSeq ?? 0, marking.get(ref) ?? 0) >= seq) return
    const isCurrent = sameAccount(get)
    marking.set(ref, seq)
    const isMarked = await attempt('read', { failed: 'Kunne ikke merke som lest' }, () => postReadUpTo(client, ref, seq))
    // Runs after a failure too, so the same mark can be tried again. If a later mark has replaced
    // this one, its entry stays.
    if (marking.get(ref) === seq) marking.delete(ref)
    if (!isMarked || !isCurrent()) return
    set(state => {
      const row = findRow(state.conversations, ref)
      const unread = row?.unread_count ?? 0
      // An earlier mark may be confirmed after a later one.
      const readTo = Math.max(row?.last_read_seq ?? 0, seq)
      // With the last message at 50, 8 unread and read up to 47, min(8, 3) leaves 3, and the total
      // falls by 5. The count never rises here.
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

  const actions: ThreadActions = {
    openConversation(text, { movedFrom } = {}) {
      if (!movedFrom) countRequest()
      return open(text, movedFrom)
    },
    closeConversation() {
      // Makes an opening that is still waiting give up instead of bringing its conversation back.
      latest += 1
      leave()
      set({ activeId: null, thread: null, replyTo: null })
      events.actions.startRealtime()
    },
    refreshThread,
    loadOlder,
    setAtEnd,
    receiveMessage: (ref, message) => messages.take(ref, [message]),
    setReplyTo: message => set({ replyTo: message }),

    async react(seq, emoji) {
      const { activeId: ref, client } = get()
      if (!ref) return
      const texts = { failed: 'Kunne ikke reagere', retrying: 'Kunne ikke reagere. Prøver igjen …' }
      await attempt('react', texts, () => postReaction(client, ref, seq, emoji))
      // Refreshes even when the reaction failed.
      await refreshThread()
    },
    async deleteMessage(ref, seq) {
      const { client } = get()
      const isCurrent = sameAccount(get)
      const failed = 'Kunne ikke slette meldingen'
      const texts = { failed, retrying: `${failed}. Prøver igjen …` }
      const isDeleted = await attempt('delete', texts, () => removeMessage(client, ref, seq))
      const isUntold = get().activeId === ref && !get().connected
      // Without a live connection no event tells of the deletion. The doubt must be set before the
      // refresh below, which then reads back as far as this message.
      if (isDeleted && isCurrent() && isUntold) messages.doubt(seq)
      if (isCurrent()) await Promise.all([refreshThread(), isDeleted && lists.actions.refreshConversationRow(ref)])
    },
    markRead,
    async notifyTyping() {
      const { activeId: ref, client } = get()
      const now = clock.now()
      if (!ref || now - lastTypingAt < TYPING_PAUSE_MS) return
      // Set before sending, so a failed signal also starts the pause. After one at 10000, a call
      // at 12999 is dropped and one at 13000 goes out.
      lastTypingAt = now
      // Nobody misses a typing signal.
      await postTyping(client, ref).catch(() => undefined)
    },
    async startDirect(email, fallbackCompany, { secure = false, isWanted = () => true } = {}) {
      // Taken before the lookup, so whatever is opened or closed meanwhile wins. `open` gets the
      // same ticket and doesn't raise the counter again.
      const ticket = ++latest
      const isCurrent = sameAccount(get)
      const ref = await findOrCreateDirect({ email, fallbackCompany, secure })
      if (ticket !== latest || !isCurrent() || !isWanted()) return
      countRequest()
      await open(ref, null, ticket)
    },
  }

  return {
    actions,
    /** Another account opens. */
    reset(): void {
      latest += 1
      // Marks under way for the old account must not hold back those of the next.
      marking.clear()
      leave()
    },
  }
}

export type ThreadPart = ReturnType<typeof createThread>

/**
 * `loaded` stays false until the first page from the server is taken in, even when cached messages
 * are shown; until then the thread isn't written to the cache.
 */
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

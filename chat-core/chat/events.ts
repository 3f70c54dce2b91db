import { fillMessage, isMessage } from '../api/answers.ts'
import type { ApiClient } from '../api/client.ts'
import { runEventStream } from '../api/ndjson.ts'
import { makeRef, parseRef } from '../api/refs.ts'
import type { ConversationRef, Message, Reaction, Wire } from '../api/types.ts'
import { readJson } from '../values.ts'
import type { Lists } from './lists.ts'
import { findMessage, mergeMessages } from './merging.ts'
import type { Outbox } from './outbox.ts'
import { findRow } from './rows.ts'
import type { EventActions, Thread } from './state.ts'
import type { ThreadMessages } from './threadMessages.ts'
import { withSecureRows, type ChatCore, type GetChat, type SetChat } from './world.ts'

/** What the server tells about one conversation while it is open. `id` is the position in its log. */
export type ConversationEvent = { id?: number; conversation_id?: string; company?: string } & (
  | { event: 'message'; message?: Wire<Message>; client_token?: string | null }
  | { event: 'edit' | 'delete'; message?: Wire<Message> }
  | { event: 'reaction'; message_seq?: number; reactions?: Reaction[] }
  | { event: 'read'; member_email?: string; last_read_seq?: number }
  | { event: 'typing'; who?: string[] }
)
export type ChangedEvent = {
  event: 'changed'
  scope?: 'user' | 'conversation'
  conversation_id?: string
  company?: string
  cursor?: unknown
}
export type ChatEvent = ConversationEvent | ChangedEvent | { event: 'hello'; cursor?: unknown }

const CONVERSATION_EVENTS: readonly string[] = ['message', 'edit', 'delete', 'reaction', 'read', 'typing']

/** A burst of events is taken in once a frame. */
const FRAME_MS = 17
const LISTS_PAUSE_MS = 300
const THREAD_PAUSE_MS = 150

/** The event stream of the account, and what follows from the events. */
export function createEvents(
  set: SetChat,
  get: GetChat,
  core: ChatCore,
  { lists, messages, outbox }: { lists: Lists; messages: ThreadMessages; outbox: Outbox },
) {
  const { clock } = core
  let stopStream: (() => void) | null = null
  /** How far the stream has told about a conversation; a new connection goes on from there. */
  let position: { ref: ConversationRef; cursor: number | null } | null = null
  let waiting: ConversationEvent[] = []
  let frame: unknown = null

  const refreshLists = debounce(core, LISTS_PAUSE_MS, () =>
    lists.actions.refreshConversations().then(() => lists.actions.refreshInbox()))
  const refreshInbox = debounce(core, LISTS_PAUSE_MS, () => lists.actions.refreshInbox())
  const refreshOpenRow = debounce(core, LISTS_PAUSE_MS, async () => {
    const { activeId } = get()
    if (activeId) await lists.actions.refreshConversationRow(activeId)
  })
  const refreshThread = debounce(core, THREAD_PAUSE_MS, () => messages.refreshThread())

  function startRealtime(): void {
    disconnect()
    const { activeId: ref, client, companies } = get()
    const company = (ref && parseRef(ref).company) || client.company || companies[0]?.slug
    if (!company) return
    stopStream = subscribeChatEvents(core, client.forCompany(company), {
      conversationId: ref ? parseRef(ref).id : undefined,
      since: () => cursorFor(ref),
      onStatus(isOpen) {
        set({ connected: isOpen })
        if (isOpen) void outbox.actions.flushOutbox()
      },
      onHello() {
        if (!ref || cursorFor(ref) !== null) return
        messages.doubt()
        refreshThread.soon()
      },
      onCursor(cursor) {
        if (ref) position = { ref, cursor }
      },
      onConversationEvent: event => {
        // It needn't name its conversation, and another one may open before this stream ends.
        waiting.push(event.conversation_id || !ref ? event : { ...event, ...named(ref) })
        if (frame === null) takeWaiting()
      },
      onUserScope,
      onConversationScope,
    })
  }

  function stopRealtime(): void {
    disconnect()
    for (const refresh of [refreshLists, refreshInbox, refreshOpenRow, refreshThread]) refresh.cancel()
  }

  /** What the stream has told counts as known, so it is taken in, and the refreshes that it led to still come. */
  function disconnect(): void {
    stopStream?.()
    stopStream = null
    if (frame !== null) takeWaiting()
    clock.clearTimeout(frame)
    frame = null
    set({ connected: false })
  }

  const named = (ref: ConversationRef) => {
    const { company, id } = parseRef(ref)
    return { company, conversation_id: id }
  }

  const cursorFor = (ref: ConversationRef | null) => (ref && position?.ref === ref ? position.cursor : null)

  /** The first event shows at once; those that follow within a frame are taken in together. */
  function takeWaiting(): void {
    const events = waiting
    waiting = []
    frame = events.length > 0 ? clock.setTimeout(takeWaiting, FRAME_MS) : null
    for (const event of events) if (!takesIn(event)) refreshThread.soon()
  }

  /** An event that can't be used takes no other with it. */
  function takesIn(event: ConversationEvent): boolean {
    try {
      return applyThreadEvent(event)
    } catch (error) {
      console.warn('skipped an event of the open conversation:', error instanceof Error ? error.name : typeof error)
      return false
    }
  }

  /** Answers whether nothing more has to be done for the event. */
  function applyThreadEvent(event: ConversationEvent): boolean {
    const { activeId: ref, thread: open, me } = get()
    if (!ref || open?.conversationId !== ref) return true
    if (event.conversation_id && makeRef(event.company || parseRef(ref).company, event.conversation_id) !== ref) {
      return true
    }
    if (event.event === 'message') {
      if (!isMessage(event.message)) return false
      messages.take(ref, [{ ...event.message, client_token: event.client_token ?? event.message.client_token }])
      // What I have sent from another device is no draft here any more.
      if (event.message.sender_email === me && findRow(get().conversations, ref)?.draft) refreshOpenRow.soon()
      refreshInbox.soon()
      return true
    }
    const decrypt = (message: Wire<Message>) =>
      core.keys().decryptMessages(ref, [{ ...fillMessage(message), conversation_id: ref }])[0]!
    const reduce = (thread: Thread) => reduceThreadEvent(thread, event, { me, now: clock.now(), decrypt })
    const changed = reduce(open)
    if (changed) messages.remember(thread => reduce(thread) ?? thread)
    // A text that was deleted just now must not stay in the list of conversations.
    if (changed) set(state => ({ thread: changed, conversations: withSecureRows(core.keys(), state.conversations) }))
    if (event.event === 'delete' || (event.event === 'edit' && changed !== open)) refreshExcerpts(open, event.message)
    return changed !== null
  }

  /** The bar of the pinned message and the list of conversations show a piece of the text, which the server cuts. */
  function refreshExcerpts({ conversationId: ref, pinnedMessage }: Thread, message?: Wire<Message>): void {
    if (!message) return
    const { message_seq: seq } = message
    if (pinnedMessage?.message_seq === seq) refreshThread.soon()
    if (findRow(get().conversations, ref)?.last_message_seq === seq) void lists.actions.refreshConversationRow(ref)
  }

  // What changed elsewhere

  function onUserScope(event: ChangedEvent): void {
    if (!event.conversation_id?.trim()) {
      refreshInbox.cancel()
      return refreshLists.soon()
    }
    const ref = refOf(event)
    if (ref) void lists.actions.refreshConversationRow(ref)
    if (ref && ref === get().activeId && cursorFor(ref) === null) refreshThread.soon()
    if (!refreshLists.isWaiting()) refreshInbox.soon()
  }

  function onConversationScope(event: ChangedEvent): void {
    const { activeId } = get()
    if (!activeId) return
    const ref = refOf(event)
    if (ref && ref !== activeId) void lists.actions.refreshConversationRow(ref)
    else refreshThread.soon()
  }

  /** An event without a company names its conversation only when a single row has that id. */
  function refOf({ conversation_id: id = '', company }: ChangedEvent): ConversationRef | null {
    if (!id.trim()) return null
    if (company) return makeRef(company, id.trim())
    const matches = get().conversations.filter(row => parseRef(row.conversation_id).id === id.trim())
    return matches.length === 1 ? matches[0]!.conversation_id : null
  }

  const actions: EventActions = { startRealtime, stopRealtime }
  return {
    actions,
    isRunning: () => stopStream !== null,
    /** Another account opens. */
    reset(): void {
      stopRealtime()
      position = null
    },
  }
}

export type Events = ReturnType<typeof createEvents>

type EventHandlers = {
  conversationId?: string
  since(): number | null
  onStatus(isOpen: boolean): void
  onHello(): void
  onCursor(cursor: number | null): void
  onConversationEvent(event: ConversationEvent): void
  onUserScope(event: ChangedEvent): void
  onConversationScope(event: ChangedEvent): void
}

/** Keeps the stream open until the answered function is called. */
function subscribeChatEvents(core: ChatCore, client: ApiClient, handlers: EventHandlers): () => void {
  const url = () => client.url('/api/team-chat/events', {
    company: client.company,
    ...(handlers.conversationId && { conversation_id: handlers.conversationId, v: 2, since: handlers.since() }),
  })
  return runEventStream(client, url, {
    onOpen: () => handlers.onStatus(true),
    onClose: () => handlers.onStatus(false),
    onLine: line => dispatchStreamEvent(readJson(line) as ChatEvent, handlers),
  }, core)
}

function dispatchStreamEvent(event: ChatEvent, handlers: EventHandlers): void {
  if (event.event === 'hello' || event.event === 'changed') {
    if (event.event === 'changed' && event.scope === 'user') return handlers.onUserScope(event)
    if (event.event === 'changed') handlers.onConversationScope(event)
    else handlers.onHello()
    if ('cursor' in event) handlers.onCursor(typeof event.cursor === 'number' ? event.cursor : null)
  } else if (CONVERSATION_EVENTS.includes(event.event)) {
    handlers.onConversationEvent(event)
    if (typeof event.id === 'number') handlers.onCursor(event.id)
  }
}

/** The thread after an event; the same one when nothing changes, null when it has to be fetched again. */
export function reduceThreadEvent(
  thread: Thread,
  event: Exclude<ConversationEvent, { event: 'message' }>,
  { me, now, decrypt }: { me: string; now: number; decrypt(message: Wire<Message>): Message },
): Thread | null {
  const replace = (message: Message): Thread => {
    const messages = mergeMessages(thread.messages, [message], Infinity)
    return messages === thread.messages ? thread : { ...thread, messages }
  }
  switch (event.event) {
    case 'typing':
      return { ...thread, typing: (event.who ?? []).map(email => ({ member_email: email })) }
    case 'edit':
    case 'delete': {
      if (!event.message) return null
      return findMessage(thread.messages, event.message.message_seq) ? replace(decrypt(event.message)) : thread
    }
    case 'reaction': {
      if (typeof event.message_seq !== 'number' || !Array.isArray(event.reactions)) return null
      const message = findMessage(thread.messages, event.message_seq)
      return message ? replace({ ...message, reactions: event.reactions }) : thread
    }
    case 'read': {
      const { member_email: email, last_read_seq: seq } = event
      if (!email || typeof seq !== 'number') return null
      if (email === me) return { ...thread, lastReadSeq: Math.max(thread.lastReadSeq, seq) }
      const known = thread.readState.find(mark => mark.member_email === email)
      const mark = {
        member_email: email,
        last_read_seq: Math.max(known?.last_read_seq ?? 0, seq),
        last_read_at: new Date(now).toISOString(),
      }
      return {
        ...thread,
        readState: known
          ? thread.readState.map(one => (one === known ? mark : one))
          : [...thread.readState, mark],
      }
    }
  }
}

/** Runs the task once, when nobody has asked for it during the pause. */
function debounce({ clock }: ChatCore, pauseMs: number, task: () => Promise<void>) {
  let timer: unknown = null
  const cancel = () => {
    clock.clearTimeout(timer)
    timer = null
  }
  return {
    soon(): void {
      cancel()
      timer = clock.setTimeout(() => {
        timer = null
        void task()
      }, pauseMs)
    },
    cancel,
    isWaiting: () => timer !== null,
  }
}

import { createStore, type StoreApi } from 'zustand/vanilla'
import { accountId } from '../../common/account.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { errorText } from '../api/errorText.ts'
import {
  fetchCommandStatus, fetchHubSpotHistory, fetchReplyContext, replyDeliveryState, replyToHubSpotTicket, ReplyRefused,
  type HubSpotHistory, type ReplyContext,
} from '../api/tickets.ts'
import { isSignedIn, onAccountChange } from '../chat/accountChange.ts'
import { keepHalfWritten } from '../chat/halfWritten.ts'
import type { ChatStore } from '../chat/state.ts'
import { sleep, systemClock, type Clock } from '../clock.ts'
import type { NoticeStore } from '../notices/notices.ts'
import type { ChatCache } from '../storage/chatCache.ts'
import { newUuid } from '../uuid.ts'
import { keepSame } from '../values.ts'
import {
  afterRestart, canRetryReply, hasNews, isUnderWay, noReply, replyTexts, ticketReplyDraft, undeliveredText, type Reply,
} from './replies.ts'

type TicketsFields = {
  history: HubSpotHistory | null
  context: ReplyContext | null
  loading: boolean
  error: string | null
  reply: Reply
}

const nothing: TicketsFields = { history: null, context: null, loading: false, error: null, reply: noReply }

export type TicketsState = TicketsFields & {
  /** Answers how to leave the ticket. What was written or is under way waits for the next time. */
  open(company: string, id: string, title?: string): () => void
  load(): Promise<void>
  write(text: string): void
  send(text: string): Promise<void>
  /** Asks after the answer that is under way, until it is stopped. */
  follow(): () => void
  /** Asks after the answers that were under way when the account was left, and tells what has failed since. */
  resume(): void
  /** Tells something else in the line that tells of the answer. */
  tell(text: string): void
}
export type TicketsStore = StoreApi<TicketsState>

const POLL_MS = 3000
const MOST_WAITS = 60
/** So long an answer waits for what others have written meanwhile. */
const LONGEST_LOOK_MS = 4000
/** Nobody has read anything so fast. */
const READING_MS = 1000
const NO_CONTEXT = 'Kunne ikke avklare om saken kan besvares herfra. Oppdater for å prøve igjen.'

type Ticket = {
  key: string
  company: string
  id: string
  title?: string
  /** When something new was last shown in it. */
  newsAt?: number
}
type World = { cache: Pick<ChatCache, 'chatCacheFor' | 'onDropped'>; notices: NoticeStore; clock?: Clock }

/** The open ticket, and the answers to all of them: a customer must get each one once, wherever the person goes. */
export function createTicketsStore(chat: ChatStore, { cache, notices, clock = systemClock }: World): TicketsStore {
  /** By account, company and ticket. */
  const replies = new Map<string, Reply>()
  let ticket: Ticket | null = null
  /** How to end the questions after answers whose tickets were left, by ticket. */
  const askingOn = new Map<string, () => void>()
  let loading: { history: Promise<HubSpotHistory> } | null = null
  /** What has reached the customer from here since the start, by ticket. */
  const sent = new Map<string, string[]>()

  const placeOf = ({ key }: Ticket) => `ticket ${key}`
  const accountOf = (key: string) => (JSON.parse(key) as [string])[0]
  const openAccount = () => {
    const { session } = chat.getState()
    return session ? accountId(session) : null
  }
  const isOpenAccount = ({ key }: Ticket) => accountOf(key) === openAccount()

  const store = createStore<TicketsState>()((set, get) => {
    const replyTo = ({ key }: Ticket) => replies.get(key) ?? noReply
    function change(to: Ticket, part: Partial<Reply>): void {
      const reply = { ...replyTo(to), ...part, title: to.title }
      replies.set(to.key, reply)
      // What is kept for the next start follows the store, also for a ticket that isn't open.
      set(ticket?.key === to.key ? { reply } : {})
    }

    function delivered(to: Ticket): void {
      const { draft } = replyTo(to)
      if (draft) sent.set(to.key, [...(sent.get(to.key) ?? []), draft.body])
      change(to, { ...noReply, status: replyTexts.sent })
      if (ticket?.key === to.key) void get().load()
    }
    /** The text comes back, ready to be mended or sent again. */
    function ended(to: Ticket, status: string, keepsKey: boolean): void {
      const { draft } = replyTo(to)
      const isUntold = !isOpenAccount(to)
      change(to, { ...noReply, text: draft?.body ?? '', draft: keepsKey ? draft : null, status, isUntold })
      if (ticket?.key !== to.key && !isUntold) tellAway(to, status)
    }
    function tellAway(to: Ticket, text: string): void {
      // Many tickets have the same subject.
      const about = to.title ? `${to.title} (sak ${to.id})` : `Sak ${to.id}`
      notices.getState().tell({ place: placeOf(to), about, text, tone: 'error' })
    }

    /** Shows what was read, and answers whether somebody has written meanwhile. */
    function show(to: Ticket, history: HubSpotHistory, shown = get().history): boolean {
      const reply = replyTo(to)
      // An answer of which nobody knew whether it had arrived is news, too: the next one may say something else.
      const underWay = isUnderWay(reply) && reply.draft ? [reply.draft.body] : []
      const isNews = hasNews(shown, history, [...(sent.get(to.key) ?? []), ...underWay])
      if (ticket?.key !== to.key) return isNews
      if (isNews && shown) to.newsAt = clock.now()
      set({ history: withSameEvents(get().history, history) })
      return isNews
    }

    async function askAfter(to: Ticket, commandId: string): Promise<void> {
      const answer = await fetchCommandStatus(chat.getState().client, to.company, commandId).catch(error =>
        // Whoever may not ask any more will never hear the end. Other failures pass.
        error instanceof ZeltoHttpError && [403, 404].includes(error.status) ? 'unknown' : null)
      const reply = replyTo(to)
      // With another account open nobody would hear of it: it is asked after again when this one opens.
      if (!answer || reply.commandId !== commandId || !isOpenAccount(to)) return
      if (answer === 'unknown') return ended(to, replyTexts.stillWaiting, true)
      const state = replyDeliveryState(answer.status)
      if (state === 'confirmed') return delivered(to)
      if (state === 'failed') {
        return ended(to, undeliveredText(answer.status, answer.error), canRetryReply({ status: answer.status }))
      }
      if (reply.waits + 1 >= MOST_WAITS) return ended(to, replyTexts.stillWaiting, true)
      change(to, { waits: reply.waits + 1 })
    }

    function follow(to: Ticket): () => void {
      let timer: unknown
      let isStopped = false
      async function ask() {
        const { commandId } = replyTo(to)
        if (!isOpenAccount(to) || !commandId) return
        await askAfter(to, commandId)
        if (!isStopped) timer = clock.setTimeout(() => void ask(), POLL_MS)
      }
      void ask()
      return () => {
        isStopped = true
        clock.clearTimeout(timer)
      }
    }

    /** Nobody looks at the ticket any more, and the person believes that the customer has the answer. */
    function askOn(to: Ticket): void {
      if (ticket?.key === to.key) return
      askingOn.get(to.key)?.()
      askingOn.set(to.key, follow(to))
    }

    return {
      ...nothing,

      open(company, id, title) {
        const key = JSON.stringify([openAccount(), company, id])
        const mine = (ticket = { key, company, id, title })
        askingOn.get(key)?.()
        askingOn.delete(key)
        // It is said here, too.
        notices.getState().dismiss(placeOf(mine))
        set({ ...nothing, reply: replyTo(mine) })
        void get().load()
        return () => {
          const { draft, text } = replyTo(mine)
          // Its end has been told.
          if (!text && !draft) replies.delete(key)
          if (ticket !== mine) return
          ticket = loading = null
          set(nothing)
          askOn(mine)
        }
      },

      async load() {
        if (!ticket) return
        const to = ticket
        const { company, id } = to
        const { client } = chat.getState()
        const mine = (loading = { history: fetchHubSpotHistory(client, company, id) })
        set({ loading: true, error: null })
        const [history, context] = await Promise.allSettled([mine.history, fetchReplyContext(client, company, id)])
        if (loading !== mine) return
        loading = null
        if (history.status === 'fulfilled') show(to, history.value)
        set({
          loading: false,
          context: context.status === 'fulfilled' ? context.value : { enabled: false, reason: NO_CONTEXT },
          ...(history.status === 'rejected' && { error: textOf(history.reason, 'Kunne ikke hente saken.') }),
        })
      },

      write(text) {
        if (ticket && !isUnderWay(replyTo(ticket))) change(ticket, { text })
      },

      async send(text) {
        const to = ticket
        if (!to || !isOpenAccount(to) || isUnderWay(replyTo(to)) || !get().context?.enabled || !text.trim()) return
        if (clock.now() - (to.newsAt ?? -Infinity) < READING_MS) return change(to, { status: replyTexts.overtaken })
        const draft = ticketReplyDraft(replyTo(to).draft, text, newUuid)
        change(to, { ...noReply, draft, submitting: true })
        notices.getState().dismiss(placeOf(to))
        const { client } = chat.getState()
        // The customer shall not get two answers that contradict each other. What can't be read holds up nobody.
        const shown = get().history
        const look = loading?.history ?? fetchHubSpotHistory(client, to.company, to.id)
        const newest = await Promise.race([look.catch(() => null), sleep(clock, LONGEST_LOOK_MS)])
        // Whoever has signed out meanwhile leaves nothing here.
        if (!replies.has(to.key)) return
        if (!isSignedIn(chat, accountOf(to.key))) return ended(to, undeliveredText(''), true)
        if (newest && show(to, newest, shown)) {
          to.newsAt = clock.now()
          return ended(to, replyTexts.overtaken, true)
        }
        try {
          const { commandId, status } = await replyToHubSpotTicket(client, to.company, to.id, draft.body, draft.key)
          if (replyDeliveryState(status) === 'confirmed') delivered(to)
          else {
            change(to, { submitting: false, commandId, status: replyTexts.waiting })
            askOn(to)
          }
        } catch (error) {
          const status = error instanceof ReplyRefused ? error.status : undefined
          ended(to, textOf(error, replyTexts.unconfirmed), canRetryReply({ error, status }))
        }
      },

      follow: () => (ticket ? follow(ticket) : () => {}),

      resume() {
        for (const [key, { commandId, isUntold, status, title }] of replies) {
          const [account, company, id] = JSON.parse(key) as [string, string, string]
          if (account !== openAccount()) continue
          const to = { key, company, id, title }
          if (commandId) askOn(to)
          if (!isUntold) continue
          change(to, { isUntold: false })
          // Its own screen says it.
          if (ticket?.key !== key) tellAway(to, status)
        }
      },

      tell(status) {
        if (ticket) change(ticket, { status })
      },
    }
  })
  onAccountChange(chat, () => {
    ticket = loading = null
    store.setState(nothing)
    store.getState().resume()
  })
  const repliesOf = (account: string) => [...replies].filter(([key]) => accountOf(key) === account)
  cache.onDropped(session => {
    for (const [key] of repliesOf(accountId(session))) replies.delete(key)
    for (const key of sent.keys()) if (accountOf(key) === accountId(session)) sent.delete(key)
  })
  keepHalfWritten(chat, { cache, clock }, {
    name: 'tickets',
    store,
    read(account) {
      const begun = repliesOf(account).filter(([, { draft, text }]) => draft || text)
      return begun.length > 0 ? begun.map(([key, reply]) => [key, afterRestart(reply)] as const) : null
    },
    restore(_account, begun) {
      for (const [key, reply] of begun) replies.set(key, reply)
      if (ticket) store.setState({ reply: replies.get(ticket.key) ?? noReply })
      store.getState().resume()
    },
  })
  return store
}

/** Entries that say the same stay the same objects, so that nobody draws them again. */
function withSameEvents(old: HubSpotHistory | null, next: HubSpotHistory): HubSpotHistory {
  return old ? keepSame(old, { ...next, events: keepSame(old.events, next.events) }) : next
}

/** Without a clear answer nobody knows what was done, whatever the server says. */
const textOf = (error: unknown, otherwise: string): string =>
  error instanceof ZeltoHttpError && error.isTransient ? otherwise : errorText(error, otherwise)

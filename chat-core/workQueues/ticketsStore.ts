import { createStore, type StoreApi } from 'zustand/vanilla'
import { accountId } from '../../common/account.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { errorText } from '../api/errorText.ts'
import {
  fetchCommandStatus, fetchHubSpotHistory, fetchReplyContext, replyDeliveryState, replyToHubSpotTicket, ReplyRefused,
  type HubSpotHistory, type ReplyContext,
} from '../api/tickets.ts'
import { onAccountChange, sameAccount } from '../chat/accountChange.ts'
import { keepHalfWritten } from '../chat/halfWritten.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import type { NoticeStore } from '../notices/notices.ts'
import type { ChatCache } from '../storage/chatCache.ts'
import { newUuid } from '../uuid.ts'
import { keepSame } from '../values.ts'
import {
  afterRestart, canRetryReply, isUnderWay, noReply, replyTexts, ticketReplyDraft, undeliveredText, type Reply,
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
  /** Tells something else in the line that tells of the answer. */
  tell(text: string): void
}
export type TicketsStore = StoreApi<TicketsState>

const POLL_MS = 3000
const MOST_WAITS = 60
const NO_CONTEXT = 'Kunne ikke avklare om saken kan besvares herfra. Oppdater for å prøve igjen.'

type Ticket = { key: string; company: string; id: string; title: string; isCurrent: () => boolean }
type World = { cache: Pick<ChatCache, 'chatCacheFor' | 'onDropped'>; notices: NoticeStore; clock?: Clock }

/** The open ticket, and the answers to all of them: a customer must get each one once, wherever the person goes. */
export function createTicketsStore(chat: ChatStore, { cache, notices, clock = systemClock }: World): TicketsStore {
  /** By account, company and ticket. */
  const replies = new Map<string, Reply>()
  let ticket: Ticket | null = null
  /** How to end the questions after answers whose tickets were left, by ticket. */
  const askingOn = new Map<string, () => void>()
  let loading: object | null = null

  const placeOf = ({ key }: Ticket) => `ticket ${key}`
  const store = createStore<TicketsState>()((set, get) => {
    const replyTo = ({ key }: Ticket) => replies.get(key) ?? noReply
    function change(to: Ticket, part: Partial<Reply>): void {
      const reply = { ...replyTo(to), ...part }
      replies.set(to.key, reply)
      if (ticket?.key === to.key) set({ reply })
    }

    function delivered(to: Ticket): void {
      change(to, { ...noReply, status: replyTexts.sent })
      if (ticket?.key === to.key) void get().load()
    }
    /** The text comes back, ready to be mended or sent again. */
    function ended(to: Ticket, status: string, keepsKey: boolean): void {
      const { draft } = replyTo(to)
      change(to, { ...noReply, text: draft?.body ?? '', draft: keepsKey ? draft : null, status })
      if (ticket?.key === to.key || !to.isCurrent()) return
      notices.getState().tell({ place: placeOf(to), about: to.title, text: status, tone: 'error' })
    }

    async function askAfter(to: Ticket, commandId: string): Promise<void> {
      const answer = await fetchCommandStatus(chat.getState().client, to.company, commandId).catch(error =>
        // Whoever may not ask any more will never hear the end. Other failures pass.
        error instanceof ZeltoHttpError && [403, 404].includes(error.status) ? 'unknown' : null)
      const reply = replyTo(to)
      if (!answer || reply.commandId !== commandId) return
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
        if (!to.isCurrent() || !commandId) return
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

      open(company, id, title = `Sak ${id}`) {
        const { session } = chat.getState()
        const key = JSON.stringify([session && accountId(session), company, id])
        const mine = (ticket = { key, company, id, title, isCurrent: sameAccount(chat.getState) })
        askingOn.get(key)?.()
        askingOn.delete(key)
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
        const mine = (loading = {})
        const { company, id } = ticket
        const { client } = chat.getState()
        set({ loading: true, error: null })
        const [history, context] = await Promise.allSettled([
          fetchHubSpotHistory(client, company, id),
          fetchReplyContext(client, company, id),
        ])
        if (loading !== mine) return
        set({
          loading: false,
          context: context.status === 'fulfilled' ? context.value : { enabled: false, reason: NO_CONTEXT },
          ...(history.status === 'fulfilled'
            ? { history: withSameEvents(get().history, history.value) }
            : { error: textOf(history.reason, 'Kunne ikke hente saken.') }),
        })
      },

      write(text) {
        if (ticket && !isUnderWay(replyTo(ticket))) change(ticket, { text })
      },

      async send(text) {
        const to = ticket
        if (!to?.isCurrent() || isUnderWay(replyTo(to)) || !get().context?.enabled || !text.trim()) return
        const draft = ticketReplyDraft(replyTo(to).draft, text, newUuid)
        change(to, { ...noReply, draft, submitting: true })
        notices.getState().dismiss(placeOf(to))
        try {
          const { client } = chat.getState()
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

      tell(status) {
        if (ticket) change(ticket, { status })
      },
    }
  })
  onAccountChange(chat, () => {
    ticket = loading = null
    store.setState(nothing)
  })
  const repliesOf = (account: string) => [...replies].filter(([key]) => (JSON.parse(key) as string[])[0] === account)
  cache.onDropped(session => {
    for (const [key] of repliesOf(accountId(session))) replies.delete(key)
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

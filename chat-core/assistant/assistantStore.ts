import { createStore, type StoreApi } from 'zustand/vanilla'
import { accountId } from '../../common/account.ts'
import {
  applyAssistantProposal, deleteAssistantConversation, getAssistantConversation, listAssistantConversations,
  pressAssistantOperation, saveAssistantConversation, streamAssistantPrompt, type AssistantConversation,
  type AssistantMessage,
} from '../api/assistant.ts'
import { ZeltoHttpError, type ApiClient } from '../api/client.ts'
import { onCompanyChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import { SingleFlight } from '../flights.ts'
import { newUuid } from '../uuid.ts'
import { isRecord, keepSame } from '../values.ts'
import type { AssistantContext } from './context.ts'
import { answerErrorText, applyAssistantEvent, conversationTitleFrom } from './messages.ts'
import { operationOutcomeOf } from './operations.ts'

export type AssistantState = {
  /** The page that the person is on. Its company is the one that questions are about. */
  context: AssistantContext
  /** The person's own and shared ones in this company, newest first, without their messages. */
  conversations: readonly AssistantConversation[]
  /** Whether the list has come. */
  listed: boolean
  loading: boolean
  /** The text that waits in the field. */
  draft: string
  active: AssistantConversation | null
  /** Until the messages of `active` are here, nothing can be asked in it. */
  history: History
  /** An answer is being written in `active`. */
  streaming: boolean
  engine: string
  effort: string
  error: string | null
  /** The server's own sessions, by engine and conversation. */
  sessionIds: Readonly<Record<string, string>>
  /** The message in `active` whose change is being made. */
  applyingId: string | null
  /** The operation in `active` that is being run or rejected. */
  pressingOperation: string | null

  setContext(context: AssistantContext): void
  setDraft(text: string): void
  setEngine(engine: string): void
  refresh(): Promise<void>
  open(id: string): Promise<void>
  /** Fetches the open conversation again: another machine may have gone on with it. */
  renew(): Promise<void>
  startNew(): void
  close(): void
  /** Asks a question. One that can't be asked now stands in the field again. */
  send(text: string): Promise<void>
  /** Asks the last question again. */
  retry(): Promise<void>
  /** Ends the answer; what has come of it stays. */
  stop(): void
  remove(id: string): Promise<void>
  applyProposal(messageId: string): Promise<void>
  dismissProposal(messageId: string): Promise<void>
  pressOperation(messageId: string, operationId: string, action: 'run' | 'reject'): Promise<void>
  /** Takes up what was said in a call. A line that comes again replaces the earlier one. */
  appendVoice(lines: readonly TranscriptLine[]): void
  /** Saves the open conversation. */
  persist(): Promise<void>
}

export type AssistantStore = StoreApi<AssistantState>
export type TranscriptLine = { id: string; role: 'user' | 'assistant' | 'app'; text: string }
type History = 'coming' | 'here' | 'failed'

const listFailed = 'kunne ikke hente samtalene med Nuvra'
const openFailed = 'Kunne ikke åpne samtalen. Prøv igjen.'
const saveFailed = 'Samtalen kunne ikke lagres. Historikken er fortsatt her.'
const noCompany = 'Velg et selskap før du spør Nuvra.'

/** One company of one account, with all that is kept for it while somebody works elsewhere. */
type Place = {
  account: string
  company: string
  client: ApiClient
  /** Half-written questions, by conversation; under '' the one for a new conversation. */
  drafts: Map<string, string>
  threads: Map<string, Thread>
}

/** A conversation that is open, has work on its way, or isn't saved yet. */
type Thread = {
  place: Place
  conversation: AssistantConversation
  history: History
  answer: AbortController | null
  applyingId: string | null
  pressingOperation: string | null
  /** Pieces of work that still write into it. */
  jobs: number
  /** What the server hasn't got yet. */
  unsaved: AssistantConversation | null
  saveFailed: boolean
}

/** Conversations with Nuvra. They belong to the company that the person works in. */
export function createAssistantStore(chat: ChatStore, { clock = systemClock }: { clock?: Clock } = {}): AssistantStore {
  const places = new Map<string, Place>()
  /** The conversation on the screen. */
  let open: Thread | null = null
  let saves: Promise<void> = Promise.resolve()
  const lists = new SingleFlight()

  const store = createStore<AssistantState>()((set, get) => ({
    ...nothing,
    context: {},
    engine: '',
    effort: 'medium',

    setContext(context) {
      set({ context })
      settle()
    },
    setDraft(draft) {
      here.drafts.set(draftKey(), draft)
      set({ draft })
    },
    setEngine: engine => set({ engine }),

    async refresh() {
      const place = here
      if (!place.company) return
      // Nobody waits for a list that is already there.
      if (get().listed && place.client.gate.isRateLimited()) return
      set({ loading: true })
      await lists.run(keyOf(place), async () => {
        const rows = await listAssistantConversations(place.client, place.company).catch(() => null)
        if (here !== place) return
        const { conversations, error, listed } = get()
        if (!rows) return set({ loading: false, ...(!listed && !open && { error: listFailed }) })
        set({
          conversations: keepSame(conversations, withKept(rows)),
          listed: true,
          loading: false,
          error: error === listFailed ? null : error,
        })
      })
    },

    async open(id) {
      get().stop()
      const listed = get().conversations.find(row => row.id === id)
      const thread = here.threads.get(id) ?? threadOf(listed ?? { id, title: '', createdAt: 0, updatedAt: 0, messages: [] }, 'coming')
      if (thread.history === 'failed') thread.history = 'coming'
      turnTo(thread)
      if (thread.history === 'here') return
      await work(thread, async () => {
        const { client, company } = thread.place
        const conversation = await getAssistantConversation(client, company, id).catch(() => null)
        // It was opened twice, and the first answer is already being built on.
        if (thread.history === 'here') return
        if (!conversation) {
          change(thread, { history: 'failed' })
          if (thread === open) set({ error: openFailed })
          return
        }
        const title = conversation.title || titleOf(conversation.messages)
        change(thread, { history: 'here', conversation: { ...conversation, title } })
        if (thread === open && get().error === openFailed) set({ error: null })
      })
    },

    async renew() {
      const thread = open
      if (!thread || thread.jobs > 0 || thread.unsaved || !isKeptHere(thread)) return
      const { conversation: before, place } = thread
      const now = await getAssistantConversation(place.client, place.company, before.id).catch(() => null)
      // What was begun meanwhile goes on from what stood on the screen.
      if (!now || thread.conversation !== before) return
      const messages = keepSame([...before.messages], [...now.messages])
      change(thread, { conversation: { ...now, title: now.title || before.title, messages } })
    },

    startNew() {
      get().stop()
      const now = clock.now()
      turnTo(threadOf({ id: newUuid(), title: '', createdAt: now, updatedAt: now, messages: [] }, 'here'))
    },

    close() {
      get().stop()
      turnTo(null)
    },

    async send(text) {
      const question = text.trim()
      if (!question) return
      if (!here.company) {
        get().setDraft(text)
        set({ error: noCompany })
        return
      }
      if (!open) get().startNew()
      if (!takesQuestions(open)) return get().setDraft(text)
      get().setDraft('')
      await ask(open, question, open.conversation.messages)
    },

    async retry() {
      if (!takesQuestions(open)) return
      const { messages } = open.conversation
      const before = messages.at(-1)?.role === 'user' ? messages : messages.slice(0, -1)
      const question = before.at(-1)
      if (question?.role === 'user' && hasText(question)) await ask(open, question.text, before.slice(0, -1))
    },

    stop() {
      if (!open?.answer) return
      open.answer.abort()
      const { conversation } = open
      const last = conversation.messages.at(-1)!
      change(open, { answer: null, conversation: withMessage(conversation, last.id, message => ({ ...message, stopped: true })) })
    },

    async remove(id) {
      const { client, company, threads } = here
      const thread = threads.get(id)
      if (thread === open) get().close()
      // What still runs in it must not save it again.
      if (thread) thread.history = 'failed'
      threads.delete(id)
      set({ conversations: get().conversations.filter(row => row.id !== id) })
      // After the saves, which would bring it back.
      saves = saves.then(() => deleteAssistantConversation(client, company, id)).catch(() => undefined)
      await saves
    },

    async applyProposal(messageId) {
      const thread = open
      const message = thread?.conversation.messages.find(one => one.id === messageId)
      if (!thread || thread.applyingId || !isRecord(message?.proposal) || message.applied || message.cancelled) return
      const { client, company } = thread.place
      change(thread, { applyingId: messageId })
      await work(thread, async () => {
        const result = await applyAssistantProposal(client, company, message.proposal).then(
          () => ({ applied: true, error: undefined, changeFailed: undefined }),
          error => ({ error: failureText(error, 'Kunne ikke utføre endringen'), changeFailed: true }),
        )
        const conversation = withMessage(thread.conversation, messageId, now => ({ ...now, ...result }))
        change(thread, { applyingId: null, conversation })
        await save(thread)
      })
    },

    async dismissProposal(messageId) {
      const thread = open
      if (!thread || thread.applyingId === messageId) return
      change(thread, {
        conversation: withMessage(thread.conversation, messageId, message => ({
          ...message,
          cancelled: true,
          ...(message.changeFailed && { error: undefined, changeFailed: undefined }),
        })),
      })
      await save(thread)
    },

    async pressOperation(messageId, operationId, action) {
      const thread = open
      const message = thread?.conversation.messages.find(one => one.id === messageId)
      const isOffered = message?.operations?.some(one => isRecord(one) && one.id === operationId)
      if (!thread || thread.pressingOperation || !isOffered) return
      if (Object.hasOwn(message?.operationOutcomes ?? {}, operationId)) return
      const { client, company } = thread.place
      change(thread, { pressingOperation: operationId })
      await work(thread, async () => {
        const outcome = await pressAssistantOperation(client, company, operationId, action).then(
          answer => operationOutcomeOf(answer, action),
          error => error instanceof ZeltoHttpError && error.status === 404
            ? { state: 'expired' }
            : { state: 'error', text: failureText(error, 'Kunne ikke kjøre operasjonen') },
        )
        const conversation = withMessage(thread.conversation, messageId, now => ({
          ...now,
          operationOutcomes: { ...now.operationOutcomes, [operationId]: outcome },
        }))
        change(thread, { pressingOperation: null, conversation })
        await save(thread)
      })
    },

    appendVoice(lines) {
      const said = lines.filter(({ role, text }) => role !== 'app' && text.trim())
      if (said.length === 0) return
      if (!open) get().startNew()
      if (open?.history !== 'here' || open.conversation.readOnly) return
      const messages = [...open.conversation.messages]
      for (const { id, role, text } of said) {
        const line = { id, role: role === 'user' ? 'user' : 'assistant', text } as const
        const at = messages.findIndex(message => message.id === id)
        if (at < 0) messages.push(line)
        else messages[at] = { ...messages[at], ...line }
      }
      const title = open.conversation.title || conversationTitleFrom(messages[0]!.text)
      change(open, { conversation: { ...open.conversation, title, updatedAt: clock.now(), messages } })
    },

    async persist() {
      if (open) await save(open)
    },
  }))
  const { getState: get, setState: set } = store

  let here = placeNow()
  onCompanyChange(chat, () => settle())
  return store

  /** The one place that says for whom Nuvra works. */
  function placeNow(): Place {
    const { client, company: home, session } = chat.getState()
    const account = session ? accountId(session) : ''
    const company = session ? get().context.client || home : ''
    const key = keyOf({ account, company })
    const place = places.get(key) ?? { account, company, client, drafts: new Map(), threads: new Map() }
    places.set(key, place)
    return place
  }

  function settle(): void {
    const { accounts, client } = chat.getState()
    const signedIn = new Set(accounts.map(accountId))
    for (const [key, { account }] of places) if (!signedIn.has(account)) places.delete(key)
    const next = placeNow()
    // Whoever signs in again has a new one.
    for (const place of places.values()) if (place.account === next.account) place.client = client
    if (next !== here) startAt(next)
  }

  /** Another account or another company: nothing of the one before may show or be sent there. */
  function startAt(place: Place): void {
    get().stop()
    const before = open
    open = null
    here = place
    if (before) tidy(before)
    set({ ...nothing, draft: place.drafts.get('') ?? '' })
  }

  function threadOf(conversation: AssistantConversation, history: History): Thread {
    return {
      place: here,
      conversation,
      history,
      answer: null,
      applyingId: null,
      pressingOperation: null,
      jobs: 0,
      unsaved: null,
      saveFailed: false,
    }
  }

  function turnTo(thread: Thread | null): void {
    const before = open
    open = thread
    if (thread) here.threads.set(thread.conversation.id, thread)
    if (before) tidy(before)
    const conversations = withKept(get().conversations)
    set({ ...shown(thread), conversations, error: null, draft: (thread && here.drafts.get(draftKey())) ?? '' })
  }

  function change(thread: Thread, news: Partial<Thread>): void {
    Object.assign(thread, news)
    if (thread === open) set(shown(thread))
  }

  async function work(thread: Thread, task: () => Promise<void>): Promise<void> {
    thread.jobs += 1
    try {
      await task()
    } finally {
      thread.jobs -= 1
      tidy(thread)
    }
  }

  /** The server has it: it needn't lie here any more. */
  function tidy(thread: Thread): void {
    if (thread !== open && thread.jobs === 0 && !thread.unsaved) thread.place.threads.delete(thread.conversation.id)
  }

  /** What waits in the field belongs to the open conversation, or to the next new one. */
  function draftKey(): string {
    return open && (open.history !== 'here' || open.conversation.messages.length > 0) ? open.conversation.id : ''
  }

  function ask(thread: Thread, text: string, before: readonly AssistantMessage[]): Promise<void> {
    const { place, conversation: { id } } = thread
    const { context, effort, engine, sessionIds } = get()
    const startedAt = clock.now()
    const seconds = () => Math.round((clock.now() - startedAt) / 1000)
    const question: AssistantMessage = { id: newUuid(), role: 'user', text }
    const answer: AssistantMessage = { id: newUuid(), role: 'assistant', text: '', activity: [], startedAt }
    const title = thread.conversation.title || conversationTitleFrom(text)
    const run = new AbortController()
    const fold = (next: (message: AssistantMessage) => AssistantMessage) =>
      change(thread, { conversation: withMessage(thread.conversation, answer.id, next) })

    set({ error: null })
    change(thread, {
      answer: run,
      conversation: { ...thread.conversation, title, updatedAt: startedAt, messages: [...before, question, answer] },
    })
    return work(thread, async () => {
      const request = {
        prompt: text,
        company: place.company,
        pageContext: pageContextOf(context),
        sessionId: sessionIds[`${engine}:${id}`] ?? null,
        conversation: { id, title },
        history: historyOf(before),
        messageIds: { user: question.id, assistant: answer.id },
        engine,
        effort,
      }
      try {
        await streamAssistantPrompt(place.client.forCompany(place.company), request, event => {
          if (run.signal.aborted) return
          if (event.event !== 'session') return fold(message => applyAssistantEvent(message, event))
          if (typeof event.session_id !== 'string') return
          set({ sessionIds: { ...get().sessionIds, [`${engine}:${id}`]: event.session_id } })
        }, run.signal)
      } catch (error) {
        if (!run.signal.aborted) {
          const failure = answerErrorText(error, seconds())
          fold(message => ({ ...message, error: message.text ? `${failure} — svaret kan være ufullstendig` : failure }))
        }
      }
      if (!run.signal.aborted) {
        fold(message => ({ ...message, ms: clock.now() - startedAt }))
        change(thread, { answer: null })
      }
      await save(thread)
      if (here === place) await get().refresh()
    })
  }

  /** Saves reach the server one after the other, each with the conversation as it is now. */
  function save(thread: Thread): Promise<void> {
    const { conversation } = thread
    if (!isKeptHere(thread)) return Promise.resolve()
    thread.unsaved = conversation
    if (thread.place === here) set({ conversations: withKept(get().conversations) })
    return (saves = saves.then(() => put(thread, conversation)))
  }

  async function put(thread: Thread, conversation: AssistantConversation): Promise<void> {
    const { account, client, company, threads } = thread.place
    // It was deleted meanwhile.
    if (threads.get(conversation.id) !== thread) return
    thread.saveFailed = false
    try {
      await saveAssistantConversation(client, company, conversation)
    } catch {
      thread.saveFailed = true
      if (thread === open) set({ error: saveFailed })
      return
    }
    if (thread === open && get().error === saveFailed) set({ error: null })
    if (thread.unsaved === conversation) thread.unsaved = null
    tidy(thread)
    // The server answers again: now for those that it hasn't got. Nobody waits for them.
    const left = [...places.values()].filter(place => place.account === account).flatMap(place => [...place.threads.values()])
    for (const other of left) {
      if (!other.saveFailed || !other.unsaved) continue
      const { unsaved } = other
      other.saveFailed = false
      saves = saves.then(() => put(other, unsaved))
    }
  }

  /** A list of the server, with what only this page has yet. */
  function withKept(rows: readonly AssistantConversation[]): AssistantConversation[] {
    const kept = [...here.threads.values()]
      .filter(thread => thread.unsaved ?? (thread.jobs > 0 && isKeptHere(thread)))
      .map(({ conversation }) => ({ ...conversation, messages: [] }))
    const ids = new Set(kept.map(({ id }) => id))
    return [...kept, ...rows.filter(({ id }) => !ids.has(id))].sort((a, b) => b.updatedAt - a.updatedAt)
  }
}

const keyOf = ({ account, company }: Pick<Place, 'account' | 'company'>) => `${account}|${company}`

const nothing = {
  conversations: [],
  listed: false,
  loading: false,
  draft: '',
  active: null,
  history: 'here',
  streaming: false,
  error: null,
  sessionIds: {},
  applyingId: null,
  pressingOperation: null,
} satisfies Partial<AssistantState>

const shown = (thread: Thread | null) => ({
  active: thread?.conversation ?? null,
  history: thread?.history ?? 'here',
  streaming: Boolean(thread?.answer),
  applyingId: thread?.applyingId ?? null,
  pressingOperation: thread?.pressingOperation ?? null,
})

/** Whether it is this page that saves the conversation. */
const isKeptHere = ({ conversation, history }: Thread) =>
  history === 'here' && !conversation.readOnly && conversation.messages.length > 0

const takesQuestions = (thread: Thread | null): thread is Thread =>
  thread !== null && thread.history === 'here' && !thread.answer && !thread.conversation.readOnly

/** Looked for from the end, where answers grow. */
function withMessage(
  conversation: AssistantConversation,
  id: string,
  next: (message: AssistantMessage) => AssistantMessage,
): AssistantConversation {
  const { messages } = conversation
  const at = messages.findLastIndex(message => message.id === id)
  return at < 0 ? conversation : { ...conversation, messages: messages.with(at, next(messages[at]!)) }
}

const hasText = ({ text }: AssistantMessage) => typeof text === 'string' && text.trim() !== ''

function titleOf(messages: readonly AssistantMessage[]): string {
  const question = messages.find(message => message.role === 'user' && hasText(message))
  return question ? conversationTitleFrom(question.text) : ''
}

const historyOf = (messages: readonly AssistantMessage[]) =>
  messages.filter(hasText).slice(-20).map(({ role, text }) => ({ role: role === 'user' ? 'user' as const : 'model' as const, text }))

function pageContextOf(context: AssistantContext) {
  const { description, objectId, objectType, title } = context
  return {
    ...context,
    description: description || title,
    ...(objectId && { data: { object_id: objectId, object_type: objectType } }),
  }
}

function failureText(error: unknown, otherwise: string): string {
  // Without an answer there are only the engine's words, which aren't Norwegian.
  if (error instanceof ZeltoHttpError && error.status === 0) return 'Forbindelsen ble brutt'
  return (error instanceof Error && error.message) || otherwise
}

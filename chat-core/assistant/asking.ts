import { streamAssistantPrompt, type AssistantMessage } from '../api/assistant.ts'
import type { Clock } from '../clock.ts'
import { newUuid } from '../uuid.ts'
import type { AssistantContext } from './context.ts'
import type { Desk, Thread } from './desk.ts'
import { answerErrorText, applyAssistantEvent, conversationTitleFrom, hasText } from './messages.ts'
import type { AssistantState, AssistantStore } from './state.ts'

const noCompany = 'Velg et selskap før du spør Nuvra.'

/** Questions and their answers. One answer at a time is written. */
export function createAsking(
  store: AssistantStore,
  desk: Desk,
  clock: Clock,
): Pick<AssistantState, 'send' | 'retry' | 'stop'> {
  const { getState: get, setState: set } = store
  return {
    async send(text) {
      const question = text.trim()
      if (!question) return
      if (!desk.here.company) {
        desk.setDraft(text)
        set({ error: noCompany })
        return
      }
      if (!get().streaming && desk.call?.take(question)) return desk.setDraft('')
      if (!desk.open) get().startNew()
      const thread = desk.open
      if (!takesQuestions(thread)) return desk.setDraft(text)
      desk.setDraft('')
      await ask(thread, question, thread.conversation.messages)
    },

    async retry() {
      const thread = desk.open
      if (!takesQuestions(thread)) return
      const { messages } = thread.conversation
      const before = messages.at(-1)?.role === 'user' ? messages : messages.slice(0, -1)
      const question = before.at(-1)
      if (question?.role !== 'user' || !hasText(question) || desk.call?.take(question.text)) return
      await ask(thread, question.text, before.slice(0, -1))
    },

    stop: desk.stop,
  }

  function ask(thread: Thread, text: string, before: readonly AssistantMessage[]): Promise<void> {
    const { place, conversation } = thread
    const { context, effort, engine, sessionIds } = get()
    const startedAt = clock.now()
    const question: AssistantMessage = { id: newUuid(), role: 'user', text }
    const answer: AssistantMessage = { id: newUuid(), role: 'assistant', text: '', activity: [], startedAt }
    const title = conversation.title || conversationTitleFrom(text)
    const sessionKey = `${engine}:${conversation.id}`
    const run = new AbortController()
    const fold = (next: (message: AssistantMessage) => AssistantMessage) => desk.changeMessage(thread, answer.id, next)

    set({ error: null })
    for (const { id } of conversation.messages.slice(before.length)) thread.takenOut.add(id)
    const asked = { ...conversation, title, updatedAt: startedAt, messages: [...before, question] }
    desk.change(thread, { answer: run, conversation: { ...asked, messages: [...asked.messages, answer] } })
    return desk.work(thread, async () => {
      // Whoever quits before the answer is there finds the question again.
      void desk.save(thread, asked)
      const request = {
        prompt: text,
        company: place.company,
        pageContext: pageContextOf(context),
        sessionId: sessionIds[sessionKey] ?? null,
        conversation: { id: conversation.id, title },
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
          set({ sessionIds: { ...get().sessionIds, [sessionKey]: event.session_id } })
        }, run.signal)
      } catch (failure) {
        if (!run.signal.aborted) {
          const error = answerErrorText(failure, Math.round((clock.now() - startedAt) / 1000))
          fold(message => ({ ...message, error: message.text ? `${error} — svaret kan være ufullstendig` : error }))
        }
      }
      // Whoever stopped it has already said so.
      if (!run.signal.aborted) {
        fold(message => ({ ...message, ms: clock.now() - startedAt }))
        desk.change(thread, { answer: null })
      }
      await desk.save(thread)
      if (desk.here === place) await get().refresh()
    })
  }
}

const takesQuestions = (thread: Thread | null): thread is Thread =>
  thread !== null && thread.history === 'here' && !thread.answer && !thread.conversation.readOnly

const historyOf = (messages: readonly AssistantMessage[]) =>
  messages.filter(hasText).slice(-20).map(({ role, text }) => ({ role: role === 'user' ? role : 'model' as const, text }))

function pageContextOf(context: AssistantContext) {
  const { description, objectId, objectType, title } = context
  return {
    ...context,
    description: description || title,
    ...(objectId && { data: { object_id: objectId, object_type: objectType } }),
  }
}

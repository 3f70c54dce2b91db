import { streamAssistantPrompt } from '../api/assistant.ts'
import { StreamError } from '../api/ndjson.ts'
import type { Conversation } from '../api/types.ts'
import type { ChatStore } from '../chat/state.ts'
import { isGuest } from '../text/guests.ts'

export const assistantNoAnswerText = 'Nuvra svarte ikke. Prøv igjen.'

export type AskOptions = {
  prompt: string
  /** The selected company when left out. */
  company?: string
  engine?: string
  effort?: string
  signal?: AbortSignal
  /** Gets the whole text so far, each time that it has changed. */
  onText?: (text: string) => void
}

/**
 * The company in which something about a conversation is asked; undefined: the selected one. A guest has nothing of the
 * host's company but the conversation.
 */
export const companyToAsk = (conversation: Conversation): string | undefined =>
  isGuest(conversation) ? undefined : conversation.company_slug || conversation.company || undefined

/**
 * One question outside any conversation with the assistant. Fails with a text for the person, or with the abort that
 * the caller asked for.
 */
export async function askAssistantOnce(chat: ChatStore, options: AskOptions): Promise<string> {
  const { client, company: selected } = chat.getState()
  const { prompt, company = selected, engine, effort, signal, onText } = options
  if (!prompt.trim() || !company) throw new Error(assistantNoAnswerText)
  let text = ''
  /** What went wrong last, unless the answer went on after it. */
  let failure: string | null = null
  const show = (now: string) => {
    text = now
    failure = null
    if (!signal?.aborted) onText?.(text)
  }
  try {
    await streamAssistantPrompt(client, { prompt, company, engine, effort }, event => {
      if (event.event === 'token_reset') show('')
      if (event.event === 'token' && typeof event.text === 'string') show(text + event.text)
      if (event.event === 'error') failure = typeof event.text === 'string' ? event.text : ''
    }, signal)
    signal?.throwIfAborted()
  } catch (error) {
    if (signal?.aborted) throw error
    const message = error instanceof StreamError ? error.message : ''
    throw new Error(message || assistantNoAnswerText, { cause: error })
  }
  // Half an answer must not pass for a whole one: a draft may be replaced by it.
  if (failure !== null || !text.trim()) throw new Error(failure || assistantNoAnswerText)
  return text.trim()
}

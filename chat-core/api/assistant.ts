import type { ApiClient } from './client.ts'
import { postNdjsonStream } from './ndjson.ts'

/** One event of an answer. What else it holds depends on `event`; names that we don't know come too. */
export type AssistantEvent = Readonly<Record<string, unknown>> & { readonly event: string }

export type AssistantRequest = {
  prompt: string
  /** The slug of the company that the question is about. */
  company: string
  /** What the person is looking at. */
  pageContext?: Readonly<Record<string, unknown>>
  /** The server's own session, for the next question of the same conversation with the assistant. */
  sessionId?: string | null
  conversation?: { id: string; title: string }
  history?: readonly { role: 'user' | 'model'; text: string }[]
  messageIds?: { user: string; assistant: string }
  /** '' lets the server choose. */
  engine?: string
  effort?: string
}

/**
 * Asks the assistant and hands on what it answers, piece by piece. Resolves when the answer ends; fails with a
 * `StreamError`, or with the platform's own error when the network or the signal ended it.
 */
export function streamAssistantPrompt(
  client: ApiClient,
  request: AssistantRequest,
  onEvent: (event: AssistantEvent) => void,
  signal?: AbortSignal,
): Promise<void> {
  const { company, conversation, effort = 'medium', engine = '', history = [], pageContext, sessionId = null } = request
  const body = {
    prompt: request.prompt.trim(),
    page_context: pageContext,
    client: company,
    session_id: sessionId,
    conversation_id: conversation?.id ?? '',
    conversation_title: conversation?.title ?? '',
    history,
    message_ids: request.messageIds ?? { user: '', assistant: '' },
    engine,
    effort,
    // This client can draw what the server describes.
    vocab: 'sdui',
  }
  const take = (event: unknown) => {
    if (isEvent(event)) onEvent(event)
  }
  const url = client.url('/backend/api/assistant')
  return postNdjsonStream(url, client.headers(), body, take, { signal, fetcher: client.fetcher })
}

const isEvent = (value: unknown): value is AssistantEvent =>
  typeof value === 'object' && value !== null && typeof (value as { event?: unknown }).event === 'string'

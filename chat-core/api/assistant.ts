import { isRecord, recordOf } from '../values.ts'
import { emptyAnswer, listIn } from './answers.ts'
import type { ApiClient } from './client.ts'
import { postNdjsonStream, StreamError } from './ndjson.ts'

const path = '/backend/api/assistant'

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
export async function streamAssistantPrompt(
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
  try {
    const options = { signal, fetcher: client.fetcher, asReceived: true }
    await postNdjsonStream(client.url(path), client.headers(), body, take, options)
  } catch (error) {
    if (error instanceof StreamError && error.status === 401) client.onUnauthorized?.({ path, reason: '' })
    throw error
  }
}

const isEvent = (value: unknown): value is AssistantEvent =>
  typeof value === 'object' && value !== null && typeof (value as { event?: unknown }).event === 'string'

/**
 * A message as it is stored. Whoever draws it checks the parts beside the text: another version of the app, or a
 * colleague's, may have written them.
 */
export type AssistantMessage = {
  id: string
  role: 'user' | 'assistant'
  text: string
  /** What the assistant did on the way, newest last. */
  activity?: readonly string[]
  startedAt?: number
  /** How long the answer took. */
  ms?: number
  /** Why the answer failed or ends early, or with `changeFailed` why the proposed change wasn't made. */
  error?: string
  changeFailed?: boolean
  stopped?: boolean
  images?: readonly unknown[]
  charts?: readonly unknown[]
  screens?: readonly unknown[]
  artifacts?: readonly unknown[]
  blocks?: readonly unknown[]
  /** A change of a record, which waits for a press. */
  proposal?: unknown
  diff?: readonly unknown[]
  applied?: boolean
  cancelled?: boolean
  operations?: readonly unknown[]
  /** By the operations' ids. */
  operationOutcomes?: Readonly<Record<string, unknown>>
  research?: unknown
}

export type AssistantConversation = {
  id: string
  /** '' until the first question names it. */
  title: string
  /** Milliseconds since the epoch; 0 when the server doesn't say. */
  createdAt: number
  updatedAt: number
  /** Empty in lists. */
  messages: readonly AssistantMessage[]
  /** Who has shared it. Nobody else can change it then. */
  sharedBy?: string
  readOnly?: true
}

/** The person's own and the shared ones, newest first. */
export async function listAssistantConversations(client: ApiClient, company: string): Promise<AssistantConversation[]> {
  const answer = await client.forCompany(company).get(`${path}/conversations`, { query: { client: company } })
  const own = listIn(answer, 'conversations', isStored).map(row => readConversation({ ...row, sharedBy: undefined }))
  const shared = isRecord(answer) && Array.isArray(answer.shared) ? answer.shared.filter(isStored) : []
  return [...own, ...shared.map(row => readConversation({ ...row, sharedBy: row.sharedBy || '?' }))]
    .map(row => ({ ...row, messages: [] }))
    .sort((a, b) => b.updatedAt - a.updatedAt)
}

export async function getAssistantConversation(
  client: ApiClient,
  company: string,
  id: string,
): Promise<AssistantConversation> {
  const answer = await client.forCompany(company).get(conversationPath(id), { query: { client: company }, asReceived: true })
  if (!isStored(answer)) throw emptyAnswer('conversation')
  return readConversation(answer)
}

/** Replaces the stored conversation. With pictures it is large, and may take as long as it gets on. */
export async function saveAssistantConversation(
  client: ApiClient,
  company: string,
  { id, title, messages }: AssistantConversation,
): Promise<void> {
  const body = new Blob([JSON.stringify({ title, messages })], { type: 'application/json' })
  await client.forCompany(company).request('PUT', conversationPath(id), {
    query: { client: company },
    body,
    headers: { 'Content-Type': 'application/json' },
    timeoutMs: actionMs,
    onProgress: () => undefined,
  })
}

export async function deleteAssistantConversation(client: ApiClient, company: string, id: string): Promise<void> {
  await client.forCompany(company).del(conversationPath(id), { query: { client: company } })
}

/** Makes a proposed change in the person's name. */
export async function applyAssistantProposal(client: ApiClient, company: string, proposal: unknown): Promise<void> {
  const body = { proposal, client: company }
  await client.forCompany(company).post(`${path}/apply`, body, { timeoutMs: actionMs })
}

/** What the operation itself answered. */
export type OperationAnswer = { status?: unknown; ok?: unknown; result?: unknown; note?: unknown }

export async function pressAssistantOperation(
  client: ApiClient,
  company: string,
  id: string,
  action: 'run' | 'reject',
): Promise<OperationAnswer> {
  const url = `${path}/operations/${encodeURIComponent(id)}/${action}`
  const answer = await client.forCompany(company).post(url, {}, { timeoutMs: actionMs, asReceived: true })
  return recordOf(answer)
}

/** With the usual patience, a slow success would be told as a failure. */
const actionMs = 120_000

const conversationPath = (id: string) => `${path}/conversations/${encodeURIComponent(id)}`

type Stored = Readonly<Record<string, unknown>> & { id: string }

const isStored = (value: unknown): value is Stored => isRecord(value) && typeof value.id === 'string' && value.id !== ''

const timeOf = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0)

function readConversation({ id, title, createdAt, updatedAt, messages, sharedBy }: Stored): AssistantConversation {
  return {
    id,
    title: typeof title === 'string' ? title : '',
    createdAt: timeOf(createdAt),
    updatedAt: timeOf(updatedAt),
    messages: Array.isArray(messages) ? messages.filter(isRecord).map(message => message as AssistantMessage) : [],
    ...(sharedBy ? { sharedBy: typeof sharedBy === 'string' ? sharedBy : '?', readOnly: true } : {}),
  }
}

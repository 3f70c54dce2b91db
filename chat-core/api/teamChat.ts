/** The chat's server calls, one function each. Nobody else builds a team-chat path. */
import { asText, isRecord } from '../values.ts'
import { emptyAnswer, listIn } from './answers.ts'
import type { ApiClient, Query, RequestOptions } from './client.ts'
import { parseRef } from './refs.ts'
import type { UploadProgress } from './transport.ts'
import type {
  Appearance,
  AssistantRecord,
  ContactProfile,
  Conversation,
  ConversationAnswer,
  ConversationFile,
  ConversationKind,
  ConversationList,
  ConversationRef,
  CreatedConversation,
  DirectoryMember,
  InboxSummary,
  Language,
  MessageAnswer,
  MessagePage,
  PickedFile,
  PinnedMessage,
  PostingPolicy,
  SearchResult,
  SentTranslation,
  Translation,
} from './types.ts'

const BASE = '/api/team-chat'
/**
 * The default `limit` of both `listMessages` and `listConversationFiles`.
 */
const PAGE_SIZE = 50
/**
 * Three minutes, for `postAttachment`, where a large file on a slow line takes far longer than a
 * JSON call.
 */
const UPLOAD_TIMEOUT_MS = 180_000

// Conversations

export function listConversations(
  client: ApiClient,
  { includeArchived = false, signal }: { includeArchived?: boolean; signal?: AbortSignal } = {},
): Promise<ConversationList> {
  // There is no ref here to take a company from, so the list covers the company selected on the
  // client. `include_archived` is sent as false too, not left out.
  return client.get(`${BASE}/conversations`, {
    query: { company: client.company, include_archived: includeArchived },
    signal,
  })
}

export function getConversation(client: ApiClient, ref: ConversationRef): Promise<ConversationAnswer> {
  const { call, path, query } = scope(client, ref)
  return call.get(path, { query })
}

/**
 * May be asynchronous: `createConversation` awaits whatever comes back and ignores its value.
 */
export type CreatedHook = (client: ApiClient, conversation: CreatedConversation) => unknown
/**
 * One slot for the whole module, shared by all clients. Setting a hook replaces the former one,
 * and null takes it away.
 */
let createdHook: CreatedHook | null = null

/** The hook runs on every conversation that the server has just created, before the caller gets it. */
export function setConversationCreatedHook(hook: CreatedHook | null): void {
  createdHook = hook
}

/**
 * `mode` has one value; an ordinary conversation leaves it out, and then the request doesn't
 * mention it.
 */
export type NewConversation = {
  kind?: ConversationKind
  memberEmails: readonly string[]
  appearance?: Appearance
  title?: string
  topic?: string
  postingPolicy?: PostingPolicy
  mode?: 'secure'
}

/** Creates it in the client's company. An existing direct conversation comes back with `created` false. */
export async function createConversation(
  client: ApiClient,
  { kind = 'direct', memberEmails, appearance, title, topic, postingPolicy, mode }: NewConversation,
): Promise<{ conversation?: CreatedConversation }> {
  const answer = await client.post<{ conversation?: CreatedConversation }>(
    `${BASE}/conversations`,
    {
      kind,
      member_emails: memberEmails,
      appearance,
      title,
      topic,
      posting_policy: postingPolicy,
      mode: mode === 'secure' ? mode : undefined,
    },
    { query: { company: client.company } },
  )
  // An empty answer is let through: no hook runs, and the caller gets the answer as it came.
  const conversation = answer?.conversation
  // An existing direct conversation has `created` false and skips the hook, so the settings it
  // already has aren't touched by defaults meant for new ones.
  if (conversation?.created && createdHook) {
    try {
      // Awaited, so the caller sees the conversation after the hook has finished, and a slow hook
      // delays the answer. A failure, thrown or rejected, ends in the warning below. Passing it on
      // would make a conversation that exists look like one that failed, and a caller who tried
      // again could create a second group.
      await createdHook(client, conversation)
    } catch (error) {
      // The conversation stands; only the person's defaults for new ones are missing on it.
      console.warn('new conversation keeps the plain settings', error)
    }
  }
  return answer
}

/**
 * The names are the server's own, which lets `patchConversation` send the object unchanged as the
 * request body.
 */
export type ConversationChanges = Partial<
  Pick<Conversation, 'muted' | 'pinned' | 'archived' | 'title' | 'topic' | 'posting_policy' | 'appearance'>
>

export function patchConversation(
  client: ApiClient,
  ref: ConversationRef,
  changes: ConversationChanges,
): Promise<ConversationAnswer> {
  const { call, path, query } = scope(client, ref)
  return call.patch(path, changes, { query })
}

/**
 * Unlike `listConversations`, this names no company in the query.
 */
export function getInbox(client: ApiClient, signal?: AbortSignal): Promise<InboxSummary> {
  return client.get(`${BASE}/inbox`, { signal })
}

// Messages

export type PageOptions = {
  /** Only messages newer than this. */
  afterSeq?: number
  /** Only messages older than this. */
  beforeSeq?: number
  /**
   * `PAGE_SIZE` when left out.
   */
  limit?: number
  signal?: AbortSignal
}

/** The newest page, unless a bound is given. */
export async function listMessages(
  client: ApiClient,
  ref: ConversationRef,
  { afterSeq, beforeSeq, limit = PAGE_SIZE, signal }: PageOptions = {},
): Promise<MessagePage> {
  // Compared with undefined because 0 is a valid bound: `afterSeq` 0 reads from the start of the
  // conversation. As the function is async, the error reaches the caller as a rejected promise,
  // before any request.
  if (afterSeq !== undefined && beforeSeq !== undefined) {
    throw new Error('pass either afterSeq or beforeSeq, not both')
  }
  const { call, path, query } = scope(client, ref)
  return call.get(`${path}/messages`, {
    query: { ...query, after_seq: afterSeq, before_seq: beforeSeq, limit },
    signal,
  })
}

/**
 * `sendMessage` turns these names into the server's. It makes no `clientToken` itself, so a caller
 * who wants a repeat to be recognised has to keep the token and pass the same one again.
 */
export type OutgoingMessage = {
  body?: string
  /** A secure conversation's envelope; it goes in place of the text. */
  ciphertext?: unknown
  /**
   * An empty list is the same as none.
   */
  mentions?: readonly string[]
  translation?: SentTranslation
  nuvra?: AssistantRecord
  /** Makes a repeated send recognisable. */
  clientToken?: string
  /**
   * 0 counts as no reply and is left out of the request.
   */
  replyToSeq?: number
}

export function sendMessage(
  client: ApiClient,
  ref: ConversationRef,
  { body, ciphertext, mentions, translation, nuvra, clientToken, replyToSeq }: OutgoingMessage,
  options?: Pick<RequestOptions, 'signal' | 'timeoutMs'>,
): Promise<MessageAnswer> {
  const { call, path, query } = scope(client, ref)
  // The envelope decides: with a `ciphertext`, `body` goes out as '' even if the caller gave a
  // text, so the clear text of a secure message stays on the device. With body 'hemmelig' and
  // ciphertext 'x', the server gets '' and 'x'. Fields that are undefined vanish when the body
  // becomes JSON. `query` comes after the spread options, so they can't replace the conversation's
  // company.
  return call.post(
    `${path}/messages`,
    {
      ...(ciphertext ? { ciphertext, body: '' } : { body }),
      mentions: mentions?.length ? mentions : undefined,
      translation,
      nuvra,
      client_token: clientToken,
      reply_to_seq: replyToSeq || undefined,
    },
    { ...options, query },
  )
}

export function patchMessage(client: ApiClient, ref: ConversationRef, seq: number, text: string): Promise<unknown> {
  const { call, path, query } = scope(client, ref)
  return call.patch(`${path}/messages/${seq}`, { body: text }, { query })
}

export function removeMessage(client: ApiClient, ref: ConversationRef, seq: number): Promise<unknown> {
  const { call, path, query } = scope(client, ref)
  return call.del(`${path}/messages/${seq}`, { query })
}

export function postReaction(
  client: ApiClient,
  ref: ConversationRef,
  seq: number,
  emoji: string,
  on = true,
): Promise<unknown> {
  const { call, path, query } = scope(client, ref)
  // Setting and taking back a reaction share this address; `on` tells them apart.
  return call.post(`${path}/messages/${seq}/reactions`, { emoji, on }, { query })
}

export function postReadUpTo(client: ApiClient, ref: ConversationRef, seq: number): Promise<unknown> {
  const { call, path, query } = scope(client, ref)
  return call.post(`${path}/read`, { up_to_seq: seq }, { query })
}

/**
 * Carries no state, and no call here tells the server that the typing has stopped.
 */
export function postTyping(client: ApiClient, ref: ConversationRef): Promise<unknown> {
  const { call, path, query } = scope(client, ref)
  return call.post(`${path}/typing`, {}, { query })
}

export function putDraft(
  client: ApiClient,
  ref: ConversationRef,
  text: string,
  replyToSeq?: number,
): Promise<{ stored?: boolean }> {
  const { call, path, query } = scope(client, ref)
  // The text is sent as it is, an empty one included, while a `replyToSeq` of 0 is left out.
  return call.put(`${path}/draft`, { text, reply_to_seq: replyToSeq || undefined }, { query })
}

/** Null unpins. */
export function postPinMessage(
  client: ApiClient,
  ref: ConversationRef,
  seq: number | null,
): Promise<{ pinned_message?: PinnedMessage | null; pinned_message_seq?: number | null }> {
  const { call, path, query } = scope(client, ref)
  // JSON keeps a null but drops an undefined field, so unpinning has to be an explicit null to
  // reach the server.
  return call.post(`${path}/pin-message`, { message_seq: seq }, { query })
}

export async function forwardMessage(
  client: ApiClient,
  ref: ConversationRef,
  seq: number,
  targetRef: ConversationRef,
): Promise<unknown> {
  const target = parseRef(targetRef, client.company)
  const { call, path, query } = scope(client, ref)
  // The request holds the bare id of the target and the company of the source. A target in another
  // company would therefore be looked up in the wrong one, so the two companies are compared
  // before anything is sent.
  if (target.company !== query.company) throw new Error('Videresending krever samme selskap')
  return call.post(`${path}/forward`, { message_seq: seq, to_conversation_id: target.id }, { query })
}

export function putFeedback(
  client: ApiClient,
  ref: ConversationRef,
  seq: number,
  { score, comment }: { score: 1 | -1; comment?: string | null },
): Promise<unknown> {
  const { call, path, query } = scope(client, ref)
  // An empty or null comment is left out, so the score goes alone. There is no neutral score;
  // `deleteFeedback` takes the feedback back.
  return call.put(`${path}/messages/${seq}/feedback`, { score, comment: comment || undefined }, { query })
}

export function deleteFeedback(client: ApiClient, ref: ConversationRef, seq: number): Promise<unknown> {
  const { call, path, query } = scope(client, ref)
  return call.del(`${path}/messages/${seq}/feedback`, { query })
}

// Members and the partner portal

export function addMembers(client: ApiClient, ref: ConversationRef, emails: readonly string[]): Promise<unknown> {
  const { call, path, query } = scope(client, ref)
  return call.post(`${path}/members`, { member_emails: emails }, { query })
}

export function removeMember(client: ApiClient, ref: ConversationRef, email: string): Promise<unknown> {
  const { call, path, query } = scope(client, ref)
  return call.del(`${path}/members/${encodeURIComponent(email)}`, { query })
}

export function deleteMyMembership(client: ApiClient, ref: ConversationRef): Promise<unknown> {
  const { call, path, query } = scope(client, ref)
  // `me` stands where `removeMember` puts an email, so the server must know the person from the
  // login.
  return call.del(`${path}/members/me`, { query })
}

export function postPortalAction(
  client: ApiClient,
  ref: ConversationRef,
  action: 'take_over' | 'release',
): Promise<ConversationAnswer> {
  const { call, path, query } = scope(client, ref)
  return call.post(`${path}/portal`, { action }, { query })
}

// People and search

export function getDirectory(client: ApiClient): Promise<{ members?: DirectoryMember[] }> {
  return client.get(`${BASE}/directory`, { query: { company: client.company } })
}

/** The colleagues in the client's company. */
export async function listMembers(client: ApiClient): Promise<DirectoryMember[]> {
  // `isMember` is a constant declared further down. That works because this function runs after
  // the module has loaded; using it while the module loads would throw.
  return listIn(await getDirectory(client), 'members', isMember)
}

/**
 * Checks the email alone. The type then promises the other fields of `DirectoryMember` too, though
 * nobody has looked at them.
 */
const isMember = (value: unknown): value is DirectoryMember => isRecord(value) && typeof value.email === 'string'

export async function getContact(client: ApiClient, email: string): Promise<ContactProfile> {
  const contact = await client.get<ContactProfile | null>(`${BASE}/contact`, { query: { email } })
  // Turns an answer that isn't an object into an error, so callers can read the profile without a
  // check for null.
  if (!isRecord(contact)) throw emptyAnswer('contact')
  // `phone` has to follow the spread: the later key wins, so the text replaces the raw value.
  return { ...contact, phone: asText(contact.phone) }
}

/** Searches one conversation when it is given, else the client's company. */
export function searchServer(
  client: ApiClient,
  text: string,
  { conversationId, limit, signal }: { conversationId?: ConversationRef; limit?: number; signal?: AbortSignal } = {},
): Promise<{ results?: SearchResult[] }> {
  // Without a conversation, the empty ref falls back to the client's company. With one, the
  // company of the ref counts, even if another is selected.
  const { company, id } = parseRef(conversationId ?? '', client.company)
  // NFC gives one spelling to letters that can be typed in two ways: an 'a' followed by a
  // combining ring, two code points, becomes the single 'å'. Both then send the same search.
  return client.get(`${BASE}/search`, { query: { company, q: text.normalize('NFC'), conversation_id: id, limit }, signal })
}

// Translation and the assistant

export function listLanguages(client: ApiClient): Promise<{ languages?: Language[] }> {
  return client.get(`${BASE}/languages`)
}

/**
 * Serves as request and as answer. A null is sent as such, whereas a field that is left out isn't
 * mentioned at all.
 */
export type TranslationSettings = { translate_to?: string | null; translate_send_to?: string | null }

export function putTranslationSettings(
  client: ApiClient,
  ref: ConversationRef,
  settings: TranslationSettings,
): Promise<TranslationSettings> {
  const { call, path, query } = scope(client, ref)
  return call.put(`${path}/translation`, settings, { query })
}

export type AssistantSettings = { nuvra_read?: boolean; nuvra_suggest?: 'auto' | 'manual' }

export function putAssistantSettings(
  client: ApiClient,
  ref: ConversationRef,
  settings: AssistantSettings,
): Promise<AssistantSettings> {
  const { call, path, query } = scope(client, ref)
  return call.put(`${path}/nuvra`, settings, { query })
}

export function requestSuggestions(
  client: ApiClient,
  ref: ConversationRef,
): Promise<{ for_seq?: number; suggestions?: unknown[] }> {
  // The suggestions are typed as unknown, so the caller has to check their shape before using
  // them.
  const { call, path, query } = scope(client, ref)
  return call.post(`${path}/suggest`, {}, { query })
}

/** Into the person's reading language, unless another is given. */
export function translateMessage(
  client: ApiClient,
  ref: ConversationRef,
  seq: number,
  to?: string | null,
): Promise<{ translation?: Translation | null }> {
  const { call, path, query } = scope(client, ref)
  // Null, undefined and '' all send an empty object, which leaves the choice of language to the
  // server.
  return call.post(`${path}/messages/${seq}/translate`, to ? { to } : {}, { query })
}

export function translateText(
  client: ApiClient,
  { text, to, conversationId }: { text: string; to: string; conversationId?: ConversationRef },
): Promise<{ translation?: Translation | null }> {
  // The text needn't be a stored message; the conversation, when given, supplies the company and
  // its id. Both the client and the query are then set to that company, so they can't disagree.
  // Without a conversation it is the client's company, and the empty id is left out.
  const { company, id } = parseRef(conversationId ?? '', client.company)
  return client
    .forCompany(company)
    .post(`${BASE}/translate`, { text, to, conversation_id: id || undefined }, { query: { company } })
}

// Attachments

export function attachmentUrl(client: ApiClient, ref: ConversationRef, seq: number, index: number): string {
  // Builds the address without asking the server; `resolveAttachmentLink` makes a request on the
  // same path.
  const { call, path, query } = scope(client, ref)
  return call.url(`${path}/messages/${seq}/attachments/${index}`, query)
}

/** The short-lived signed address of the stored file. */
export function resolveAttachmentLink(
  client: ApiClient,
  ref: ConversationRef,
  seq: number,
  index: number,
): Promise<string> {
  // As the result soon lapses, ask again when the file is needed instead of storing the address.
  const { call, path, query } = scope(client, ref)
  return call.resolveRedirect(`${path}/messages/${seq}/attachments/${index}`, query)
}

/**
 * `kind` and `durationS` given here win over those on the picked file.
 */
export type UploadOptions = {
  body?: string
  kind?: string
  durationS?: number
  clientToken?: string
  onProgress?: UploadProgress
  signal?: AbortSignal
}

/** Sends one file as a message of its own. */
export async function postAttachment(
  client: ApiClient,
  ref: ConversationRef,
  file: PickedFile,
  { body, kind, durationS, clientToken, onProgress, signal }: UploadOptions = {},
): Promise<MessageAnswer> {
  const { call, path, query } = scope(client, ref)
  const form = new FormData()
  // The content is read before the upload begins, so a file without any fails with no request to
  // the server. `signal` is handed to both steps and can stop either.
  form.append('file', file.blob ?? (await readByAddress(file, signal)), file.name)
  // The form holds nothing but the file; its details and the accompanying text travel in the
  // query. `??` falls back on null and undefined alone, so a given `durationS` of 0 stands and
  // isn't replaced by the file's.
  return call.post(`${path}/attachments`, form, {
    query: {
      ...query,
      body,
      kind: kind ?? file.kind,
      duration_s: durationS ?? file.durationS,
      width: file.width,
      height: file.height,
      client_token: clientToken,
    },
    timeoutMs: UPLOAD_TIMEOUT_MS,
    onProgress,
    signal,
  })
}

/** Files an attachment into the document inbox of a company. */
export function postAttachmentToDocuments(
  client: ApiClient,
  ref: ConversationRef,
  seq: number,
  index: number,
  { client: company, folderId }: { client: string; folderId?: string },
): Promise<{ duplicate?: boolean } | null> {
  // Two companies can be involved: the query names the one that holds the conversation, and
  // `client` in the body the one whose documents receive the file.
  const { call, path, query } = scope(client, ref)
  return call.post(
    `${path}/messages/${seq}/attachments/${index}/to-documents`,
    { client: company, folder_id: folderId },
    { query },
  )
}

export function listConversationFiles(
  client: ApiClient,
  ref: ConversationRef,
  { limit = PAGE_SIZE, cursor, type, signal }: {
    limit?: number
    /**
     * The `next_cursor` of the previous answer. Null is allowed, so it can be passed on as it
     * came.
     */
    cursor?: string | null
    type?: string | null
    signal?: AbortSignal
  } = {},
): Promise<{ items?: ConversationFile[]; next_cursor?: string | null }> {
  const { call, path, query } = scope(client, ref)
  return call.get(`${path}/files`, { query: { ...query, limit, cursor, type }, signal })
}

/** A conversation's calls go through its own company, whichever the person has selected. */
function scope(client: ApiClient, ref: ConversationRef): { call: ApiClient; path: string; query: Query } {
  // The ref settles the company, and callers must use the returned `call` and `query` together
  // instead of the client they were given. For 'acme:a/b' the company is 'acme' and the path ends
  // in '/conversations/a%2Fb'. Without the encoding, the slash in the id would start a new path
  // segment and address something else.
  const { company, id } = parseRef(ref, client.company)
  return {
    call: client.forCompany(company),
    path: `${BASE}/conversations/${encodeURIComponent(id)}`,
    query: { company },
  }
}

async function readByAddress(file: PickedFile, signal?: AbortSignal): Promise<Blob> {
  // Reached when the file has no blob, so without an address there is nothing left to send.
  if (!file.uri) throw new Error('Filen mangler innhold')
  // A plain `fetch`, past `ApiClient`: the address comes from the picked file and has nothing to
  // do with the session.
  const response = await fetch(file.uri, { signal })
  return response.blob()
}

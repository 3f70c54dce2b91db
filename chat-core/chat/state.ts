/** What `ChatStore` holds and does, as screens and companion stores see it. `chatStore.ts` makes one. */
import type { StoreApi } from 'zustand/vanilla'
import type { ApiClient, Unauthorized } from '../api/client.ts'
import type { ConversationChanges } from '../api/teamChat.ts'
import type {
  AssistantRecord,
  Company,
  Conversation,
  ConversationRef,
  DirectoryMember,
  Message,
  PendingMessage,
  PinnedMessage,
  ReadMark,
  SentTranslation,
  Session,
  SessionStorage,
  TypingMember,
  Wire,
} from '../api/types.ts'

export type ChatStore = StoreApi<ChatState>

/** The messages and the state of the open conversation. */
export type Thread = {
  conversationId: ConversationRef
  /** Ascending, one for each `message_seq`. Unchanged messages keep their objects. */
  messages: Message[]
  typing: TypingMember[]
  presence: Record<string, unknown>
  /** How far the others have read. */
  readState: ReadMark[]
  /** How far I have read. */
  lastReadSeq: number
  lastMessageSeq: number
  pinnedMessage: PinnedMessage | null
  /** The server has older messages. */
  hasMore: boolean
  loadingOlder: boolean
  /** The server has answered since the conversation was opened; until then the messages come from the cache. */
  loaded: boolean
}

export type ChatFields = {
  /** `ready` from the first adopted session on. */
  status: 'starting' | 'signed-out' | 'ready'
  /** The one client of the active account. Read it at the moment of a call. */
  client: ApiClient
  storage: SessionStorage | null
  session: Session | null
  /**
   * Counts the adopted sessions. Whoever waits compares it afterwards: `session` itself is also replaced
   * when a company is chosen or a login is repaired, and that is still the same account.
   */
  adoption: number
  /** Raised when conversations get new refs; list answers that were asked for before are dropped then. */
  conversationRevision: number
  accounts: Session[]
  activeAccount: number
  /** Unread messages of each account, in the order of `accounts`. */
  accountUnread: number[]
  /** The person is signing in to one more account. */
  adding: boolean
  /** The account that can't open before somebody signs in to it again. */
  lapsed: Session | null
  me: string
  company: string
  companies: Company[]
  /** The server has told them since the account was opened. Before that, none may only mean that nobody has answered. */
  companiesKnown: boolean
  /** The event stream is open. */
  connected: boolean
  /** The rows of all companies, newest message first. */
  conversations: Conversation[]
  unreadTotal: number
  directory: DirectoryMember[]
  activeId: ConversationRef | null
  /** Counts how often somebody asked to see a conversation, so that the frame can bring the chats forward. */
  openRequests: number
  thread: Thread | null
  /** The outbox of the active account, in the order of writing. */
  pending: PendingMessage[]
  error: string | null
  replyTo: Message | null
  /** No list has been fetched since the account was opened; the rows are those of the cache, or none. */
  stale: boolean
  /** The last refresh or send found no network. */
  offline: boolean
}

export type AccountActions = {
  /** Start-up: loads the saved accounts and opens the active one. */
  attach(storage: SessionStorage): Promise<void>
  /** After a sign-in. Rejects with a text for the person, and changes nothing, when the account can't be saved. */
  adoptSession(session: Session): Promise<void>
  /** Rejects like `adoptSession`. When the login isn't confirmed, the person is led to the sign-in. */
  switchAccount(index: number): Promise<void>
  beginAddAccount(): void
  cancelAddAccount(): void
  refreshAccountBadges(): Promise<void>
  signOut(): Promise<void>
  /** Hears of every call that the server refused with 401. */
  recoverSession(refusal: Unauthorized): Promise<void>
  selectCompany(slug: string): Promise<void>
  /** Stops the stream and every timer of this store, for a page or a test that ends. */
  close(): void
}

export type ListActions = {
  refreshCompanies(): Promise<void>
  /** For whoever may have been let into a company, or put out of one, since the last time. Fetches its conversations, too. */
  renewCompanies(): Promise<void>
  refreshConversations(): Promise<void>
  refreshConversationRow(ref: ConversationRef): Promise<void>
  refreshInbox(): Promise<void>
  loadDirectory(options?: { force?: boolean }): Promise<void>
  /** Rejects with the server's failure after the row shows the server's values again. */
  setFlags(ref: ConversationRef, flags: ConversationChanges): Promise<void>
}

export type ThreadActions = {
  /**
   * Takes a ref or a bare conversation id. Failures stand in `error`. `movedFrom`: the open conversation has moved
   * from there, and nobody asked to see it.
   */
  openConversation(refOrId: string, options?: { movedFrom?: ConversationRef }): Promise<void>
  closeConversation(): void
  refreshThread(): Promise<void>
  loadOlder(): Promise<void>
  /** Takes in a message that the server answered for a call made elsewhere, for example an upload. */
  receiveMessage(ref: ConversationRef, message: Wire<Message>): void
  /** The message list tells whether its end is on the screen; who reads further back keeps every loaded message. */
  setAtEnd(isAtEnd: boolean): void
  setReplyTo(message: Message | null): void
  react(seq: number, emoji: string): Promise<void>
  /** Also in a conversation that isn't open any more. */
  deleteMessage(ref: ConversationRef, seq: number): Promise<void>
  markRead(seq: number): Promise<void>
  notifyTyping(): Promise<void>
  /**
   * Opens my direct conversation with somebody, or creates it. Rejects after setting `error`. `isWanted` tells once it is
   * found whether the person still waits for it.
   */
  startDirect(
    email: string,
    fallbackCompany?: string,
    options?: { secure?: boolean; isWanted?: () => boolean },
  ): Promise<void>
}

export type OutboxActions = {
  /** Puts a text for the open conversation into the outbox and resolves when this sending round ends. */
  send(text: string, translation?: SentTranslation, nuvra?: AssistantRecord): Promise<void>
  /** The same for any conversation. The server knows the text again by its token. */
  sendTo(ref: ConversationRef, text: string, clientToken: string, replyToSeq?: number): Promise<void>
  /** Tries a failed entry again. */
  retry(clientToken: string): Promise<void>
  /** Gives a failed entry up. */
  discard(clientToken: string): void
  flushOutbox(): Promise<void>
}

export type EventActions = {
  /** Opens the event stream anew for what is open now. */
  startRealtime(): void
  stopRealtime(): void
}

export type DraftActions = {
  /**
   * The composer calls this on every change; `drafts` has the text at once. The conversation's row follows after
   * a pause, and so does the server, unless another device has begun something else there. It never sees the draft of a
   * secure conversation.
   */
  saveDraft(ref: ConversationRef, text: string): void
  /**
   * Gives the server what waits, with the message that it answers, before the conversation moves. What another device has
   * begun there stays there, and ours here. Answers whether the server took it; rejects with the server's failure.
   */
  storeDraft(ref: ConversationRef, replyToSeq: number): Promise<boolean>
  /** The conversation has moved: what only this device has goes along. */
  moveDraft(from: ConversationRef, to: ConversationRef): void
  /** The person has left the conversation. */
  dropDraft(ref: ConversationRef): void
  /**
   * How many drafts lie on this device alone: those of secure conversations, what the server hasn't got, and words whose
   * file is still being looked for.
   */
  countOwnDrafts(): number
  /** Puts a text below what stands in the field. */
  addToDraft(ref: ConversationRef, text: string): void
  /**
   * Tells of all the words that are on their way under files. If the page ends first, those whose file hasn't arrived are
   * drafts after the next start.
   */
  keepCaptions(captions: readonly FileCaption[]): void
}

export type FileCaption = {
  /** The client token of the message that the file becomes. */
  upload: string
  conversationId: ConversationRef
  text: string
  /** The file's. */
  name: string
  /** The newest message before its first attempt: it can only become a later one. */
  after?: number
  /** Its file arrives even when another account opens. */
  isUploading: boolean
  /** All of it is on its way. */
  hasLeft: boolean
}

export type ChatState = ChatFields &
  AccountActions &
  ListActions &
  ThreadActions &
  OutboxActions &
  EventActions &
  DraftActions & {
    /** Texts being written. Apart from `ChatStore`, so that a key press redraws the composer alone. */
    drafts: DraftStore
  }

/** `texts` has an entry for each conversation that was written in since the account was opened. */
export type DraftStore = StoreApi<{ texts: Readonly<Record<ConversationRef, string>> }>

import type { StoreApi } from 'zustand/vanilla'
import type { Id } from '../api/answers.ts'
import type {
  AiWriteAction, MailAccount, MailAction, MailFolder, MailMessage, MailStatus, MailThread,
} from '../api/mail.ts'

/** What a mail starts from. */
export type MailCompose = {
  /** A new one for each start, so that nothing of one mail gets into the next. */
  key: number
  to: string[]
  cc: string[]
  bcc: string[]
  subject: string
  body: string
  /** The mail that is answered or forwarded. It is shown below the text, and sent after it. */
  quoted: string
  /** The forwarded mail had attachments, and they don't come along. */
  losesFiles?: boolean
  replyToEmailId?: Id
  gmailThreadId?: Id | null
  /** The mailbox that sends. */
  connectionId: Id
  /** The thread that was open when the mail was started. */
  threadId?: string
}

export type AddressField = 'to' | 'cc' | 'bcc'

/** What the person has made of it so far. */
export type MailWriting = Record<AddressField, string[]> & {
  /** What stands in the address fields and isn't an address yet. */
  typed: Record<AddressField, string>
  subject: string
  body: string
  connectionId: Id
}

export type MailDraft = Record<AddressField, string[]> & { subject: string; body: string; connectionId?: Id }

export type MailNotice = { message: string; undo?: () => Promise<void> }

export type MailData = {
  /** Null: not known yet. */
  status: MailStatus | null
  accounts: MailAccount[]
  /** The chosen mailbox; '' for all of them. */
  account: string
  folder: MailFolder
  query: string
  threads: MailThread[]
  hasMore: boolean
  loading: boolean
  loadingMore: boolean
  /** The list is that of last time; the server hasn't answered yet. */
  fromCache: boolean
  error: string | null
  /** When the server last answered, in milliseconds since the epoch. */
  refreshedAt: number
  activeThread: MailThread | null
  messages: MailMessage[]
  loadingThread: boolean
  threadError: string | null
  /** The ids of threads. */
  selected: string[]
  drawerOpen: boolean
  compose: MailCompose | null
  /** There is one whenever there is a `compose`. */
  writing: MailWriting | null
  /** The person is asked whether the text may go: for nothing, or for the mail that they want to start. */
  discarding: { next: MailCompose | null } | null
  /** The open mail is on its way, and stays as it is. */
  sending: boolean
  sendError: string | null
  notice: MailNotice | null
}

export type ListActions = {
  /** Asks for the counts alone. Quiet. */
  refreshStatus(): Promise<void>
  refresh(): Promise<void>
  refreshIfStale(): Promise<void>
  loadMore(): Promise<void>
  selectAccount(connectionId: Id): Promise<void>
  setFolder(folder: MailFolder): Promise<void>
  search(text: string): Promise<void>
}

export type ThreadActions = {
  open(thread: MailThread): Promise<void>
  close(): void
  /** Does it to the threads at once, and tells the server. */
  act(threads: readonly MailThread[], action: MailAction): Promise<void>
  actOnSelected(action: MailAction): Promise<void>
  /** The address of an attachment. It soon stops working, so it is asked for at every press. */
  attachmentAddress(message: MailMessage, attachmentId: Id): Promise<string>
}

export type WritingActions = {
  /** Asks first when another mail has been begun. */
  startCompose(seed?: Partial<Omit<MailCompose, 'key'>>): void
  startReply(message: MailMessage, all: boolean): void
  startForward(message: MailMessage): void
  write(changes: Partial<MailWriting>): void
  closeCompose(): void
  /** Closes a mail in which nothing was written, and asks before it closes another. */
  askToClose(): void
  /** The answers to that question. */
  discard(): void
  keepWriting(): void
  /** The mail is on the screen: brings back what was half-written when it was left. Answers how to say that it's gone. */
  enter(): () => void
  /** Rejects with the call's failure; everything is still there then. */
  send(draft: MailDraft): Promise<void>
  /** Answers a new text for the answer that is being written. Rejects with a text for the person. */
  askNuvra(action: AiWriteAction, signal: AbortSignal): Promise<string>
}

export type MailActions = ListActions & ThreadActions & WritingActions & {
  /** The person goes elsewhere in the section. */
  leave(): void
  /** Closes what lies on top. Answers false when nothing was open. */
  back(): boolean
  toggleSelect(threadId: string): void
  clearSelection(): void
  setDrawer(open: boolean): void
  dismissNotice(): void
  reset(): void
}

export type MailState = MailData & MailActions
export type MailStore = StoreApi<MailState>

export const emptyMail: MailData = {
  status: null,
  accounts: [],
  account: '',
  folder: 'inbox',
  query: '',
  threads: [],
  hasMore: false,
  loading: false,
  loadingMore: false,
  fromCache: false,
  error: null,
  refreshedAt: 0,
  activeThread: null,
  messages: [],
  loadingThread: false,
  threadError: null,
  selected: [],
  drawerOpen: false,
  compose: null,
  writing: null,
  discarding: null,
  sending: false,
  sendError: null,
  notice: null,
}

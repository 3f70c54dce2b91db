import type { StoreApi } from 'zustand/vanilla'
import type { AssistantConversation } from '../api/assistant.ts'
import type { AssistantContext } from './context.ts'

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
  /** A question to begin with is put into the field, below what is half written there. */
  startNew(question?: string): void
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
  /** Whoever makes calls with Nuvra says here what a call does with written words, and when it has to end. */
  joinCall(call: NuvraCall): void
  /** Takes up what was said in a call. A line that comes again replaces the earlier one. */
  appendVoice(lines: readonly TranscriptLine[]): void
  /** Saves the open conversation. */
  persist(): Promise<void>
}

export type AssistantStore = StoreApi<AssistantState>
export type NuvraCall = {
  /** Is offered every question first, and answers whether the call has taken it. */
  take(text: string): boolean
  /** Another conversation is about to open. */
  leave(): void
}
export type TranscriptLine = { id: string; role: 'user' | 'assistant' | 'app'; text: string }
export type History = 'coming' | 'here' | 'failed'

/** What begins anew in another company or another account. */
export const nothingOpen = {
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

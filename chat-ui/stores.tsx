import { createContext, use, type ReactNode } from 'react'
import { useStore } from 'zustand'
import type { AdminState } from '../chat-core/admin/adminStore.ts'
import type { ArtifactsState } from '../chat-core/artifacts/state.ts'
import type { AssistantState } from '../chat-core/assistant/state.ts'
import type { BankState } from '../chat-core/bank/bankStore.ts'
import type { CalendarState } from '../chat-core/calendar/calendarStore.ts'
import type { ChatState, ChatStore } from '../chat-core/chat/chatStore.ts'
import type { ComposerStore } from '../chat-core/chat/composer.ts'
import type { MessageActions } from '../chat-core/chat/messageActions.ts'
import type { Companions } from '../chat-core/companions.ts'
import type { DocumentInboxState } from '../chat-core/documents/inboxStore.ts'
import type { DriveState } from '../chat-core/drive/state.ts'
import type { FeedState } from '../chat-core/feed/state.ts'
import type { MailState } from '../chat-core/mail/state.ts'
import type { NoticeStore } from '../chat-core/notices/notices.ts'
import type { SecureStore } from '../chat-core/secure/store.ts'
import type { CapabilitiesStore } from '../chat-core/shell/capabilities.ts'
import type { AppManifestStore } from '../chat-core/shell/manifest.ts'
import type { ShellState, ShellStore } from '../chat-core/shell/shell.ts'
import type { ThreadOverlayStore } from '../chat-core/shell/threadOverlays.ts'
import type { SlackState } from '../chat-core/slack/slackStore.ts'
import type { ChatCache } from '../chat-core/storage/chatCache.ts'
import type { VaultState } from '../chat-core/vault/vaultStore.ts'
import type { VoucherState } from '../chat-core/vouchers/voucherStore.ts'
import type { AiWatchState } from '../chat-core/workQueues/aiWatchStore.ts'
import type { CasesState } from '../chat-core/workQueues/casesStore.ts'
import type { TicketsState } from '../chat-core/workQueues/ticketsStore.ts'

/** The stores of the page. Screens read the parts that they draw and call actions; nothing else leads to the data. */
export type Stores = Companions & {
  /** What this device keeps of the open account. */
  cache: ChatCache
  capabilities: CapabilitiesStore
  chat: ChatStore
  composer: ComposerStore
  manifests: AppManifestStore
  messageActions: MessageActions
  notices: NoticeStore
  secure: SecureStore
  shell: ShellStore
  /** What lies over the open conversation. */
  threadOverlays: ThreadOverlayStore
}

const StoresContext = createContext<Stores | null>(null)

export function StoresProvider({ stores, children }: { stores: Stores; children: ReactNode }) {
  return <StoresContext value={stores}>{children}</StoresContext>
}

export function useStores(): Stores {
  const stores = use(StoresContext)
  if (!stores) throw new Error('No stores above this component')
  return stores
}

/** Draws again only when what `read` answers has changed, so let it answer a value that the store already holds. */
export function useChat<Value>(read: (state: ChatState) => Value): Value {
  return useStore(useStores().chat, read)
}

/** Like `useChat`, for where the person is in the app and what lies over it. */
export function useShell<Value>(read: (state: ShellState) => Value): Value {
  return useStore(useStores().shell, read)
}

/** Like `useChat`, for the artifact pages. */
export function useArtifacts<Value>(read: (state: ArtifactsState) => Value): Value {
  return useStore(useStores().artifacts, read)
}

/** Like `useChat`, for conversations with the assistant. */
export function useAssistant<Value>(read: (state: AssistantState) => Value): Value {
  return useStore(useStores().assistant, read)
}

/** Like `useChat`, for the person's files. */
export function useDrive<Value>(read: (state: DriveState) => Value): Value {
  return useStore(useStores().drive, read)
}

/** Like `useChat`, for the person's mail. */
export function useMail<Value>(read: (state: MailState) => Value): Value {
  return useStore(useStores().mail, read)
}

/** Like `useChat`, for the team vault. */
export function useVault<Value>(read: (state: VaultState) => Value): Value {
  return useStore(useStores().vault, read)
}

/** Like `useChat`, for the company news. */
export function useFeed<Value>(read: (state: FeedState) => Value): Value {
  return useStore(useStores().feed, read)
}

/** Like `useChat`, for the company's calendar. */
export function useCalendar<Value>(read: (state: CalendarState) => Value): Value {
  return useStore(useStores().calendar, read)
}

/** Like `useChat`, for the documents that came to a company. */
export function useInbox<Value>(read: (state: DocumentInboxState) => Value): Value {
  return useStore(useStores().documentInbox, read)
}

/** Like `useChat`, for what waits for a company's books. */
export function useVouchers<Value>(read: (state: VoucherState) => Value): Value {
  return useStore(useStores().vouchers, read)
}

/** Like `useChat`, for a company's accounts and payments. */
export function useBank<Value>(read: (state: BankState) => Value): Value {
  return useStore(useStores().bank, read)
}

/** Like `useChat`, for the cases of the channel that is shown in "Arbeid". */
export function useCases<Value>(read: (state: CasesState) => Value): Value {
  return useStore(useStores().cases, read)
}

/** Like `useChat`, for the open ticket and the answer to it. */
export function useTickets<Value>(read: (state: TicketsState) => Value): Value {
  return useStore(useStores().tickets, read)
}

/** Like `useChat`, for what customer service's AI does. */
export function useAiWatch<Value>(read: (state: AiWatchState) => Value): Value {
  return useStore(useStores().aiWatch, read)
}

/** Like `useChat`, for the person's conversations in Slack. */
export function useSlack<Value>(read: (state: SlackState) => Value): Value {
  return useStore(useStores().slack, read)
}

/** Like `useChat`, for the administration of the platform. */
export function useAdmin<Value>(read: (state: AdminState) => Value): Value {
  return useStore(useStores().admin, read)
}

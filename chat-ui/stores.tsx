import { createContext, use, type ReactNode } from 'react'
import { useStore, type StoreApi } from 'zustand'
import type { ChatStore } from '../chat-core/chat/chatStore.ts'
import type { ComposerStore } from '../chat-core/chat/composer.ts'
import type { MessageActions } from '../chat-core/chat/messageActions.ts'
import type { Companions } from '../chat-core/companions.ts'
import type { NoticeStore } from '../chat-core/notices/notices.ts'
import type { SecureStore } from '../chat-core/secure/store.ts'
import type { CapabilitiesStore } from '../chat-core/shell/capabilities.ts'
import type { AppManifestStore } from '../chat-core/shell/manifest.ts'
import type { ShellStore } from '../chat-core/shell/shell.ts'
import type { ThreadOverlayStore } from '../chat-core/shell/threadOverlays.ts'
import type { ChatCache } from '../chat-core/storage/chatCache.ts'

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

/** For pieces that are also drawn in the window of a meeting, which has no chats. */
export const useStoresIfAny = (): Stores | null => use(StoresContext)

export function useStores(): Stores {
  const stores = useStoresIfAny()
  if (!stores) throw new Error('No stores above this component')
  return stores
}

type StateOf<Store> = Store extends StoreApi<infer State> ? State : never

/**
 * Makes a hook that reads a part of one store. It draws again only when what `read` answers has changed, so let that be a
 * value that the store already holds.
 */
const readerOf = <Name extends keyof Stores>(name: Name) =>
  function useRead<Value>(read: (state: StateOf<Stores[Name]>) => Value): Value {
    return useStore(useStores()[name] as StoreApi<StateOf<Stores[Name]>>, read)
  }

export const useChat = readerOf('chat')
/** Where the person is in the app and what lies over it. */
export const useShell = readerOf('shell')
/** The artifact pages. */
export const useArtifacts = readerOf('artifacts')
/** Conversations with the assistant. */
export const useAssistant = readerOf('assistant')
/** The person's files. */
export const useDrive = readerOf('drive')
/** The person's mail. */
export const useMail = readerOf('mail')
/** The team vault. */
export const useVault = readerOf('vault')
/** The company news. */
export const useFeed = readerOf('feed')
/** The company's calendar. */
export const useCalendar = readerOf('calendar')
/** The documents that came to a company. */
export const useInbox = readerOf('documentInbox')
/** What waits for a company's books. */
export const useVouchers = readerOf('vouchers')
/** A company's accounts and payments. */
export const useBank = readerOf('bank')
/** The cases of the channel that is shown in "Arbeid". */
export const useCases = readerOf('cases')
/** The open ticket and the answer to it. */
export const useTickets = readerOf('tickets')
/** What customer service's AI does. */
export const useAiWatch = readerOf('aiWatch')
/** The person's conversations in Slack. */
export const useSlack = readerOf('slack')
/** The administration of the platform. */
export const useAdmin = readerOf('admin')

import { createStore, type StoreApi } from 'zustand/vanilla'
import type { AgentProposal } from '../agents/proposal.ts'
import type { ConversationRef, Message } from '../api/types.ts'
import type { VaultSecret } from '../api/vault.ts'
import type { SettingsScreen } from '../cards/actions.ts'
import type { Presentation } from '../cards/presentation.ts'
import { onAccountChange } from '../chat/accountChange.ts'
import { NOT_THERE } from '../chat/rows.ts'
import type { ChatStore } from '../chat/state.ts'
import type { FeedFile } from '../feed/attachments.ts'
import type { TaskSeed } from '../tasks/taskFromMessage.ts'
import type { CompanyFolder } from './companies.ts'
import type { TabKey } from './menu.ts'

/** A place in the window. */
export type Point = { x: number; y: number }

/** What can lie over the frame. `chat-ui/app/overlays.tsx` says which component draws which. */
export type Overlay =
  /** The menu with every place of the app. */
  | { kind: 'drawer' }
  /** My accounts and what belongs to them; `anchor` is where it was asked for. */
  | { kind: 'accountMenu'; anchor: Point | null }
  /** Without a section the list of all. */
  | { kind: 'settings'; section?: string }
  | { kind: 'shortcuts' }
  | { kind: 'newMessage' }
  /** The group's details, or without a conversation a new group. */
  | { kind: 'group'; conversation?: ConversationRef }
  /** `link`: an invitation that the person has received. */
  | { kind: 'invite'; link?: string }
  | { kind: 'contactCard'; email: string; editing?: boolean }
  /** My safety number with somebody; their card comes back afterwards. */
  | { kind: 'safetyNumber'; email: string }
  | { kind: 'conversationMenu'; conversation: ConversationRef; anchor: Point | null }
  | { kind: 'conversationNotifications'; conversation: ConversationRef }
  /** What the assistant may do for me there. */
  | { kind: 'conversationNuvra'; conversation: ConversationRef; anchor: Point | null }
  | { kind: 'conversationLanguages'; conversation: ConversationRef; anchor: Point | null }
  | { kind: 'conversationFiles'; conversation: ConversationRef }
  | { kind: 'planMeeting'; conversation: ConversationRef }
  /** All agents of a company; with a conversation, a new one that writes there. */
  | { kind: 'agents'; conversation?: ConversationRef; draft?: AgentProposal }
  /** A task from a message, or from a card in it that brings what it knows. */
  | { kind: 'task'; message: Message; seed?: TaskSeed }
  /** What the server reports there by itself. */
  | { kind: 'channelSettings'; conversation: ConversationRef; screen: SettingsScreen }
  | { kind: 'companyPicker'; request: CompanyRequest }
  | { kind: 'createCompany' }
  /** All slides of a report that a card only names. */
  | { kind: 'report'; report: Presentation }
  /** Pictures of a post of the company feed. */
  | { kind: 'pictures'; pictures: readonly FeedFile[]; index: number }
  /** Writes an entry of the vault of a company; without a `secret` a new one. */
  | { kind: 'vaultEntry'; company: string; secret?: VaultSecret }
  /** Asks before unsent messages go with the account, and what else somebody is writing (`isWriting`). */
  | { kind: 'signOut'; isWriting: boolean }

/** The props of the component that draws an overlay: what it was shown with, and how it goes away. */
export type OverlayProps<Kind extends Overlay['kind']> =
  Omit<Extract<Overlay, { kind: Kind }>, 'kind'> & { onClose: () => void }

/** Whatever is shown anew gets a new `id` and starts afresh, also when one of its kind was open. */
export type OpenOverlay = Overlay & { id: number }

/**
 * What the company picker is asked for: the company in which new conversations begin (`home`), the one that a list
 * shows (`filter`: '' is all of them, `direct` the direct messages), or several.
 */
export type CompanyRequest = { title?: string; hint?: string; allowAll?: boolean } & (
  | { mode: 'home' }
  | { mode: 'filter'; value: string; onSelect: (company: string) => void }
  | { mode: 'multi'; values: readonly string[]; onValues: (companies: string[]) => void }
)

export type RowFilter = 'all' | 'unread' | 'mentions' | 'pinned' | 'portal'

/** A word of the desktop's menu. `sequence` grows, so that the same word twice is two commands. */
export type DesktopCommand = { name: string; sequence: number }

export type ShellState = {
  tab: TabKey
  /** The newest lies on top and is the first that Escape closes. */
  overlays: readonly OpenOverlay[]
  desktopCommand: DesktopCommand | null

  /** The conversation list: '' shows all companies, `direct` the direct messages outside them. */
  companyFilter: string
  filter: RowFilter
  query: string
  searchOpen: boolean
  /** Grows whenever the search field shall take the focus. */
  searchFocusToken: number

  /** Shows a section, and takes away what lies over the one before, but for dialogs in which somebody may be writing. */
  setTab(tab: TabKey): void
  /** Puts an overlay on top. One of each kind is open at most. */
  show(overlay: Overlay): void
  close(kind: Overlay['kind']): void
  /** Takes away all that was only there to be read or to choose from. */
  closeMenus(): void
  command(name: string): void
  /** Fetches anew what is on the screen. Rejects with a text for the person. */
  reload(): Promise<void>
  /** A screen says what `reload` fetches while it is shown; answers how to end that. */
  onReload(fetchAnew: () => unknown): () => void
  /** Shows the conversations of a folder. */
  openFolder(folder: CompanyFolder): void
  setCompanyFilter(company: string): void
  setFilter(filter: RowFilter): void
  /** Typing opens the search, and an empty field closes it. */
  setQuery(query: string): void
  /** Shows the list's search and puts the focus there. */
  openSearch(): void
  closeSearch(): void
}

export type ShellStore = StoreApi<ShellState>

/** Where the person is in the app, and what lies over it. */
export function createShellStore(chat: ChatStore): ShellStore {
  let shown = 0
  const reloads = new Set<() => unknown>()
  const store = createStore<ShellState>()(set => ({
    tab: 'chats',
    overlays: [],
    desktopCommand: null,
    companyFilter: '',
    filter: 'all',
    query: '',
    searchOpen: false,
    searchFocusToken: 0,

    setTab: tab => set(({ overlays }) => ({ tab, overlays: withoutMenus(overlays) })),
    show(overlay) {
      const open = { ...overlay, id: ++shown }
      set(({ overlays }) => ({ overlays: [...without(overlays, overlay.kind), open] }))
    },
    close: kind => set(({ overlays }) => ({ overlays: without(overlays, kind) })),
    closeMenus: () => set(({ overlays }) => ({ overlays: withoutMenus(overlays) })),
    command: name =>
      set(({ desktopCommand }) => ({ desktopCommand: { name, sequence: (desktopCommand?.sequence ?? 0) + 1 } })),
    async reload() {
      await Promise.all(Array.from(reloads, fetchAnew => fetchAnew()))
    },
    onReload(fetchAnew) {
      reloads.add(fetchAnew)
      return () => void reloads.delete(fetchAnew)
    },
    openFolder: ({ kind, slug }) =>
      set(({ filter, overlays }) => ({
        tab: 'chats',
        overlays: withoutMenus(overlays),
        companyFilter: slug,
        filter: kind === 'portal' ? 'portal' : filter === 'portal' ? 'all' : filter,
      })),
    setCompanyFilter: companyFilter => set({ companyFilter }),
    setFilter: filter => set({ filter }),
    setQuery: query => set({ query, searchOpen: query !== '' }),
    openSearch: () =>
      set(({ overlays, searchFocusToken }) => ({
        tab: 'chats',
        overlays: withoutMenus(overlays),
        searchOpen: true,
        searchFocusToken: searchFocusToken + 1,
      })),
    closeSearch: () => set({ searchOpen: false, query: '' }),
  }))

  // Whoever asks for a conversation wants to see it, wherever in the app the wish came from.
  chat.subscribe((state, before) => {
    if (state.openRequests !== before.openRequests) store.getState().setTab('chats')
  })
  store.subscribe(({ tab }, before) => {
    if (tab !== before.tab && chat.getState().error === NOT_THERE) chat.setState({ error: null })
  })
  // Dialogs are about people and conversations of the account before; an invitation is for whoever signs in.
  onAccountChange(chat, () =>
    store.setState(({ overlays }) => ({
      companyFilter: '',
      overlays: overlays.filter(one => one.kind === 'settings' || (one.kind === 'invite' && one.link)),
    })),
  )
  return store
}

/** The conversation that is on the screen now, whether or not somebody looks at the window. */
export function visibleConversation({ chat, shell }: { chat: ChatStore; shell: ShellStore }): ConversationRef | null {
  return shell.getState().tab === 'chats' ? chat.getState().activeId : null
}

/** Whether the conversation list shows just this folder. */
export function isFolderOpen({ tab, companyFilter, filter }: ShellState, { kind, slug }: CompanyFolder): boolean {
  if (tab !== 'chats') return false
  return filter === 'portal' ? kind === 'portal' : kind !== 'portal' && companyFilter === slug
}

/** Whether a dialog lies over the frame in which somebody may be writing. What opens behind it gets no focus and no keys. */
export const isFrameCovered = ({ overlays }: ShellState) => withoutMenus(overlays).length > 0

const without = (overlays: readonly OpenOverlay[], kind: Overlay['kind']) => overlays.filter(one => one.kind !== kind)

/** Nobody writes in these, so they go when the person is led elsewhere. */
const onlyShown: readonly Overlay['kind'][] = [
  'accountMenu', 'conversationFiles', 'conversationMenu', 'drawer', 'newMessage', 'pictures', 'report', 'safetyNumber',
  'settings', 'shortcuts',
]

const withoutMenus = (overlays: readonly OpenOverlay[]) =>
  overlays.filter(one => !(onlyShown.includes(one.kind) || (one.kind === 'contactCard' && !one.editing)))

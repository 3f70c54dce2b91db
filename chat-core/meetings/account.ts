import type { ChatState } from '../chat/state.ts'

/** What meetings read of whoever is signed in. `ChatStore` fits; a window without chats brings its own. */
export type MeetingAccount = {
  getState(): AccountView
  getInitialState(): AccountView
  subscribe(listener: (state: AccountView, before: AccountView) => void): () => void
}

export type AccountView = Pick<
  ChatState,
  | 'accounts' | 'adoption' | 'client' | 'companies' | 'company' | 'conversations' | 'directory' | 'loadDirectory' | 'me'
  | 'session' | 'switchAccount'
>

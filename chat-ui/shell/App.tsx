/*
 * Chooses what the window shows from the sign-in state: a spinner, the login screen, or the frame
 * with overlays and notices. Inside the frame the width decides: a wide window puts the
 * conversation list beside the content, while in a narrow one the list and the open thread take
 * turns in the same place, depending on `activeId`.
 */
import type { ReactNode } from 'react'
import type { KeyStorage } from '../../chat-core/secure/keyFile.ts'
import { ConversationPane } from '../conversations/ConversationPane.tsx'
import { HomeScreen } from '../home/HomeScreen.tsx'
import { ErrorLine, NoticeToast, Spinner, splitWidth, useWindowSize } from '../kit/index.ts'
import { LoginScreen, type SignIn } from '../login/LoginScreen.tsx'
import { useChat, useShell, useStores } from '../stores.tsx'
import { ThreadScreen } from '../thread/ThreadScreen.tsx'
import { useAppActive, useChatPolling, useSecureKeys } from './activity.ts'
import styles from './App.module.css'
import { Overlays } from './overlays.tsx'
import { SectionContent } from './sections.tsx'

/** Login until somebody is signed in, then the frame with the section that was chosen. */
export function App({ signIn, brand, keys, device }: {
  signIn: SignIn
  brand?: ReactNode
  /** Where this machine keeps the keys of secure conversations. */
  keys: KeyStorage
  device: { name: string; platform: string }
}) {
  const { chat, notices } = useStores()
  const status = useChat(state => state.status)
  const adding = useChat(state => state.adding)
  // Stands above the early returns because hooks must run in the same order on every render. It
  // therefore runs before anybody is signed in, too.
  useSecureKeys(keys, device.name, device.platform)

  if (status === 'starting') {
    return <div className={styles.starting}><Spinner size={28} /></div>
  }
  // Adding an account borrows the login screen, and only then can it be cancelled. The frame is
  // unmounted meanwhile, and its polling hook with it.
  if (status === 'signed-out' || adding) {
    return <LoginScreen {...signIn} brand={brand} onCancel={adding ? () => chat.getState().cancelAddAccount() : undefined} />
  }
  return (
    <>
      <Frame />
      <Overlays />
      <NoticeToast notices={notices} />
    </>
  )
}

function Frame() {
  const { width } = useWindowSize()
  const showsChats = useShell(state => state.tab === 'chats')
  const activeId = useChat(state => state.activeId)
  const active = useAppActive()
  useChatPolling(active, showsChats)

  const split = width >= splitWidth
  // Ends up in one place at most: beside the content when split, or as the content when narrow
  // with no conversation open.
  const list = (
    <nav className={split ? styles.column : styles.whole} aria-label="Chat">
      <Bars />
      <ConversationPane />
    </nav>
  )
  return (
    <div className={styles.frame}>
      {split && showsChats && list}
      <SectionContent chats={activeId ? <Thread split={split} /> : split ? <HomeScreen /> : list} />
    </div>
  )
}

function Thread({ split }: { split: boolean }) {
  const { chat } = useStores()
  // Going back makes sense only where the thread has taken the place of the list.
  return <ThreadScreen onBack={split ? undefined : () => chat.getState().closeConversation()} />
}

function Bars() {
  const error = useChat(state => state.error)
  const offline = useChat(state => state.offline)
  return (
    <>
      {offline && <p className={styles.offline} role="status">Frakoblet</p>}
      <ErrorLine text={error} />
    </>
  )
}

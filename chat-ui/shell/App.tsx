import type { ReactNode } from 'react'
import type { KeyStorage } from '../../chat-core/secure/keyFile.ts'
import { ConversationList } from '../conversations/ConversationList.tsx'
import { ErrorLine, NoticeToast, Spinner, splitWidth, useKeys, useWindowSize } from '../kit/index.ts'
import { LoginScreen, type SignIn } from '../login/LoginScreen.tsx'
import { useChat, useStores } from '../stores.tsx'
import { ThreadScreen } from '../thread/ThreadScreen.tsx'
import { useAppActive, useChatPolling, useSecureKeys } from './activity.ts'
import styles from './App.module.css'
import { AccountButton } from './AccountMenu.tsx'

/** Login until somebody is signed in, then the chats. */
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
  useSecureKeys(keys, device.name, device.platform)

  if (status === 'starting') {
    return <div className={styles.starting}><Spinner size={28} /></div>
  }
  if (status === 'signed-out' || adding) {
    return <LoginScreen {...signIn} brand={brand} onCancel={adding ? () => chat.getState().cancelAddAccount() : undefined} />
  }
  return (
    <>
      <Chats />
      <NoticeToast notices={notices} />
    </>
  )
}

function Chats() {
  const { chat } = useStores()
  const { width } = useWindowSize()
  const activeId = useChat(state => state.activeId)
  const error = useChat(state => state.error)
  const offline = useChat(state => state.offline)
  const active = useAppActive()
  useChatPolling(active, true)

  const split = width >= splitWidth
  const close = () => chat.getState().closeConversation()
  useKeys({ Escape: close }, { active: activeId !== null })
  const open = (ref: string) => void chat.getState().openConversation(ref)

  return (
    <div className={styles.frame}>
      {(split || !activeId) && (
        <nav className={split ? styles.column : styles.whole} aria-label="Chat">
          <header className={styles.header}>
            <h1 className={styles.heading}>Samtaler</h1>
            <AccountButton />
          </header>
          {offline && <p className={styles.offline} role="status">Ingen forbindelse. Det du skriver, sendes når nettet er tilbake.</p>}
          <ErrorLine text={error} />
          <ConversationList onOpen={open} />
        </nav>
      )}
      {activeId ? (
        <ThreadScreen onBack={split ? undefined : close} />
      ) : (
        split && <div className={styles.nothing}>Velg en samtale</div>
      )}
    </div>
  )
}

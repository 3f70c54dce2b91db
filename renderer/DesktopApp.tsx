import { useEffect, useState } from 'react'
import { createChatStore } from '../chat-core/chat/chatStore.ts'
import { createNoticeStore } from '../chat-core/notices/notices.ts'
import { createChatCache } from '../chat-core/storage/chatCache.ts'
import { iconComponents, IconProvider } from '../chat-ui/icons/index.ts'
import { App } from '../chat-ui/shell/App.tsx'
import { StoresProvider } from '../chat-ui/stores.tsx'
import { ThemeProvider } from '../chat-ui/theme/index.ts'
import { openCacheDatabase } from './cacheDatabase.ts'
import { bridgeSessionStorage } from './host.ts'
import { useSignIn } from './useSignIn.ts'

/** Where the app meets the desktop: it makes the stores, gives them the bridge's storages and starts them. */
export function DesktopApp() {
  const [stores] = useState(createStores)
  const signIn = useSignIn(stores.chat)
  useEffect(() => {
    void stores.chat.getState().attach(bridgeSessionStorage())
    return () => stores.chat.getState().close()
  }, [stores])
  return (
    <ThemeProvider>
      <IconProvider icons={iconComponents}>
        <StoresProvider stores={stores}>
          <App signIn={signIn} />
        </StoresProvider>
      </IconProvider>
    </ThemeProvider>
  )
}

function createStores() {
  const notices = createNoticeStore()
  return { notices, chat: createChatStore({ notices, cache: createChatCache(openCacheDatabase()) }) }
}

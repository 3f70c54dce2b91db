/** What the signed-in app does beside its screens: it keeps the chat fresh while somebody looks at it. */
import { useEffect, useState } from 'react'
import { resumeChat } from '../../chat-core/chat/messageActions.ts'
import { inboxPollInterval, threadPollInterval } from '../../chat-core/chat/polling.ts'
import { useChat, useStores } from '../stores.tsx'

const isActive = () => document.visibilityState === 'visible' && document.hasFocus()

/** True while the window is visible and has the focus. Coming back to it fetches what may have been missed. */
export function useAppActive(): boolean {
  const { chat } = useStores()
  const [active, setActive] = useState(isActive)
  useEffect(() => {
    const update = () => {
      setActive(isActive())
      if (isActive()) void resumeChat(chat)
    }
    window.addEventListener('focus', update)
    window.addEventListener('blur', update)
    document.addEventListener('visibilitychange', update)
    return () => {
      window.removeEventListener('focus', update)
      window.removeEventListener('blur', update)
      document.removeEventListener('visibilitychange', update)
    }
  }, [chat])
  return active
}

/** Live events carry the news; these calls catch what they missed. `reading`: the chats are what the person sees. */
export function useChatPolling(active: boolean, reading: boolean): void {
  const { chat } = useStores()
  const polling = useChat(state => state.status === 'ready') && active
  const activeId = useChat(state => state.activeId)
  const connected = useChat(state => state.connected)
  const newest = useChat(state => (state.thread?.conversationId === state.activeId ? state.thread?.lastMessageSeq : 0))

  useInterval(polling, inboxPollInterval, () => void chat.getState().refreshInbox())
  useInterval(polling, 4 * inboxPollInterval, () => void chat.getState().refreshConversations())
  useInterval(polling && activeId !== null, threadPollInterval(connected), () => void chat.getState().refreshThread())

  useEffect(() => {
    if (active && reading && newest) void chat.getState().markRead(newest)
  }, [chat, active, reading, newest])
}

function useInterval(running: boolean, ms: number, run: () => void): void {
  const [latest] = useState({ run })
  useEffect(() => {
    latest.run = run
  })
  useEffect(() => {
    if (!running) return
    const timer = setInterval(() => latest.run(), ms)
    return () => clearInterval(timer)
  }, [running, ms, latest])
}

/** What the signed-in app does beside its screens, such as keeping them fresh while somebody looks at them. */
import { useEffect, useEffectEvent, useLayoutEffect } from 'react'
import { useStore } from 'zustand'
import { accountId } from '../../common/account.ts'
import { mailPageSize } from '../../chat-core/api/mail.ts'
import { followPages } from '../../chat-core/assistant/context.ts'
import { visibleNewsCompanies } from '../../chat-core/feed/selection.ts'
import type { KeyStorage } from '../../chat-core/secure/keyFile.ts'
import { useComeBack, useInterval } from '../shell/activity.ts'
import { useChat, useStores } from '../stores.tsx'

/** Fetches what may have been missed whenever somebody comes back to the window. */
export function useWakeUp(): void {
  const { chatFlags, manifests, messageActions, preferences } = useStores()
  useComeBack(() => {
    void messageActions.resumeChat()
    void chatFlags.getState().load()
    void preferences.getState().load()
    void manifests.getState().load()
  })
}

/** Whoever follows a link or a notification wants to see what it opens, and not the login of one more account. */
export function useEndOfAdding(mayEnd: boolean): void {
  const { chat, meetings, shell } = useStores()
  useEffect(() => {
    if (!mayEnd) return
    const end = () => chat.getState().cancelAddAccount()
    const stops = [
      chat.subscribe((state, before) => state.openRequests !== before.openRequests && end()),
      meetings.subscribe((state, before) => state.pending !== before.pending && end()),
      shell.subscribe((state, before) => (state.tab !== before.tab || state.overlays !== before.overlays) && end()),
    ]
    return () => stops.forEach(stop => stop())
  }, [chat, meetings, shell, mayEnd])
}

/** How often the server is asked beside the event stream, in milliseconds. */
const inboxPollInterval = 15_000
const threadPollInterval = (isLive: boolean) => (isLive ? 30_000 : 5000)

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

/** Somewhat more than a minute, since a list is fresh for a minute. */
const MAIL_INTERVAL_MS = 61_000

/** The count of unread mail is shown everywhere; the list is kept fresh while it is on the screen and nobody works in it. */
export function useMailPolling(active: boolean, reading: boolean): void {
  const { mail } = useStores()
  const adoption = useChat(state => state.adoption)
  useEffect(() => void mail.getState().refreshStatus(), [mail, adoption])
  useInterval(active, MAIL_INTERVAL_MS, () => {
    const { refreshIfStale, refreshStatus, selected, threads } = mail.getState()
    // A refresh takes further pages away.
    const isFree = selected.length === 0 && threads.length <= mailPageSize
    void (reading && isFree ? refreshIfStale() : refreshStatus())
  })
}

const NEWS_INTERVAL_MS = 60_000

/** Counts what is new in the companies that the person follows. The feed itself tells when they have seen it. */
export function useNewsPolling(active: boolean, reading: boolean): void {
  const { feedUnread, newsSelection } = useStores()
  const adoption = useChat(state => state.adoption)
  const selection = useStore(newsSelection, state => state.selection)
  const isKnown = useStore(newsSelection, state => state.loaded)
  const mine = useChat(state => state.companies)
  const companies = isKnown ? visibleNewsCompanies(selection, mine).join() : ''
  const count = () => companies && void feedUnread.getState().refresh(companies.split(','))
  const countNow = useEffectEvent(count)
  useEffect(() => void newsSelection.getState().load(), [newsSelection, adoption])
  useEffect(() => {
    // Who follows nobody any more has no news.
    if (isKnown && !companies) feedUnread.getState().reset()
    countNow()
  }, [feedUnread, isKnown, companies])
  useEffect(() => {
    if (active) countNow()
  }, [active])
  useEffect(() => {
    if (!reading) countNow()
  }, [reading])
  useInterval(active && companies !== '', NEWS_INTERVAL_MS, count)
}

/** Colleagues are wanted everywhere: for mentions, for pictures, for finding somebody to write to. */
export function useDirectory(): void {
  const { chat } = useStores()
  const adoption = useChat(state => state.adoption)
  const hasCompany = useChat(state => state.companies.length > 0)
  useEffect(() => {
    // Whoever needs them asks again and tells the person then.
    if (hasCompany) void chat.getState().loadDirectory().catch(() => undefined)
  }, [chat, adoption, hasCompany])
}

const PUBLISH_INTERVAL_MS = 15_000

/** Gives secure conversations the keys of whoever is signed in, tells the server of this device and checks its log. */
export function useSecureKeys(storage: KeyStorage, deviceName: string, platform: string): void {
  const { chat, secure } = useStores()
  const ready = useChat(state => state.status === 'ready')
  const baseUrl = useChat(state => state.session?.baseUrl)
  const me = useChat(state => state.session?.me)
  // Before anything is drawn: a secure conversation would say for a moment that there are no keys.
  useLayoutEffect(() => {
    const { attach, detach, publish, verifyLog } = secure.getState()
    if (!ready || !baseUrl || !me) {
      if (secure.getState().status !== 'idle') void detach()
      return
    }
    let current = true
    async function open(account: { baseUrl: string; me: string }) {
      await attach(storage, { accountId: accountId(account), deviceName, platform })
      if (!current || secure.getState().status !== 'ready') return
      await publish(chat.getState().client)
      if (current) await verifyLog(chat.getState().client)
    }
    void open({ baseUrl, me })
    return () => {
      current = false
    }
  }, [chat, secure, storage, deviceName, platform, ready, baseUrl, me])

  // Until the server knows of new keys, nobody can write to this device.
  const isUnknown = useStore(secure, state => state.identity?.publishedAt === null)
  useInterval(isUnknown, PUBLISH_INTERVAL_MS, () => void secure.getState().publish(chat.getState().client))
}

/** Tells the assistant where the person is in the app. */
export function useAssistantContext(): void {
  const { artifacts, assistant, chat, drive, shell, voice } = useStores()
  useLayoutEffect(
    () => followPages({ artifacts, assistant, chat, drive, shell, voice }),
    [artifacts, assistant, chat, drive, shell, voice],
  )
}

/** The system's notifications, with a field for a reply and a button that marks the message read. */
import { createHash } from 'node:crypto'
import { accountId } from '../../common/account.ts'
import type { BridgeEvents } from '../../common/bridge.ts'
import { withoutDirectionMarks } from '../../common/fileNames.ts'
import type { NotificationAction, SavedAccount } from '../../common/records.ts'
import type { Log } from '../diagnostics/diagnostics.ts'
import type { NotificationOptions, Platform, PlatformNotification } from '../platform.ts'
import type { PageQueue } from '../window/pageQueue.ts'

/** What a page hears of a notification that somebody acted on. */
export type NotificationNews = {
  [E in 'zelto:notification:action' | 'zelto:open-conversation']: { event: E; value: BridgeEvents[E] }
}['zelto:notification:action' | 'zelto:open-conversation']

const CONFIRMATION_MS = 5000

const SETTINGS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'x-apple.systempreferences:com.apple.Notifications-Settings.extension',
  win32: 'ms-settings:notifications',
}

export type Notifications = ReturnType<typeof createNotifications>

export function createNotifications(options: {
  platform: Pick<Platform, 'Notification' | 'os' | 'shell'>
  /** Typed replies wait here for a page that listens. */
  news: PageQueue<NotificationNews>
  showWindow: () => void
  log: Log
}) {
  const { platform, news, showWindow, log } = options
  const { Notification } = platform
  /** Also keeps the platform from forgetting them, with the person's answer. */
  const delivered = new Map<string, PlatformNotification>()

  /** Windows refuses names of more than 64 characters, and ours begin with an account. */
  const systemName = (name: string) =>
    platform.os === 'win32' ? createHash('sha256').update(name).digest('hex').slice(0, 32) : name

  function close(id: string): void {
    delivered.get(id)?.close()
    delivered.delete(id)
  }

  return {
    /** True once the system shows it. */
    async show(raw: unknown): Promise<boolean> {
      if (!Notification.isSupported()) return false
      const { id, data, conversationId, ...shown } = readPayload(raw)
      close(id)
      const notification = new Notification(notificationOptions({ id, data, ...shown }, systemName))
      const dispatch = (action: NotificationAction['action'], text = '') => {
        showWindow()
        if (data) news.push({ event: 'zelto:notification:action', value: { id, data, action, text } })
        else if (conversationId) news.push({ event: 'zelto:open-conversation', value: conversationId })
      }
      notification.on('click', () => dispatch('open'))
      notification.on('reply', (_event, text) => dispatch('reply', text))
      notification.on('action', () => dispatch('read'))
      delivered.set(id, notification)
      return new Promise(resolve => {
        const timer = setTimeout(resolve, CONFIRMATION_MS, false)
        const answer = (isShown: boolean) => {
          clearTimeout(timer)
          resolve(isShown)
        }
        notification.on('show', () => answer(true))
        notification.on('failed', (_event, error) => {
          log('warning', `notification refused: ${error}`)
          // Another one may stand under its id by now.
          if (delivered.get(id) === notification) delivered.delete(id)
          answer(false)
        })
        notification.show()
      })
    },

    dismiss(raw: unknown): void {
      const id = String(raw)
      close(id)
      Notification.remove?.(systemName(id))
    },

    /** Closes those of an account; without one, all. */
    forget(account?: SavedAccount): void {
      for (const id of delivered.keys()) {
        if (!account || id.startsWith(`${accountId(account)}:`)) close(id)
      }
    },

    /** Opens the system's settings for notifications, where they have an address. */
    openSettings(): boolean {
      const address = SETTINGS[platform.os]
      if (address) platform.shell.openExternal(address).catch(error => log('warning', `notifications: ${error}`))
      return address !== undefined
    },
  }
}

type Payload = {
  id: string
  title: string
  body: string
  sound: unknown
  /** The page's own record, which comes back with every action. */
  data: NotificationAction['data'] | null
  conversationId: string
}

/** Reads what a page wants shown; every field may be missing or of another kind. */
function readPayload(raw: unknown): Payload {
  const { id, title, body, sound, data, conversationId } = (raw ?? {}) as Record<string, unknown>
  const text = (value: unknown, otherwise: string) => (value == null ? otherwise : String(value))
  return {
    id: text(id, '') || String(Date.now()),
    title: text(title, 'Zelto Chat').slice(0, 200),
    body: text(body, '').slice(0, 2000),
    sound,
    data: typeof data === 'object' ? (data as Payload['data']) : null,
    conversationId: text(conversationId, ''),
  }
}

function notificationOptions(
  payload: Omit<Payload, 'conversationId'>,
  systemName: (name: string) => string,
): NotificationOptions {
  const { id, title, body, sound, data } = payload
  const { server_url: server = '', conversation_id: conversation = '', message_seq: message } = data ?? {}
  return {
    id: systemName(id),
    groupId: systemName(`${server}:${conversation}`),
    title: withoutDirectionMarks(title),
    body: withoutDirectionMarks(body),
    // The system knows no sounds of ours: the page plays them.
    silent: ['none', 'chime', 'pulse'].includes(sound as string),
    ...(conversation && message
      ? { hasReply: true, replyPlaceholder: 'Skriv et svar', actions: [{ type: 'button', text: 'Merk som lest' }] }
      : {}),
  }
}

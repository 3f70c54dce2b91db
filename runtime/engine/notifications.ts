import { EventEmitter } from 'node:events'
import { Variant } from '@jellybrick/dbus-next'
import type { NotificationOptions, Platform, PlatformNotification } from '../../desktop/platform.ts'
import type { DesktopService, SessionBus } from '../machine/sessionBus.ts'
import type { NotificationEvent } from './notificationView.ts'

type NotificationEvents = {
  show: []
  failed: [event: unknown, error: string]
  click: []
  reply: [event: unknown, text: string]
  action: []
}

type Heard = (event: NotificationEvent, text?: string) => void

/** Where notifications are shown. */
export interface Presenter {
  /** Answers how to take it away again. */
  show(options: NotificationOptions, heard: Heard): Promise<() => void>
}

/** Within so many milliseconds of another one, a notification keeps silent. */
const ONE_SOUND_MS = 2000

export function createNotificationClass(presenter: () => Presenter): Platform['Notification'] {
  let lastSound = -Infinity

  function withOneSound(options: NotificationOptions): NotificationOptions {
    if (options.silent) return options
    const isEcho = performance.now() - lastSound < ONE_SOUND_MS
    lastSound = performance.now()
    return { ...options, silent: isEcho }
  }

  return class Notification extends EventEmitter<NotificationEvents> implements PlatformNotification {
    static isSupported = () => true
    #options: NotificationOptions
    #shown: Promise<() => void> | undefined

    constructor(options: NotificationOptions) {
      super()
      this.#options = options
    }

    show(): void {
      this.#shown = presenter().show(withOneSound(this.#options), (event, text = '') => {
        if (event === 'reply') this.emit('reply', {}, text)
        else this.emit(event)
      })
      this.#shown.then(
        () => this.emit('show'),
        error => this.emit('failed', {}, String(error)),
      )
    }

    close(): void {
      this.#shown?.then(
        takeAway => takeAway(),
        () => {},
      )
    }
  }
}

/** The desktop's own service for notifications; null where there is none. */
export async function findNotificationService(bus: SessionBus): Promise<Presenter | null> {
  const service = await bus.find('org.freedesktop.Notifications', '/org/freedesktop/Notifications')
  if (!service) return null
  const [abilities] = await service.call<[string[]]>('GetCapabilities', '')
  const listeners = new Map<number, Heard>()
  service.onSignal(({ member, body: [id, detail] }) => {
    const heard = listeners.get(id as number)
    if (member === 'NotificationClosed') listeners.delete(id as number)
    else if (member === 'NotificationReplied') heard?.('reply', String(detail))
    else if (member === 'ActionInvoked' && detail !== 'inline-reply') heard?.(detail === 'default' ? 'click' : 'action')
  })
  return {
    async show(options, heard) {
      const [id] = await notify(service, options, abilities)
      listeners.set(id, heard)
      return () => {
        listeners.delete(id)
        // The person may have closed it already.
        service.call('CloseNotification', 'u', id).catch(() => {})
      }
    },
  }
}

function notify(service: DesktopService, options: NotificationOptions, abilities: string[]) {
  const { title, body, silent, sound, hasReply, replyPlaceholder, actions = [] } = options
  const canReply = hasReply && abilities.includes('inline-reply')
  const buttons = ['default', 'Åpne', ...actions.flatMap(({ text }) => ['action', text])]
  if (canReply) buttons.push('inline-reply', 'Svar')
  const hints = {
    category: new Variant('s', 'im.received'),
    'suppress-sound': new Variant('b', silent === true),
    ...(sound && { 'sound-file': new Variant('s', sound) }),
    ...(canReply && { 'x-kde-reply-placeholder-text': new Variant('s', replyPlaceholder ?? '') }),
  }
  // Some desktops read the body as markup, which a message could otherwise put there.
  const text = abilities.includes('body-markup') ? body.replaceAll('&', '&amp;').replaceAll('<', '&lt;') : body
  return service.call<[number]>('Notify', 'susssasa{sv}i', 'Zelto Chat', 0, '', title, text, buttons, hints, -1)
}

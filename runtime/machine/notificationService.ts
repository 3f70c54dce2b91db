/*
 * Shows notifications through the desktop's own D-Bus service and brings back what the person does
 * with them. The service's abilities are asked for once, at the lookup, and shape each later
 * `Notify` call. The id that `Notify` answers joins both directions: it is the key under which the
 * one signal handler finds whom to tell.
 */
import { Variant } from '@jellybrick/dbus-next'
import type { NotificationOptions } from '../../desktop/platform.ts'
import type { Heard, Presenter } from '../engine/notifications.ts'
import type { DesktopService, SessionBus } from './sessionBus.ts'

/** The desktop's own service for notifications; null where there is none. */
export async function findNotificationService(bus: SessionBus): Promise<Presenter | null> {
  const service = await bus.find('org.freedesktop.Notifications', '/org/freedesktop/Notifications')
  if (!service) return null
  const [abilities] = await service.call<[string[]]>('GetCapabilities', '')
  const listeners = new Map<number, Heard>()
  service.onSignal(({ member, body: [id, detail] }) => {
    // Signals may concern notifications of other programs; their ids have no entry here, so nobody
    // is told.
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
        // Forgotten before the call, so a signal that still comes for this id reaches nobody.
        listeners.delete(id)
        // The person may have closed it already.
        service.call('CloseNotification', 'u', id).catch(() => {})
      }
    },
  }
}

/**
 * `&` is escaped before `<`; the other way round, `<b>` would end as `&amp;lt;b>`.
 */
function notify(service: DesktopService, options: NotificationOptions, abilities: string[]) {
  const { title, body, silent, hasReply, replyPlaceholder, actions = [] } = options
  const canReply = hasReply && abilities.includes('inline-reply')
  // Keys and labels alternate in one flat list, as the service expects them.
  const buttons = ['default', 'Åpne', ...actions.flatMap(({ text }) => ['action', text])]
  if (canReply) buttons.push('inline-reply', 'Svar')
  const hints = {
    category: new Variant('s', 'im.received'),
    'suppress-sound': new Variant('b', silent === true),
    ...(canReply && { 'x-kde-reply-placeholder-text': new Variant('s', replyPlaceholder ?? '') }),
  }
  // Some desktops read the body as markup, which a message could otherwise put there.
  const text = abilities.includes('body-markup') ? body.replaceAll('&', '&amp;').replaceAll('<', '&lt;') : body
  // The 0 replaces no earlier notification, and -1 leaves the time on screen to the desktop.
  return service.call<[number]>('Notify', 'susssasa{sv}i', 'Zelto Chat', 0, '', title, text, buttons, hints, -1)
}

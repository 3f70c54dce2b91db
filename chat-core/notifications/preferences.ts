/** What a person wants to be told of. All their clients read the same record. */
import type { ApiClient } from '../api/client.ts'
import type { ConversationKind, ConversationRef } from '../api/types.ts'
import { readProfileSettings, type ProfileSettings } from '../profile/profile.ts'
import { recordOf } from '../values.ts'

export const notificationTypes = [
  'direct',
  'group',
  'channel',
  'mentions',
  'mail',
  'tickets',
  'feed',
  'assistant',
  'calls',
  'contacts',
] as const
export type NotificationType = (typeof notificationTypes)[number]

export const notificationClients = ['mobile', 'desktop', 'web'] as const
export type NotificationClient = (typeof notificationClients)[number]

export type NotificationSound = 'default' | 'chime' | 'pulse' | 'none'

/** What can be chosen for everything, for one type and for one conversation; the nearest choice holds. */
export type NotificationChoices = {
  enabled: boolean
  /** Show the message's text. */
  preview: boolean
  sound: NotificationSound
  /** 0: not muted. -1: until the person ends it. Else until then, in milliseconds since the epoch. */
  muteUntil: number
  /** Mentions come through a muted type or conversation. */
  mentions: boolean
  /** Count unread messages on the app's icon. */
  badge: boolean
}

export type Delivery = {
  /** `active`: only where the person is at work, when they are anywhere. */
  mode: 'active' | 'all'
  clients: Record<NotificationClient, boolean>
}

export type NotificationPrefs = Partial<NotificationChoices> & {
  types?: Partial<Record<NotificationType, Partial<NotificationChoices>>>
  conversations?: Record<ConversationRef, Partial<NotificationChoices>>
  delivery?: Partial<Omit<Delivery, 'clients'>> & { clients?: Partial<Delivery['clients']> }
}

export const defaultChoices: NotificationChoices = {
  enabled: true,
  preview: true,
  sound: 'default',
  muteUntil: 0,
  mentions: true,
  badge: true,
}

export const NOTIFICATIONS_KEY = 'chatNotifications'

/** What holds for a notification of this type, from this conversation, at this moment. */
export function effectiveNotificationPrefs(
  prefs: NotificationPrefs,
  type: NotificationType | ConversationKind,
  ref: ConversationRef | null = null,
  now: number = Date.now(),
): NotificationChoices {
  const { types, conversations, delivery: _, ...own } = prefs
  const merged = { ...defaultChoices, ...own, ...types?.[type as NotificationType], ...(ref && conversations?.[ref]) }
  const isLetThrough = !isMuted(merged.muteUntil, now) || (type === 'mentions' && merged.mentions)
  return {
    ...merged,
    enabled: !isSilent(prefs, now) && merged.enabled && isLetThrough,
  }
}

/** Whether nothing at all is to be told, whatever was chosen for a type or a conversation. */
export const isSilent = ({ enabled, muteUntil = 0 }: NotificationPrefs, now: number = Date.now()): boolean =>
  enabled === false || isMuted(muteUntil, now)

const isMuted = (until: number, now: number) => until === -1 || until > now

export function deliveryPrefsOf({ delivery }: NotificationPrefs): Delivery {
  const isOn = (client: NotificationClient) => delivery?.clients?.[client] !== false
  return {
    mode: delivery?.mode === 'active' ? 'active' : 'all',
    clients: { mobile: isOn('mobile'), desktop: isOn('desktop'), web: isOn('web') },
  }
}

/** Whether this client shows notifications, given the clients that the person is using now. */
export function shouldDeliverHere(
  prefs: NotificationPrefs,
  client: NotificationClient,
  activeClients: readonly string[],
  isActiveHere: boolean,
): boolean {
  const { mode, clients } = deliveryPrefsOf(prefs)
  if (!clients[client]) return false
  return mode === 'all' || isActiveHere || activeClients.every(other => other === client)
}

/** Reads the preferences of any signed-in account. */
export async function loadNotificationPrefs(client: ApiClient): Promise<NotificationPrefs> {
  return notificationPrefsOf(await readProfileSettings(client))
}

/** Mail tells of itself only after the person asked for notifications, or for those of mail. */
export function notificationPrefsOf(settings: ProfileSettings): NotificationPrefs {
  const stored = settings[NOTIFICATIONS_KEY]
  const prefs: NotificationPrefs = recordOf(stored)
  return { ...prefs, types: { mail: { enabled: prefs.enabled ?? false }, ...prefs.types } }
}

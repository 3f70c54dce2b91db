/** What can be chosen about notifications at each level, and how the choices read. */
import type { ConversationRef } from '../../chat-core/api/types.ts'
import {
  defaultChoices,
  type Delivery,
  type NotificationChoices,
  type NotificationClient,
  type NotificationPrefs,
  type NotificationSound,
  type NotificationType,
} from '../../chat-core/notifications/preferences.ts'
import { formatDateAndClock } from '../../chat-core/text/dates.ts'

/** Choices hold for everything, for one type, or for one conversation. */
export type Level =
  | { kind: 'all' }
  | { kind: 'type'; type: NotificationType }
  /** `muted`: by the conversation's own old flag, which knows no time. */
  | { kind: 'conversation'; ref: ConversationRef; muted: boolean }

/** What holds at a level. */
export function choicesAt(prefs: NotificationPrefs, level: Level): NotificationChoices {
  const { types, conversations, delivery: _, ...own } = prefs
  const choices = { ...defaultChoices, ...own }
  if (level.kind === 'type') return { ...choices, ...types?.[level.type] }
  if (level.kind === 'conversation') {
    return { ...choices, ...(level.muted && { muteUntil: -1 }), ...conversations?.[level.ref] }
  }
  return choices
}

/** The record with other choices at one level. */
export function withChoices(prefs: NotificationPrefs, level: Level, choices: Partial<NotificationChoices>): NotificationPrefs {
  if (level.kind === 'type') {
    return { ...prefs, types: { ...prefs.types, [level.type]: { ...prefs.types?.[level.type], ...choices } } }
  }
  if (level.kind === 'conversation') {
    // The flag goes once the record has the pause.
    const own = { ...(level.muted && { muteUntil: -1 }), ...prefs.conversations?.[level.ref], ...choices }
    return { ...prefs, conversations: { ...prefs.conversations, [level.ref]: own } }
  }
  return { ...prefs, ...choices }
}

/** The record in which a conversation follows the choices for everything. */
export function withoutConversation(prefs: NotificationPrefs, ref: ConversationRef): NotificationPrefs {
  const { [ref]: _, ...conversations } = prefs.conversations ?? {}
  return { ...prefs, conversations }
}

export const notificationCategoryLabels: Record<NotificationType, string> = {
  direct: 'Direkte meldinger',
  group: 'Grupper',
  channel: 'Kanaler',
  mentions: 'Omtaler og svar',
  mail: 'E-post',
  tickets: 'Saker',
  feed: 'Zuriruruz',
  assistant: 'Nuvra',
  calls: 'Anrop',
  contacts: 'Nye kontakter',
}

export const notificationSoundLabels: Record<NotificationSound, string> = {
  default: 'Standard',
  chime: 'Klokke',
  pulse: 'Puls',
  none: 'Lydløs',
}

export const notificationClientLabels: Record<NotificationClient, string> = {
  mobile: 'Telefon',
  desktop: 'Mac-appen',
  web: 'Nettleser',
}

export const deliveryModes = [
  {
    key: 'all',
    label: 'Alle valgte enheter',
    hint: 'Hvert varsel kommer på alle enhetene som er slått på.',
  },
  {
    key: 'active',
    label: 'Bare der jeg er aktiv',
    hint: 'Sitter du ved Mac-en eller i nettleseren, er telefonen stille. Er du borte fra maskinen, får telefonen varselet. '
      + 'Anrop ringer alltid overalt.',
  },
] as const satisfies readonly { key: Delivery['mode']; label: string; hint: string }[]

const HOUR = 3_600_000

/** For how long notifications can be paused: a time, or 0 and -1 as they are stored. */
export const muteChoices = [
  { value: 0, label: 'Av' },
  { value: HOUR, label: '1 time' },
  { value: 8 * HOUR, label: '8 timer' },
  { value: 48 * HOUR, label: '2 dager' },
  { value: -1, label: 'Til jeg slår dem på' },
] as const
export type MuteChoice = (typeof muteChoices)[number]['value']

export const muteUntilFor = (choice: MuteChoice, now: number) => (choice > 0 ? now + choice : choice)

/** The choice that comes nearest to what is left of a pause. */
export function currentMuteChoice(muteUntil: number, now: number): MuteChoice {
  const state = muteStateOf(muteUntil, now)
  if (state !== 'until') return state === 'forever' ? -1 : 0
  const distance = (choice: MuteChoice) => Math.abs(choice - (muteUntil - now))
  const timed = muteChoices.map(({ value }) => value).filter(value => value > 0)
  return timed.reduce((nearest, value) => (distance(value) < distance(nearest) ? value : nearest))
}

function muteStateOf(muteUntil: number, now: number): 'on' | 'until' | 'forever' {
  if (muteUntil === -1) return 'forever'
  return muteUntil > now ? 'until' : 'on'
}

export function muteStateText(muteUntil: number, now: number): string {
  switch (muteStateOf(muteUntil, now)) {
    case 'forever':
      return 'På pause til du slår dem på igjen'
    case 'until':
      return `På pause til ${formatDateAndClock(muteUntil)}`
    case 'on':
      return 'Varsler er på'
  }
}

/** What holds for a type, in a few words. */
export function notificationTypeSummary(prefs: NotificationPrefs, type: NotificationType, now: number): string {
  const { enabled, sound, muteUntil } = choicesAt(prefs, { kind: 'type', type })
  const isPaused = muteStateOf(muteUntil, now) !== 'on' && muteUntil !== prefs.muteUntil
  const words = enabled
    ? [
        'På',
        type !== 'calls' && (notificationSoundLabels[sound] ?? notificationSoundLabels.default),
        isPaused && muteStateText(muteUntil, now).replace('På pause', 'pause'),
      ]
    : ['Av']
  const hasOwnChoices = Object.keys(prefs.types?.[type] ?? {}).length > 0
  return [...words, hasOwnChoices && 'egne valg'].filter(Boolean).join(' · ')
}

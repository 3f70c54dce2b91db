import { expect, test } from 'vitest'
import type { NotificationPrefs } from '../../chat-core/notifications/preferences.ts'
import {
  choicesAt, currentMuteChoice, muteChoices, muteStateText, muteUntilFor, notificationTypeSummary, withChoices,
  withoutConversation, type Level,
} from './notificationChoices.ts'

const HOUR = 3_600_000
const now = Date.UTC(2026, 4, 4, 12)

test.each([
  [now + 5 * HOUR, '8 timer'],
  [now + 4.5 * HOUR, '1 time'],
  [now + 300 * HOUR, '2 dager'],
  [now, 'Av'],
  [0, 'Av'],
  [-1, 'Til jeg slår dem på'],
])('a pause until %s reads as the choice "%s"', (muteUntil, label) => {
  const current = currentMuteChoice(muteUntil, now)
  expect(muteChoices.find(({ value }) => value === current)?.label).toBe(label)
})

test('a pause ends by itself', () => {
  const until = muteUntilFor(HOUR, now)
  expect(muteStateText(until, now)).toMatch(/^På pause til \d/)
  expect(muteStateText(until, now + HOUR)).toBe('Varsler er på')
})

const muted: Level = { kind: 'conversation', ref: 'acme:1', muted: true }

test('a conversation that was muted by its flag stays so until its pause is changed, and others keep their choices', () => {
  const prefs: NotificationPrefs = { sound: 'chime', conversations: { 'acme:2': { sound: 'none' } } }
  expect(choicesAt(prefs, muted)).toMatchObject({ muteUntil: -1, sound: 'chime' })

  const quieter = withChoices(prefs, muted, { sound: 'pulse' })
  expect(choicesAt(quieter, { ...muted, muted: false })).toMatchObject({ muteUntil: -1, sound: 'pulse' })
  const loud = withChoices(prefs, muted, { muteUntil: 0 })
  expect(choicesAt(loud, { ...muted, muted: false }).muteUntil).toBe(0)
  expect(withoutConversation(quieter, 'acme:1')).toEqual(prefs)
})

test.each<[NotificationPrefs, string]>([
  [{}, 'På · Standard'],
  [{ types: { group: { sound: 'pulse' } } }, 'På · Puls · egne valg'],
  [{ types: { group: { enabled: false } } }, 'Av · egne valg'],
  [{ muteUntil: -1 }, 'På · Standard'],
  [{ types: { group: { muteUntil: -1 } } }, 'På · Standard · pause til du slår dem på igjen · egne valg'],
])('with %j, groups read "%s"', (prefs, text) => expect(notificationTypeSummary(prefs, 'group', now)).toBe(text))

test('calls have no sound to choose', () => expect(notificationTypeSummary({}, 'calls', now)).toBe('På'))

// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { makeRef } from '../../chat-core/api/refs.ts'
import type { Conversation } from '../../chat-core/api/types.ts'
import { statusOf } from './ConversationHeader.tsx'

const participants = ['ingrid', 'jonas', 'marte'].map(name => ({ member_email: name, online: true }))
/**
 * Still marked as online on purpose: counting by `online` alone would include this one, so the
 * expected texts depend on `left_at`.
 */
const left = { member_email: 'silje', online: true, left_at: '2026-12-01T10:00:00Z' }

// Seen by ingrid, the secure group has jonas and marte left: 2 online, and 3 with ingrid. Without
// the mode silje counts as well, which gives 4 and 3.
test.each<[Partial<Conversation>, string]>([
  [{ kind: 'group', mode: 'secure' }, '3 deltakere · 2 pålogget'],
  [{ kind: 'group' }, '4 deltakere · 3 pålogget'],
])('only a secure group leaves out who has left it: %o', (about, status) => {
  const conversation = { conversation_id: makeRef('solbakken', '1'), participants: [...participants, left], ...about }
  expect(statusOf(conversation as Conversation, 'ingrid')).toBe(status)
})

// The one who left stands first and is online, so taking simply the first other participant would
// give `pålogget`.
test('a direct conversation tells whether the one who is still there is online', () => {
  const conversation = {
    conversation_id: makeRef('solbakken', '1'),
    kind: 'direct',
    participants: [left, { member_email: 'ingrid', online: true }, { member_email: 'jonas', online: false }],
  }
  expect(statusOf(conversation as Conversation, 'ingrid')).toBe('sist sett nylig')
})

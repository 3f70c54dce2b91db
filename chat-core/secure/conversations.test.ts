import { expect, test } from 'vitest'
import type { Conversation, Message } from '../api/types.ts'
import {
  canExportMessage,
  hasPadlock,
  markUnreadable,
  mentionsAssistant,
  mentionsIn,
  redactSecureConversation,
  stripSecureMessage,
} from './conversations.ts'

const ciphertext = { v: 1, from: 'a', payload: 'b', keys: [] }
const message: Message = { message_seq: 1, conversation_id: 'a:1', sender_email: 'a@a.no', created_at: '', body: 'Hei' }
const conversation: Conversation = { conversation_id: 'a:1', mode: 'secure', last_message_preview: 'Hei', draft: { text: 'x' } }

test('nothing readable of a secure conversation goes into the cache', () => {
  expect(stripSecureMessage({ ...message, ciphertext, secure: true, unreadable: false })).toEqual({
    ...message, ciphertext, body: '',
  })
  expect(stripSecureMessage(message)).toBe(message)
  expect(redactSecureConversation({ ...conversation, last_message_seq: 3 })).toMatchObject({
    draft: null, last_message_preview: '🔒 Kryptert melding',
  })
  // A conversation without messages has only the server's own words to show.
  expect(redactSecureConversation(conversation)).toMatchObject({ draft: null, last_message_preview: 'Hei' })
})

test.each([
  [{ ciphertext }, false, true],
  [{ ciphertext: { ...ciphertext, alg: 'another' } }, false, true],
  [{ ciphertext: { ...ciphertext, v: '1' } }, true, false],
  [{ ciphertext: { ...ciphertext, from: undefined } }, true, false],
  [{ ciphertext: { ...ciphertext, keys: {} } }, true, false],
  [{ secure: true }, false, false],
])('a message with %j can be exported: %s, and has a padlock: %s', (fields, exported, locked) => {
  expect(canExportMessage({ ...message, ...fields }, {})).toBe(exported)
  expect(hasPadlock({ ...message, ...fields })).toBe(locked)
  expect(canExportMessage({ ...message, ...fields }, { mode: 'secure' })).toBe(false)
})

test('without keys envelopes are unreadable, and everything else stays the same', () => {
  const plain = [message, { ...message, deleted: true, ciphertext }]
  expect(markUnreadable(plain)).toBe(plain)
  expect(markUnreadable([{ ...message, ciphertext }])).toMatchObject([{ body: '', secure: true, unreadable: true }])
})

test.each([
  ['Hei @Kari', ['kari@a.no']],
  ['@OLA@A.NO og @ola', ['ola@a.no']],
  ['@ola og @kari', ['kari@a.no', 'ola@a.no']],
  ['kari@a.no', []],
])('%j mentions %j', (text, mentioned) => {
  expect(mentionsIn(text, ['Kari@a.no', 'ola@a.no', 'kari@a.no'])).toEqual(mentioned)
})

test.each([
  ['@nuvra hjelp', true],
  ['hei (@Nuvra)', true],
  ['meg@nuvra', false],
  ['@nuvrabot', false],
])('%j calls the assistant: %s', (text, called) => expect(mentionsAssistant(text)).toBe(called))

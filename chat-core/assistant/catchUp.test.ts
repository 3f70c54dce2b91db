import { afterEach, beforeEach, expect, test } from 'vitest'
import { createWorkspace, type Workspace } from '../../workspace-server/workspace.ts'
import { parseRef } from '../api/refs.ts'
import type { Conversation, Message } from '../api/types.ts'
import type { ChatStore } from '../chat/state.ts'
import { directWith, INGRID, JONAS, signIn } from '../chat/testing/client.ts'
import { askAssistantOnce, assistantNoAnswerText } from './ask.ts'
import {
  assistantTranscriptLine, conversationCatchUpPrompt, createCatchUp, unreadMessagesForSummary,
} from './catchUp.ts'
import { buildUnreadDigest, busyRooms, unreadDigestText } from './digest.ts'

let workspace: Workspace
let chat: ChatStore
let prompts: string[]
beforeEach(async () => {
  workspace = createWorkspace()
  prompts = []
  const { assistant } = workspace.core
  workspace.core.assistant = question => {
    prompts.push(question.prompt)
    return assistant(question)
  }
  chat = await signIn(workspace, INGRID)
})
afterEach(() => {
  chat.getState().close()
  workspace.close()
})

const events = (...answer: object[]) => {
  workspace.core.assistant = () => answer as { event: string }[]
}
const token = (text: string) => ({ event: 'token', text })

test('back after a day, the busy conversations are summed up, and secure ones never', async () => {
  const direct = directWith(chat, JONAS)
  const { company, id } = parseRef(direct)
  for (const body of ['Hei', 'Ordre 4411 er sendt', 'Kan du ta vakten?', 'Det haster', 'Takk']) {
    workspace.core.messages.post(JONAS, company, id, { body })
  }
  await chat.getState().refreshConversations()
  const secure = { ...chat.getState().conversations.find(row => row.mode === 'secure')!, unread_count: 999 }
  const rows = [...chat.getState().conversations.filter(row => row.conversation_id !== secure.conversation_id), secure]

  const digest = buildUnreadDigest(rows, INGRID)
  expect(digest.rooms[0]!.conversation.conversation_id).toBe(secure.conversation_id)
  const busy = busyRooms(digest).map(room => room.conversation)
  expect(busy.map(row => row.conversation_id)).toContain(direct)
  expect(busy.some(row => row.mode === 'secure')).toBe(false)

  const seen: string[] = []
  const answer = await createCatchUp(chat).conversations([...busy, secure], { onText: text => seen.push(text) })
  expect(answer).toContain('**Venter på deg:** Jonas Berg spør «Kan du ta vakten?»')
  expect(seen.length).toBeGreaterThan(5)
  expect(prompts).toHaveLength(1)
  expect(prompts[0]).toContain('Jonas Berg: Ordre 4411 er sendt')
})

test('a text that came encrypted stays out of a prompt, whatever the conversation says of itself', () => {
  const row: Conversation = { conversation_id: 'a:1', display_title: 'Jonas' }
  const message = { ...row, message_seq: 1, sender_email: JONAS, body: 'hemmelig', created_at: '', secure: true }
  expect(conversationCatchUpPrompt(row, [message], INGRID)).not.toContain('hemmelig')
})

test('who leaves while the assistant answers ends the request, and hears nothing more', async () => {
  let ended = false
  workspace.core.assistant = function* () {
    try {
      for (let word = 0; word < 1000; word += 1) yield token('ord ')
    } finally {
      ended = true
    }
  }
  const leaving = new AbortController()
  const seen: string[] = []
  const answer = askAssistantOnce(chat, {
    prompt: 'Hva skjedde?',
    signal: leaving.signal,
    onText(text) {
      seen.push(text)
      if (seen.length === 3) leaving.abort()
    },
  })
  await expect(answer).rejects.toThrow(/abort/i)
  await expect.poll(() => ended).toBe(true)
  expect(seen).toHaveLength(3)
})

test.each<[string, object[], string | Error]>([
  ['begins anew', [token('Nei'), { event: 'token_reset' }, token(' Ja '), { event: 'ping' }], 'Ja'],
  ['only fails', [{ event: 'error', text: 'Kvoten er brukt opp.' }], new Error('Kvoten er brukt opp.')],
  ['says nothing', [{ event: 'thought' }], new Error(assistantNoAnswerText)],
  ['breaks off', [token('Halve sva'), { event: 'error', text: 'Avbrutt.' }], new Error('Avbrutt.')],
  ['gets over an error', [{ event: 'error', text: 'x' }, token('Her er det')], 'Her er det'],
])('an answer that %s', async (_, answer, expected) => {
  events(...answer)
  const asked = askAssistantOnce(chat, { prompt: 'Hei' })
  if (typeof expected === 'string') expect(await asked).toBe(expected)
  else await expect(asked).rejects.toThrow(expected.message)
})

test('a server that refuses is named, and nothing is asked without a question', async () => {
  workspace.faults.add({ path: '/backend/api/assistant', status: 502 })
  await expect(askAssistantOnce(chat, { prompt: 'Hei' })).rejects.toThrow('svarte 502')
  await expect(askAssistantOnce(chat, { prompt: '  ' })).rejects.toThrow(assistantNoAnswerText)
})

const room = (title: string, more: Partial<Conversation> = {}): Conversation =>
  ({ conversation_id: `a:${title}`, display_title: title, unread_count: 1, last_message_seq: 9, ...more })

test.each<[Conversation[], string]>([
  [[], ''],
  [[room('A')], '1 ulest melding i A'],
  [[room('A', { unread_count: 3 }), room('', { mode: 'secure', unread_count: 8 })],
    '11 uleste meldinger i en samtale og A'],
  [['A', 'B', 'C'].map(title => room(title)), '3 uleste meldinger i A, B og 1 annen samtale'],
  [['A', 'B', 'C', 'D'].map(title => room(title)), '4 uleste meldinger i A, B og 2 andre samtaler'],
])('the digest of %j', (rows, text) => expect(unreadDigestText(buildUnreadDigest(rows, INGRID))).toBe(text))

test('what to go on with: drafts first, then where I wrote last and nobody has answered', () => {
  const mine = { last_message_by: INGRID.toUpperCase(), unread_count: 0 }
  const rows = [
    room('gammel', { ...mine, last_message_at: '2026-01-01T00:00:00Z' }),
    room('ny', { ...mine, last_message_at: '2026-02-01T00:00:00Z' }),
    room('ulest', { ...mine, unread_count: 2 }),
    room('utkast', { draft: { text: ' Hei ' } }),
    room('tomt', { draft: { text: ' ' }, unread_count: 0 }),
    room('arkivert', { ...mine, archived: true }),
  ]
  expect(buildUnreadDigest(rows, INGRID).resume.map(row => row.display_title)).toEqual(['utkast', 'ny', 'gammel'])
  expect(buildUnreadDigest([room('x', { last_message_seq: 0 })], INGRID).firstRun).toBe(true)
  expect(buildUnreadDigest(rows, INGRID).firstRun).toBe(false)
})

test('messages for a prompt: new ones of others, each on one line', () => {
  const message = (seq: number, more: Partial<Message> = {}): Message =>
    ({ message_seq: seq, conversation_id: 'a:1', sender_email: JONAS, body: 'x', created_at: '', ...more })
  const deleted = message(3, { deleted: true })
  const messages = [message(1), message(2), deleted, message(4, { sender_email: INGRID }), message(5)]
  expect(unreadMessagesForSummary(messages, 1, INGRID).map(one => one.message_seq)).toEqual([2, 5])
  const attachments = [{ index: 0, name: 'a.pdf' }, { index: 1, name: 'b.png' }]
  expect(assistantTranscriptLine(message(1, { body: ' en\n to ', attachments }), INGRID))
    .toBe('Jonas Berg: en to [2 vedlegg: a.pdf, b.png]')
  expect(assistantTranscriptLine(message(1, { body: 'a'.repeat(700) }), JONAS)).toBe(`Jeg: ${'a'.repeat(600)}…`)
  expect(assistantTranscriptLine(message(1, { body: '' }), JONAS)).toBe('Jeg: (uten tekst)')
})

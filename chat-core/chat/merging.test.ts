import { describe, expect, test } from 'vitest'
import { whenToAskAgain, ZeltoHttpError } from '../api/client.ts'
import type { Conversation, Message, PendingMessage } from '../api/types.ts'
import { systemClock } from '../clock.ts'
import { askAgain, runWithConcurrency, SingleFlight, type Again } from '../flights.ts'
import { continuesRun, mergeIntoThread, mergeMessages, sameMessage, threadRowsWithPending } from './merging.ts'
import { applyInboxSummary } from './rows.ts'

const message = (seq: number, more: Partial<Message> = {}): Message =>
  ({
    message_seq: seq,
    conversation_id: 'a:1',
    sender_email: 'a',
    body: `${seq}`,
    created_at: '2026-01-01T10:00:00.000Z',
    ...more,
  })
const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => message(from + index))
const pending = (createdAt: string): PendingMessage =>
  ({ clientToken: 't', conversationId: 'a:1', body: 'x', createdAt, queuedAt: createdAt, failed: false })

test('merging keeps the list and the messages that say nothing new', () => {
  const list = range(1, 50)
  expect(mergeMessages(list, range(1, 50))).toBe(list)
  const liked = message(7, { reactions: [{ emoji: '👍', count: 1, members: ['b'] }] })
  expect(mergeMessages(list, [liked])).toEqual(list.with(6, liked))
  expect(mergeMessages(range(21, 40), [...range(1, 20), ...range(41, 45)])).toEqual(range(1, 45))
})

test('a thread never drops what it shows, other lists keep their cap', () => {
  expect(mergeMessages(range(1, 480), range(481, 540))).toEqual(range(41, 540))
  expect(mergeIntoThread(range(1, 540), [message(541)])).toHaveLength(540)
})

test.each<[string, Partial<Message>, boolean]>([
  ['the translation for the reader', { translated: { body: 'Hi' } }, false],
  ['a card', { card: { title: 'x' } }, false],
  ['one more reader', { seen_by: ['b'] }, false],
  ['mentions', { mentions: ['b'] }, true],
])('%s makes a message look different: %o', (_, change, isSame) => {
  expect(sameMessage(message(1), message(1, change))).toBe(isSame)
})

test('what I have written follows the messages of its conversation', () => {
  const messages = range(1, 2)
  const mine = pending('2026-01-01T10:02:01.000Z')
  expect(threadRowsWithPending(messages, [mine], 'a:2')).toBe(messages)
  expect(threadRowsWithPending(messages, [mine], 'a:1')).toEqual([...messages, mine])
  expect(continuesRun(message(1), mine, 'a')).toBe(true)
  expect(continuesRun(message(1), pending('2026-01-01T10:02:02.000Z'), 'a')).toBe(false)
  expect(continuesRun(message(1), mine, 'b')).toBe(false)
})

describe('the inbox summary', () => {
  const companies = [{ slug: 'acme', name: 'Acme', company_no: 7 }]
  const row: Conversation = {
    conversation_id: 'acme:1', mode: 'secure', last_message_seq: 3, last_message_preview: 'a', unread_count: 0,
  }

  test('changes rows with news alone, and marks new ones as partial', () => {
    const state = { companies, conversations: [row] }
    const same = { conversation_id: '1', company_no: 7, last_message_seq: 3, unread_count: 0, preview: 'b' }
    const quiet = applyInboxSummary(state, { conversations: [same, { conversation_id: '2', company_no: 8 }] })
    expect(quiet.conversations).toBe(state.conversations)

    const { conversations, unreadTotal } = applyInboxSummary(state, {
      unread_total: 2,
      conversations: [
        { ...same, last_message_seq: 4, unread_count: 1, last_message_at: '2026-01-02' },
        { conversation_id: '9', guest: true, host_company: { slug: 'other', name: 'Other' }, last_message_at: '2026-01-03' },
      ],
    })
    expect(unreadTotal).toBe(2)
    expect(conversations).toMatchObject([
      { conversation_id: 'other:9', partial: true, my_role: 'guest', company_name: 'Other' },
      { conversation_id: 'acme:1', mode: 'secure', last_message_preview: 'b', unread_count: 1 },
    ])
  })
})

test('ten calls during a run lead to one more, also when the first fails', async () => {
  const flights = new SingleFlight()
  let runs = 0
  const task = async () => {
    runs += 1
    await Promise.resolve()
    if (runs === 1) throw new Error('first')
  }
  const first = flights.run('key', task)
  const others = Array.from({ length: 10 }, () => flights.run('key', task))
  await expect(first).rejects.toThrow('first')
  await Promise.all(others)
  expect([runs, flights.inFlight('key')]).toEqual([2, false])
})

test('a question is soon put again to a server that is away, and ever more rarely to one that says no', async () => {
  /** In seconds, after each of the answers. */
  const pausesAfter = async (...answers: Again[]) => {
    const pauses: number[] = []
    await new Promise<void>(done => {
      const question = async () => answers.shift() ?? (done(), 'never')
      askAgain(question, { ...systemClock, setTimeout: (run, ms) => (pauses.push(ms / 1000), run()) })
    })
    return pauses
  }
  const many = (answer: Again, length: number) => Array.from<Again>({ length }).fill(answer)
  expect(await pausesAfter(...many('soon', 4), ...many('later', 8), 'soon'))
    .toEqual([5, 10, 15, 15, 30, 60, 120, 240, 480, 900, 900, 900, 15])
  // A login that has run out is renewed in the next moment, or never.
  expect(await pausesAfter(...many(whenToAskAgain(new ZeltoHttpError(401, 'x')), 9)))
    .toEqual([5, 10, 20, 40, 80, 160, 320, 640, 900])
})

test('a few lanes work through a list once for each key, and answer in its order', async () => {
  let busy = 0
  let most = 0
  const work = async (item: number) => {
    most = Math.max(most, (busy += 1))
    await new Promise(resolve => setTimeout(resolve, item % 3))
    busy -= 1
    return item * 2
  }
  expect(await runWithConcurrency([5, 4, 5, 3, 2, 1], work, { concurrency: 2, key: item => item })).toEqual([10, 8, 6, 4, 2])
  expect(most).toBe(2)
})

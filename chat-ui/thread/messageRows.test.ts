import { expect, test } from 'vitest'
import type { ConversationRef, Message, PendingMessage } from '../../chat-core/api/types.ts'
import type { AttachmentItem } from '../../chat-core/attachments/items.ts'
import type { SecurityEvent } from '../../chat-core/secure/keyRing.ts'
import { createRowModel, eventsInTime, type MessageListRow, type RowSources } from './messageRows.ts'

const me = 'me@x.no'
const now = new Date('2026-03-30T12:00')

/** `5 kari 10:00` is message 5; a time may have a day in front of it. */
function message(text: string, more: Partial<Message> = {}): Message {
  const [seq = '', name = '', ...time] = text.split(' ')
  return {
    message_seq: Number(seq),
    conversation_id: 'a:1',
    sender_email: `${name}@x.no`,
    body: text,
    created_at: at(time),
    ...more,
  }
}
const at = (time: string[]) => (time.length > 1 ? time.join('T') : `2026-03-30T${time[0]}`)
const waiting = (time: string, conversationId: ConversationRef = 'a:1') =>
  ({ clientToken: time, conversationId, createdAt: at(time.split(' ')) }) as PendingMessage
const upload = (time: string) => ({ id: time, sentAt: at(time.split(' ')) }) as AttachmentItem
const event = (afterSeq: number): SecurityEvent =>
  ({ kind: 'new_device', email: 'kari@x.no', deviceId: 'd', deviceName: 'Mac', afterSeq, at: '2026-03-30T10:00' })

const none = {
  conversation: 'a:1', messages: [], pending: [], uploads: [], readTo: 0, unreadFrom: null, secure: false, events: [],
  now,
} satisfies RowSources

/** `^` stands before the first row of a run, `$` after the last one. */
const write = (row: MessageListRow) => {
  if (row.type === 'day') return `[${row.day}]`
  if (row.type !== 'message' && row.type !== 'upload') return row.type
  const name = row.type === 'upload' ? 'upload' : 'clientToken' in row.row ? 'pending' : String(row.row.message_seq)
  return `${row.leading ? '^' : ''}${name}${row.trailing ? '$' : ''}`
}
const rowsOf = (sources: Partial<RowSources>) =>
  createRowModel(me)({ ...none, ...sources }).map(write).join(' ')

test.each<[string, Partial<RowSources>, string]>([
  ['an empty secure thread', { secure: true }, 'system'],
  [
    'a pause of 121 seconds goes on, one of 122 doesn\'t',
    { messages: [message('1 kari 10:00:00'), message('2 kari 10:02:01'), message('3 kari 10:04:03')] },
    '[I dag] ^1 2$ ^3$',
  ],
  [
    'midnight ends a run',
    { messages: [message('1 kari 2026-03-29 23:59:50'), message('2 kari 00:00:10')] },
    '[I går] ^1$ [I dag] ^2$',
  ],
  [
    'the mark of unread messages stands before the first foreign one',
    { messages: [message('10 me 10:00'), message('11 me 10:01'), message('12 kari 10:01'), message('13 kari 10:02')],
      unreadFrom: 10 },
    '[I dag] ^10 11$ unread ^12 13$',
  ],
  [
    'what waits comes last, whatever its time',
    { messages: [message('1 me 10:00')], pending: [waiting('10:01'), waiting('10:02', 'a:2'), waiting('2026-03-29 09:00')] },
    '[I dag] ^1 pending$ [I går] ^pending$',
  ],
  [
    'files join my run without a look at the clock',
    { messages: [message('1 me 08:00')], uploads: [upload('11:00'), upload('2026-03-31 08:00')] },
    '[I dag] ^1 upload$ [I dag] ^upload$',
  ],
  ['files after a colleague', { messages: [message('1 kari 10:00')], uploads: [upload('10:00')] },
    '[I dag] ^1$ ^upload$'],
  [
    'changed keys stand where they happened',
    { secure: true, events: [event(7), event(0), event(9)], messages: [message('5 kari 10:00'), message('9 kari 10:01')] },
    'system system [I dag] ^5$ system ^9$ system',
  ],
  ['a message without a time', { messages: [message('1 kari 10:00'), message('2 kari x'), message('3 kari x')] },
    '[I dag] ^1$ [] ^2$ [] ^3$'],
])('%s', (_, sources, rows) => expect(rowsOf(sources)).toBe(rows))

const day = (number: number, seq = number) => message(`${seq} kari 2026-03-${number} 10:00`)
test.each<[string, string, boolean, Message[], number[]]>([
  ['after the messages of its time', '2026-03-12T11:00', true, [day(11), day(12), day(13)], [12]],
  ['further up, while that isn\'t loaded', '2026-03-10T11:00', true, [day(11), day(12)], []],
  ['nowhere, when the conversation is younger', '2026-03-10T11:00', false, [day(11), day(12)], []],
  ['above the first message that it was found out for', '2026-03-11T09:59', false, [day(11), day(12)], [0]],
  ['where it does, whatever the server says of a single time', '2026-03-12T11:00', true, [day(31, 11), day(12), day(13)], [12]],
  ['nowhere, before anything is written', '2026-03-12T11:00', false, [], []],
])('a device that was found out in another conversation stands %s', (_, at, hasMore, messages, places) =>
  expect(eventsInTime([{ ...event(99), at }], { messages, hasMore }).map(({ afterSeq }) => afterSeq)).toEqual(places))

test('rows that look as before stay the same objects', () => {
  const model = createRowModel(me)
  const messages = [message('1 kari 10:00'), message('2 me 10:05', { reply_to_seq: 1 }), message('3 me 10:06')]
  const before = model({ ...none, messages })
  const after = model({ ...none, messages: [...messages, message('4 me 10:07')], readTo: 2 })
  const kept = before.map((row, index) => row === after[index])
  // The second was read, and the third is no longer the last of its run.
  expect(kept).toEqual([true, true, false, false])

  const edited = [{ ...messages[0]!, body: 'Nytt' }, ...messages.slice(1)]
  const answer = model({ ...none, messages: edited }).find(row => row.key === 'm-2')
  expect(answer).toMatchObject({ quoted: { body: 'Nytt' } })
})

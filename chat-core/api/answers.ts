/** What an answer has to bring before anybody believes it: a gateway or a half-dead server says 200 to anything. */
import { isRecord, listOf, textOf } from '../values.ts'
import { ZeltoHttpError } from './client.ts'
import type { Conversation, Message, Wire } from './types.ts'

/** For an answer that lacks what it was asked for. It counts like any other failure of the server. */
export const emptyAnswer = (missing: string) => new ZeltoHttpError(500, `the server answered no ${missing}`)

/** The usable items of a list. Fails when the answer has no list; one that is empty is believed. */
export function listIn<Item>(answer: unknown, name: string, isUsable: (item: unknown) => item is Item): Item[] {
  const list = isRecord(answer) ? answer[name] : undefined
  if (!Array.isArray(list)) throw emptyAnswer(name)
  return list.filter(isUsable)
}

/** Some servers count, others name. Ids go back as they came; compared, and used as keys, they are texts (`String(id)`). */
export type Id = string | number
export const isId = (value: unknown): value is Id => (typeof value === 'string' && value !== '') || typeof value === 'number'

export const isConversation = (value: unknown): value is Wire<Conversation> =>
  isRecord(value) && typeof value.conversation_id === 'string' && value.conversation_id !== ''

export const isMessage = (value: unknown): value is Wire<Message> =>
  isRecord(value) && Number.isSafeInteger(value.message_seq) && typeof value.sender_email === 'string'

/** The row with what its type calls always there, also when the server, or the page's database, has left that out. */
export function fillConversation<Row extends Pick<Conversation, 'draft' | 'participants'>>(row: Row): Row {
  const { draft, participants } = row
  return {
    ...row,
    ...(draft && typeof draft.text !== 'string' && { draft: null }),
    ...(participants && { participants: recordsIn(participants).filter(one => typeof one.member_email === 'string') }),
  }
}

/** The same for a message. */
export function fillMessage<Stored extends Pick<Message, MessagePart>>(message: Stored): Stored {
  const { attachments, body, created_at, feedback, reactions } = message
  return {
    ...message,
    body: textOf(body),
    created_at: textOf(created_at),
    ...(attachments && { attachments: recordsIn(attachments) }),
    ...(feedback && { feedback: recordsIn(feedback) }),
    ...(reactions && { reactions: recordsIn(reactions) }),
  }
}
type MessagePart = 'attachments' | 'body' | 'created_at' | 'feedback' | 'reactions'

const recordsIn = <Item>(list: readonly Item[]) => listOf(list).filter(isRecord) as Item[]

/** Conversations and messages as things that people change; `optimisticChanges.ts` tells how. */
import type { ApiClient } from '../api/client.ts'
import type { Conversation, ConversationRef, Message } from '../api/types.ts'
import { newUuid } from '../uuid.ts'
import { createOptimisticChanges } from './optimisticChanges.ts'
import { changeRow, choicesIn, CHOOSING, findRow, upsertConversation, type Choices } from './rows.ts'
import type { GetChat, SetChat } from './world.ts'

/** By ref. A row that isn't in the list is `undefined`, and whoever makes it so takes it out. */
export const createRowChanges = (get: GetChat, set: SetChat) =>
  createOptimisticChanges<Conversation | undefined, ConversationRef>(get, {
    read: ref => findRow(get().conversations, ref),
    write: (ref, row) => set(({ conversations: rows }) => {
      if (!row) return { conversations: rows.filter(one => one.conversation_id !== ref) }
      return { conversations: findRow(rows, ref) ? changeRow(rows, ref, () => row) : upsertConversation(rows, row) }
    }),
  })

/**
 * What people choose in a conversation for themselves alone, on any of their devices. The rows have it; `choices` changes
 * with each choice that was made here, so that no answer from before undoes it.
 */
export function createChoices(get: GetChat, set: SetChat) {
  const rows = createRowChanges(get, set)
  const settled = (told: Choices) => ({ ...choicesIn(told), choices: newUuid() })
  return {
    /** Shows at once. `send` answers what then holds. Its failure takes the choice back, and is passed on. */
    choose: (ref: ConversationRef, chosen: Choices, send: (client: ApiClient) => Promise<Choices>): Promise<void> =>
      rows.make(ref, row => row && { ...row, ...chosen, choices: CHOOSING }, async client => {
        const told = settled({ ...chosen, ...(await send(client)) })
        return row => row && { ...row, ...told }
      }),
    /** Takes in what the server has answered elsewhere. */
    adopt: (ref: ConversationRef, told: Choices) =>
      set(({ conversations }) => ({ conversations: changeRow(conversations, ref, () => settled(told)) })),
  }
}

/** By `messageKey`. A message is there while its conversation is open and it has been loaded. */
export const createMessageChanges = (get: GetChat, set: SetChat) =>
  createOptimisticChanges<Message | undefined>(get, {
    read: key => get().thread?.messages.find(isMessage(get().thread!.conversationId, key)),
    write: (key, message) => set(({ thread }) => {
      if (!thread || !message) return {}
      const isIt = isMessage(thread.conversationId, key)
      return { thread: { ...thread, messages: thread.messages.map(one => (isIt(one) ? message : one)) } }
    }),
  })

export const messageKey = (ref: ConversationRef, seq: number) => `${ref}:${seq}`

const isMessage = (ref: ConversationRef, key: string) => ({ message_seq: seq }: Message) => messageKey(ref, seq) === key

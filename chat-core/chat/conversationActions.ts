import { createChatAppChannel } from '../api/chatApp.ts'
import { makeRef } from '../api/refs.ts'
import {
  addMembers,
  createConversation,
  deleteMyMembership,
  patchConversation,
  postPortalAction,
  removeMember,
  type ConversationChanges,
} from '../api/teamChat.ts'
import type { Conversation, ConversationRef, PostingPolicy } from '../api/types.ts'
import { sameAccount } from './accountChange.ts'
import { isPortalConversation, withHandling, type HandlingAction } from './handling.ts'
import { changeRow, findRow, upsertConversation } from './rows.ts'
import type { ChatStore } from './state.ts'

export type ConversationActions = ReturnType<typeof createConversationActions>

export type NewGroup = {
  company: string
  title: string
  members: readonly string[]
} & (
  /** The company's template decides the rest. */
  | { template: string }
  | { kind: 'group' | 'channel'; topic: string; posting_policy?: PostingPolicy }
)

/**
 * What people do with a whole conversation. The list shows it at once. The functions reject with the server's failure
 * after the list shows the former state again.
 */
export function createConversationActions(chat: ChatStore) {
  const get = chat.getState
  const change = (ref: ConversationRef, changes: (row: Conversation) => Partial<Conversation>) =>
    chat.setState(({ conversations }) => ({ conversations: changeRow(conversations, ref, changes) }))

  return {
    async createGroup(group: NewGroup): Promise<ConversationRef> {
      const isCurrent = sameAccount(get)
      const { company, members, title } = group
      const { client } = get()
      const { conversation } = 'template' in group
        ? await createChatAppChannel(client.forCompany(company), company, {
            template_key: group.template,
            title: title.trim(),
            member_emails: [...members],
          })
        : await createConversation(client.forCompany(company), {
            kind: group.kind,
            title: title.trim(),
            topic: group.topic.trim() || undefined,
            memberEmails: members,
            postingPolicy: group.posting_policy,
          })
      if (isCurrent()) await get().refreshConversations()
      return makeRef(company, conversation?.conversation_id ?? '')
    },

    async updateConversation(
      ref: ConversationRef,
      { title, topic, posting_policy }: Pick<ConversationChanges, 'title' | 'topic' | 'posting_policy'>,
    ): Promise<void> {
      const changes: ConversationChanges = {
        ...(typeof title === 'string' && { title: title.trim() }),
        ...(typeof topic === 'string' && { topic: topic.trim() }),
        ...(posting_policy && { posting_policy }),
      }
      if (Object.keys(changes).length === 0) return
      const isCurrent = sameAccount(get)
      const before = findRow(get().conversations, ref)
      const shown: Partial<Conversation> = {
        ...changes,
        ...(changes.title !== undefined && { display_title: changes.title }),
        ...(changes.topic !== undefined && { topic: changes.topic || null }),
      }
      change(ref, () => shown)
      try {
        await patchConversation(get().client, ref, changes)
      } catch (error) {
        const fields = Object.keys(shown) as (keyof Conversation)[]
        if (before && isCurrent()) change(ref, () => Object.fromEntries(fields.map(field => [field, before[field]])))
        throw error
      } finally {
        if (isCurrent()) await get().refreshConversations()
      }
    },

    async leaveConversation(ref: ConversationRef): Promise<void> {
      const isCurrent = sameAccount(get)
      const { activeId, client, cancelDraftSave, closeConversation } = get()
      cancelDraftSave(ref)
      const row = findRow(get().conversations, ref)
      if (activeId === ref) closeConversation()
      chat.setState(state => ({ conversations: state.conversations.filter(one => one.conversation_id !== ref) }))
      try {
        await deleteMyMembership(client, ref)
      } catch (error) {
        if (row && isCurrent() && !findRow(get().conversations, ref)) {
          chat.setState(({ conversations }) => ({ conversations: upsertConversation(conversations, row) }))
        }
        throw error
      }
      if (isCurrent()) await get().refreshConversations()
    },

    async addMembers(ref: ConversationRef, emails: readonly string[]): Promise<void> {
      const isCurrent = sameAccount(get)
      await addMembers(get().client, ref, emails)
      if (isCurrent()) await get().refreshConversationRow(ref)
    },

    async removeMember(ref: ConversationRef, email: string): Promise<void> {
      const isCurrent = sameAccount(get)
      await removeMember(get().client, ref, email)
      if (isCurrent()) await get().refreshConversationRow(ref)
    },

    /** Takes a customer's conversation over from the assistant, or gives it back. Never rejects. */
    async setConversationHandling(ref: ConversationRef, action: HandlingAction): Promise<void> {
      const { client, me } = get()
      const isCurrent = sameAccount(get)
      const handler = action === 'take_over' ? me : null
      change(ref, row => (isPortalConversation(row) ? withHandling(row, handler, 'Du') : row))
      try {
        const { conversation } = await postPortalAction(client, ref, action)
        const { handled_by = null, handled_by_name = null } = conversation ?? {}
        if (isCurrent()) change(ref, row => withHandling(row, handled_by, handled_by_name))
      } catch {
        // The list that follows shows who answers now.
      }
      if (isCurrent()) await get().refreshConversations()
    },
  }
}

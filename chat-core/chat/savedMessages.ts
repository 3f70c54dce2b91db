import { makeRef, parseRef } from '../api/refs.ts'
import { createConversation, sendMessage } from '../api/teamChat.ts'
import type { Conversation, ConversationRef, Message } from '../api/types.ts'
import { textToCopy } from '../text/markup.ts'
import { displayNameFromEmail } from '../text/names.ts'
import { newUuid } from '../uuid.ts'
import { sameAccount } from './accountChange.ts'
import { messageKey } from './changes.ts'
import type { MessageActions } from './messageActions.ts'
import { DIRECT } from './rows.ts'
import type { ChatStore } from './state.ts'

export type SavedMessages = {
  /**
   * Rejects with the server's failure when the group is missing and can't be made. It opens if the person still waits for
   * it by then.
   */
  openSavedMessages(isWanted?: () => boolean): Promise<void>
  /** Answers the group's ref, or null when nothing was saved and a notice tells why. Rejects when the copy fails. */
  saveMessageToSaved(message: Message, conversation: Conversation): Promise<ConversationRef | null>
}

type World = { messageActions: Pick<MessageActions, 'refuseSecureExport' | 'forwardToConversation'> }

const TITLE = 'Lagrede meldinger'

/** What a person keeps for themselves: a group with nobody else in it. */
export function createSavedMessages(chat: ChatStore, { messageActions }: World): SavedMessages {
  const get = chat.getState
  /** Two quick presses must not make two groups. */
  let making: { adoption: number; group: Promise<ConversationRef> } | null = null
  /** By copy: the server knows one whose answer got lost by its token. */
  const tokens = new Map<string, string>()

  async function ensureSavedMessages(): Promise<ConversationRef> {
    const { adoption, conversations, me } = get()
    const group = findSavedMessagesGroup(conversations, me)
    if (group) return group.conversation_id
    if (making?.adoption !== adoption) {
      const made = { adoption, group: makeGroup().finally(() => {
        if (making === made) making = null
      }) }
      making = made
    }
    return making!.group
  }

  async function makeGroup(): Promise<ConversationRef> {
    const isCurrent = sameAccount(get)
    const client = get().client.forCompany(DIRECT)
    const { conversation } = await createConversation(client, { kind: 'group', memberEmails: [], title: TITLE })
    const ref = makeRef(DIRECT, conversation?.conversation_id ?? '')
    if (isCurrent()) await get().refreshConversations()
    return ref
  }

  return {
    async openSavedMessages(isWanted = () => true) {
      const isCurrent = sameAccount(get)
      const ref = await ensureSavedMessages()
      if (isCurrent() && isWanted()) await get().openConversation(ref)
    },

    async saveMessageToSaved(message, conversation) {
      if (messageActions.refuseSecureExport(message, conversation)) return null
      const isCurrent = sameAccount(get)
      const { client } = get()
      const target = await ensureSavedMessages()
      if (!isCurrent()) return null
      const isDirect = parseRef(conversation.conversation_id).company === DIRECT
      const source = { ...message, conversation_id: conversation.conversation_id }
      if (isDirect && (await messageActions.forwardToConversation(source, target))) return target
      // Messages can't be forwarded from one company to another, so a copy goes.
      const body = copyOf(message, conversation)
      const key = [target, messageKey(source.conversation_id, source.message_seq), body].join(' ')
      const clientToken = tokens.get(key) ?? newUuid()
      tokens.set(key, clientToken)
      await sendMessage(client, target, { body, clientToken })
      tokens.delete(key)
      if (isCurrent()) await get().refreshConversations()
      return target
    },
  }
}

export const findSavedMessagesGroup = (rows: readonly Conversation[], me: string): Conversation | null =>
  rows.find(row => isSavedMessages(row, me)) ?? null

export function isSavedMessages({ conversation_id, kind, participants = [] }: Conversation, me: string): boolean {
  if (kind !== 'group' || parseRef(conversation_id).company !== DIRECT) return false
  const present = participants.filter(member => !member.left_at)
  return present.length === 1 && present[0]!.member_email === me
}

function copyOf(message: Message, conversation: Conversation): string {
  const title = conversation.display_title || conversation.title || 'samtale'
  const files = (message.attachments ?? []).map(({ name }) => `📎 ${name ?? 'Fil'}`).join(', ')
  return [
    `📌 Fra «${title}» · ${displayNameFromEmail(message.sender_email)}`,
    textToCopy(message.body),
    files && `(vedlegg ble ikke med: ${files})`,
  ].filter(Boolean).join('\n')
}

import { accountId } from '../../../common/account.ts'
import { createTransport } from '../../../workspace-server/testing/transport.ts'
import type { Workspace } from '../../../workspace-server/workspace.ts'
import { ApiClient } from '../../api/client.ts'
import { createConversation, getConversation, listMessages, removeMessage, sendMessage } from '../../api/teamChat.ts'
import type { Conversation, ConversationRef, Message } from '../../api/types.ts'
import { sessionOf } from '../../chat/testing/client.ts'
import { systemClock, type Clock } from '../../clock.ts'
import { memoryKeyStorage, type KeyStorage } from '../keyFile.ts'
import { createSecureStore } from '../store.ts'

export type Device = Awaited<ReturnType<typeof openDevice>>

/** One device of somebody in the workspace. Given an older one's storage it is that one, after a restart. */
export async function openDevice(
  workspace: Workspace,
  me: string,
  {
    storage = memoryKeyStorage(),
    clock = systemClock,
    published = true,
  }: { storage?: KeyStorage; clock?: Clock; published?: boolean } = {},
) {
  const client = new ApiClient(createTransport(workspace, me))
  client.setSession(sessionOf(me))
  const account = accountId(client)
  const store = createSecureStore({ clock })
  const { attach, publish, engine } = store.getState()
  await attach(storage, { accountId: account, deviceName: 'Mac · Zelto Chat', platform: 'macos' })
  if (published) await publish(client)
  const secure = () => engine.forAccount(account)

  return {
    me,
    client,
    account,
    storage,
    store,
    secure,
    /** Encrypts a text for everybody in the conversation and posts it. */
    async say(ref: ConversationRef, text: string): Promise<Message> {
      const conversation = await rowOf(client, ref)
      const { message } = await sendMessage(client, ref, await secure().encryptForConversation(client, conversation, text))
      if (!message) throw new Error('The workspace answered no message')
      secure().recordOwn(ref, message.message_seq, { text, sender: me, at: message.created_at })
      return { ...message, conversation_id: ref }
    },
    /** The texts of the newest page, or of the one before a message; null for what this device can't read. */
    async read(ref: ConversationRef, beforeSeq?: number): Promise<(string | null)[]> {
      const { messages = [] } = await listMessages(client, ref, { beforeSeq })
      const rows = messages.map(message => ({ ...message, conversation_id: ref }))
      return secure().decryptMessages(ref, rows).map(message => (message.unreadable ? null : message.body))
    },
    remove: (ref: ConversationRef, seq: number) => removeMessage(client, ref, seq),
  }
}

/** A secure conversation between these people; answers its ref. */
export async function secureConversation(device: Pick<Device, 'client'>, ...memberEmails: string[]): Promise<ConversationRef> {
  const client = device.client.forCompany('solbakken')
  const kind = memberEmails.length > 1 ? 'group' : 'direct'
  const { conversation } = await createConversation(client, { kind, memberEmails, title: 'Lønn', mode: 'secure' })
  if (!conversation) throw new Error('The workspace answered no conversation')
  return `solbakken:${conversation.conversation_id}`
}

/** The full row, named as the chat store names it. */
export async function rowOf(client: ApiClient, ref: ConversationRef): Promise<Conversation> {
  const { conversation } = await getConversation(client, ref)
  if (!conversation) throw new Error('The workspace answered no conversation')
  return { ...conversation, conversation_id: ref }
}

/*
 * Builds the operations on a whole conversation for one chat store. Changes to a listed row go
 * through the shared `rows`, which takes the row to show at once and the request that makes it
 * true; group creation and leaving also pass through helpers from `sendOnce.ts` that outlive a
 * single call. An action takes its `isCurrent` check before the first await and consults it before
 * it touches the store again, so a late answer starts no refresh once that check fails.
 */
import { emptyAnswer, isConversation, listIn } from '../api/answers.ts'
import { createChatAppChannel } from '../api/chatApp.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { makeRef } from '../api/refs.ts'
import {
  addMembers,
  createConversation,
  deleteMyMembership,
  getConversation,
  listConversations,
  patchConversation,
  postPortalAction,
  removeMember,
  type ConversationChanges,
} from '../api/teamChat.ts'
import type { Conversation, ConversationRef, PostingPolicy, Wire } from '../api/types.ts'
import { createRemoval, createSendOnce, newIn } from '../sendOnce.ts'
import { sameAccount } from './accountChange.ts'
import { createRowChanges } from './changes.ts'
import { isPortalConversation, withHandling, type HandlingAction } from './handling.ts'
import type { ChatStore } from './state.ts'

/**
 * `createGroup` tells the two forms apart with `'template' in group`. A group without a template
 * must therefore lack that key altogether: `template: undefined` would still take the template
 * path.
 */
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
 * Turns the server's conversation into a full set of editable fields for a patch. Spreading a
 * falsy value adds no key, so a plain group with no title and a null topic gives just `{ topic: ''
 * }`.
 */
const detailsOf = ({ kind, posting_policy, title, topic }: Wire<Conversation>): ConversationChanges => ({
  // Only channels have a rule for who may write, and none without a name can be saved.
  ...(title && { title }),
  topic: topic ?? '',
  ...(kind === 'channel' && posting_policy && { posting_policy }),
})

const refOf = ({ conversation_id: ref }: Conversation) => ref

/**
 * What people do with a whole conversation. The list shows it at once. The functions reject with the server's failure
 * after the list shows the former state again.
 */
export function createConversationActions(chat: ChatStore) {
  const get = chat.getState
  const rows = createRowChanges(get, chat.setState)
  // Everybody in it would see a second one.
  const sendGroupOnce = createSendOnce<NewGroup & { me: string }, readonly ConversationRef[], ConversationRef>()

  // A 404 passes this test unless its code is `conversation_moved`: then the conversation exists
  // at another place, and the membership can't be taken for gone.
  const leaveOnce = createRemoval(error =>
    error instanceof ZeltoHttpError && error.status === 404 && error.code !== 'conversation_moved')

  return {
    async createGroup(group: NewGroup): Promise<ConversationRef> {
      const isCurrent = sameAccount(get)
      const { company, members, title } = group
      const { client, conversations: known, me } = get()
      // Nothing leaves before `send` calls this. A topic of blanks goes out as undefined.
      const create = () => 'template' in group
        ? createChatAppChannel(client.forCompany(company), company, {
            template_key: group.template,
            title: title.trim(),
            member_emails: [...members],
          })
        : createConversation(client.forCompany(company), {
            kind: group.kind,
            title: title.trim(),
            topic: group.topic.trim() || undefined,
            memberEmails: members,
            postingPolicy: group.posting_policy,
          })
      // The list of the page would keep quiet about a failure, and the group be made again.
      const list = async () => listIn(await listConversations(client.forCompany(company)), 'conversations', isConversation)
      const rowRef = (row: Wire<Conversation>) => makeRef(company, row.conversation_id)
      const ref = await sendGroupOnce({
        work: { ...group, me },
        // Notes which conversations existed before sending. An empty list in the store may just
        // not be loaded yet, so then the server is asked; otherwise an older group with the same
        // title could pass for the new one.
        note: async () => (known.length > 0 ? known.map(refOf) : (await list()).map(rowRef)),
        send: async () => makeRef(company, (await create()).conversation?.conversation_id ?? ''),
        // Looks for the group among rows that `before` lacks. The title is trimmed here because
        // `create` sent it trimmed: ' Budsjett ' is found as 'Budsjett'.
        async find({ before }) {
          const mine = newIn(await list(), before, rowRef).find(row => row.title === title.trim())
          return mine && rowRef(mine)
        },
      })
      if (isCurrent()) await get().refreshConversations()
      return ref
    },

    /** Changes what is given. The rest goes along as it is by now: another owner may have changed it since it was shown. */
    async updateConversation(
      ref: ConversationRef,
      { title, topic, posting_policy }: Pick<ConversationChanges, 'title' | 'topic' | 'posting_policy'>,
    ): Promise<void> {
      // The `typeof` tests let an empty string through, so a topic of blanks becomes '' and clears
      // the old one, while a field that is left out stays out.
      const changes: ConversationChanges = {
        ...(typeof title === 'string' && { title: title.trim() }),
        ...(typeof topic === 'string' && { topic: topic.trim() }),
        ...(posting_policy && { posting_policy }),
      }
      if (Object.keys(changes).length === 0) return
      const isCurrent = sameAccount(get)
      // The row's own form of the changes: the displayed title has to follow the title, and an
      // empty topic is null there although the patch sends ''.
      const shown: Partial<Conversation> = {
        ...changes,
        ...(changes.title !== undefined && { display_title: changes.title }),
        ...(changes.topic !== undefined && { topic: changes.topic || null }),
      }
      try {
        await rows.make(ref, row => row && { ...row, ...shown }, async client => {
          const { conversation } = await getConversation(client, ref)
          if (!conversation) throw emptyAnswer('conversation')
          // The order of the spreads matters: given values win over fetched ones. With a new title
          // alone, the patch carries that title and the topic the server holds now.
          await patchConversation(client, ref, { ...detailsOf(conversation), ...changes })
        })
      } finally {
        // Runs after a failure too, so the list catches up with the server before the rejection
        // goes on.
        if (isCurrent()) await get().refreshConversations()
      }
    },

    async leaveConversation(ref: ConversationRef): Promise<void> {
      const isCurrent = sameAccount(get)
      const { activeId, closeConversation } = get()
      if (activeId === ref) closeConversation()
      // Giving undefined for the row takes it out of the list. `void` drops the answer, so no
      // function over the row comes back as it does in `setConversationHandling`.
      await rows.make(ref, () => undefined, async client => void (await leaveOnce(ref, () => deleteMyMembership(client, ref))))
      if (!isCurrent()) return
      // Reached only when leaving succeeded; after a failure the draft is still there.
      get().dropDraft(ref)
      await get().refreshConversations()
    },

    async addMembers(ref: ConversationRef, emails: readonly string[]): Promise<void> {
      const isCurrent = sameAccount(get)
      // This calls the imported function, not the method around it: a method's name is not in
      // scope inside its body.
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
      const { me } = get()
      const isCurrent = sameAccount(get)
      const handledBy = (handler: string | null, name: string | null) => (row: Conversation | undefined) =>
        row && (isPortalConversation(row) ? withHandling(row, handler, name) : row)
      // Shows the expected handler first, then returns a function that puts in the one the server
      // answered with. Rows that are no portal conversation pass through unchanged.
      await rows.make(ref, handledBy(action === 'take_over' ? me : null, 'Du'), async client => {
        const { conversation } = await postPortalAction(client, ref, action)
        return handledBy(conversation?.handled_by ?? null, conversation?.handled_by_name ?? null)
      }).catch(() => undefined)
      // Either way the list shows who answers now.
      if (isCurrent()) await get().refreshConversations()
    },
  }
}

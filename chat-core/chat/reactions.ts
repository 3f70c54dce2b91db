/*
 * Lets a person react to messages in the open thread and rate the assistant's answers. Both
 * actions look the message up, then hand a function that alters the shown message and one that
 * sends the request to a shared step, which refreshes the thread afterwards. The functions that
 * alter a message return a new one and leave the one in the state untouched.
 */
import { ASSISTANT_EMAIL } from '../../common/settings.ts'
import type { ApiClient } from '../api/client.ts'
import { deleteFeedback, postReaction, putFeedback } from '../api/teamChat.ts'
import type { ConversationRef, Feedback, Message, Reaction } from '../api/types.ts'
import { sameAccount } from './accountChange.ts'
import { createMessageChanges, messageKey } from './changes.ts'
import type { ChatStore } from './state.ts'

/** What people answer a message with, short of writing. It shows at once, and a failure just takes it back. */
export function createReactions(chat: ChatStore) {
  const messages = createMessageChanges(chat.getState, chat.setState)

  async function change(
    seq: number,
    show: (message: Message) => Message,
    send: (client: ApiClient, ref: ConversationRef) => Promise<unknown>,
  ): Promise<void> {
    // Read before the first await, so the request goes to the conversation that was open at the
    // press, even if another opens meanwhile.
    const { activeId: ref, refreshThread } = chat.getState()
    if (!ref) return
    const isCurrent = sameAccount(chat.getState)
    // The failure is swallowed here, so callers never see a rejection from the request, and the
    // refresh below follows a failed change too.
    await messages
      .make(messageKey(ref, seq), message => message && show(message), async client => void (await send(client, ref)))
      .catch(() => undefined)
    if (isCurrent()) await refreshThread()
  }

  return {
    /** Adds my reaction to a message of the open thread, or takes it back. */
    async toggleReaction(seq: number, emoji: string): Promise<void> {
      const { me } = chat.getState()
      const message = messageOf(chat, seq)
      if (!message) return
      // Settled once at the press, so that what is shown and what is sent ask for the same state
      // instead of each flipping it.
      const on = !hasReacted(message, emoji, me)
      await change(
        seq,
        shown => withReactionToggled(shown, emoji, me, on),
        (client, ref) => postReaction(client, ref, seq, emoji, on),
      )
    },

    /** Tells what I think of the assistant's answer; null takes it back. */
    async rateAssistantReply(seq: number, score: 1 | -1 | null, comment?: string): Promise<void> {
      const { me } = chat.getState()
      const message = messageOf(chat, seq)
      if (!message || !isAssistantMessage(message)) return
      // A blank comment counts as none. When the score is null the text isn't sent at all.
      const text = comment?.trim() || null
      await change(
        seq,
        shown => withFeedback(shown, me, score, text),
        (client, ref) => (score === null
          ? deleteFeedback(client, ref, seq)
          : putFeedback(client, ref, seq, { score, comment: text })),
      )
    },
  }
}

const messageOf = (chat: ChatStore, seq: number) =>
  chat.getState().thread?.messages.find(message => message.message_seq === seq)

/**
 * An empty `members` still wins; `reacted_by` counts only where `members` is missing.
 */
export const reactionMembers = ({ members, reacted_by }: Reaction): string[] => members ?? reacted_by ?? []

export const hasReacted = ({ reactions = [] }: Message, emoji: string, member: string) =>
  reactions.some(reaction => reaction.emoji === emoji && reactionMembers(reaction).includes(member))

export function withReactionToggled(message: Message, emoji: string, me: string, on: boolean): Message {
  // Copies, because the count and members of one entry are assigned below and the message in the
  // state must not change.
  const reactions = (message.reactions ?? []).map(reaction => ({ ...reaction, members: reactionMembers(reaction) }))
  const own = reactions.find(reaction => reaction.emoji === emoji)
  if (!own) return on ? { ...message, reactions: [...reactions, { emoji, count: 1, members: [me] }] } : message
  // Already as wanted: the same message comes back, and nobody is counted twice.
  if (own.members.includes(me) === on) return message
  // Where the count is missing, the number of members stands in. Taking mine back from a count of
  // 2 leaves 1; from 1 it leaves 0, and the filter below drops the reaction.
  own.count = Math.max(0, (own.count ?? own.members.length) + (on ? 1 : -1))
  own.members = on ? [...own.members, me] : own.members.filter(member => member !== me)
  return { ...message, reactions: reactions.filter(({ count, members }) => (count ?? members.length) > 0) }
}

/**
 * Only the sender is lowercased, so the constant must be in lower case to match.
 */
export const isAssistantMessage = ({ sender_email }: Pick<Message, 'sender_email'>) =>
  sender_email.toLowerCase() === ASSISTANT_EMAIL

export const myFeedbackOf = ({ feedback = [] }: Message, me: string): Feedback | null =>
  feedback.find(isFeedbackOf(me)) ?? null

export function withFeedback(message: Message, me: string, score: 1 | -1 | null, comment: string | null): Message {
  const others = (message.feedback ?? []).filter(entry => !isFeedbackOf(me)(entry))
  const own = score === null ? [] : [{ member_email: me, score, comment: comment?.trim() || null }]
  return { ...message, feedback: [...others, ...own] }
}

const isFeedbackOf = (me: string) => (entry: Feedback) => entry.member_email.toLowerCase() === me.toLowerCase()

/** A message, or a card in it, becomes a task: something with a name and a date on it. */
import { isUnanswered } from '../api/client.ts'
import { buildConversationLink, parseRef } from '../api/refs.ts'
import { createFollowUpTask, taskLinkFor } from '../api/tasks.ts'
import type { Conversation, Message } from '../api/types.ts'
import type { TaskAction } from '../cards/actions.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { cutText } from '../text/cutting.ts'
import { quotedText } from '../text/markup.ts'
import { displayNameFromEmail } from '../text/names.ts'

/** What a card knows of the task that its button makes. */
export type TaskSeed = Partial<Omit<TaskAction, 'kind' | 'title' | 'style'>>

/** `assignee` and `dueDate` are empty when nobody and no day was chosen. */
export type TaskChoices = { title: string; assignee: string; dueDate: string }

const MOST_OF_TITLE = 120

export type BegunTask = ReturnType<typeof beginTask>

/** What is begun here ends with the account and in the conversation that are open now. */
export function beginTask(chat: ChatStore, message: Message, conversation: Conversation, seed: TaskSeed = {}) {
  const { client } = chat.getState()
  const isSameAccount = sameAccount(chat.getState)
  const { company } = parseRef(message.conversation_id)
  return {
    title: firstTitle(message, seed),

    /** Answers the task's address. Rejects with a text for the person. */
    async create({ title, assignee, dueDate }: TaskChoices): Promise<string> {
      if (!isSameAccount()) throw new Error('Kontoen er endret. Lukk og åpne oppgaven på nytt.')
      const task = {
        company,
        title,
        assignee_email: assignee || undefined,
        due_date: dueDate || undefined,
        description: describe(message, conversation, seed, client.baseUrl),
        entity_type: seed.entityType,
        entity_pk: seed.entityPk,
        entity_label: seed.entityLabel,
        source: seed.source,
      }
      try {
        return taskLinkFor(client.baseUrl, company, await createFollowUpTask(client, task))
      } catch (failure) {
        // The server may have made it all the same.
        throw isUnanswered(failure) ? new Error(noAnswerText, { cause: failure }) : failure
      }
    },

    /** Whether the link would still reach the conversation that the message stands in. */
    canShare: () => isSameAccount() && chat.getState().activeId === message.conversation_id,
  }
}

const noAnswerText = 'Fikk ikke svar fra serveren. Oppgaven kan være opprettet likevel, så sjekk oppgavene før du prøver igjen.'

/** One line, without addresses. */
function firstTitle({ body }: Message, { taskTitle }: TaskSeed): string {
  const text = taskTitle || quotedText(body).replaceAll(/(?<!\S)https?:\/\/\S+/g, '')
  return cutText(text.replaceAll(/\s+/g, ' ').trim(), MOST_OF_TITLE)
}

function describe(message: Message, conversation: Conversation, { description }: TaskSeed, baseUrl: string): string {
  return [
    ...(description ? [description, ''] : []),
    `Fra ${conversation.display_title || conversation.title || 'samtale'}`,
    buildConversationLink(baseUrl, message.conversation_id, message.message_seq),
    `${displayNameFromEmail(message.sender_email)}:`,
    message.body,
  ].join('\n')
}

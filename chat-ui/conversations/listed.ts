import type { Conversation } from '../../chat-core/api/types.ts'
import type { Stores } from '../stores.tsx'
import { sortConversations } from './titles.ts'

/** The rows that the conversation list shows now, in its order. The frame's shortcuts walk them. */
export function listedConversations({ chat, shell }: Pick<Stores, 'chat' | 'shell'>): Conversation[] {
  const { companyFilter, filter } = shell.getState()
  return sortConversations(chat.getState().conversations).filter(row =>
    (!companyFilter || row.company_slug === companyFilter) && (filter !== 'portal' || row.kind === 'portal'))
}

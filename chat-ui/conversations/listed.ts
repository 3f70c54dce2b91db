/*
 * Decides which conversations the list shows and in what order. Rows come from the chat state, the
 * company, filter and query from the shell, and the unread marks from the flags; they are filtered
 * first and sorted after. The filtering itself reads no store, so it can be run on plain values.
 */
import type { Conversation, ConversationRef } from '../../chat-core/api/types.ts'
import { isPortalConversation } from '../../chat-core/chat/handling.ts'
import { hasUnreadMention } from '../../chat-core/chat/mentions.ts'
import type { Thread } from '../../chat-core/chat/state.ts'
import { sortConversations } from '../../chat-core/chat/titles.ts'
import { isUnreadOrFlagged } from '../../chat-core/profile/chatFlags.ts'
import type { RowFilter } from '../../chat-core/shell/shell.ts'
import { foldCase } from '../../chat-core/text/fold.ts'
import type { Stores } from '../stores.tsx'

/** The rows that the conversation list shows now, in its order. The frame's shortcuts walk them. */
export function listedConversations({ chat, chatFlags, shell }: Pick<Stores, 'chat' | 'chatFlags' | 'shell'>) {
  // Reads the stores as they are at this moment and subscribes to nothing, so a caller must ask
  // again after a change.
  const { conversations, me, thread } = chat.getState()
  const { companyFilter, filter, query } = shell.getState()
  const markedUnread = chatFlags.getState().flags.unread
  return sortConversations(filterConversations(conversations, { companyFilter, filter, markedUnread, query, me, thread }))
}

export type ListFilter = {
  /** '' for all. */
  companyFilter: string
  filter: RowFilter
  query: string
  me: string
  markedUnread: readonly ConversationRef[]
  /** The open one, which knows better than its row what mentions me. */
  thread?: Thread | null
}

export function filterConversations(
  conversations: readonly Conversation[],
  { companyFilter, filter, query, me, markedUnread, thread }: ListFilter,
): Conversation[] {
  // The record is keyed by every RowFilter, so a new filter won't compile until it has a test
  // here.
  const admits: Readonly<Record<RowFilter, (row: Conversation) => boolean>> = {
    all: () => true,
    unread: row => isUnreadOrFlagged(row, markedUnread),
    mentions: row => hasUnreadMention(row, me, thread),
    pinned: row => row.pinned === true,
    portal: isPortalConversation,
  }
  // Folded once for all rows. A query of only spaces becomes '' and switches the text test off; '
  // ØST' loses its space and finds 'Åse Østby'.
  const wanted = foldCase(query.trim())
  return conversations.filter(row =>
    (!companyFilter || row.company_slug === companyFilter) && admits[filter](row) && (!wanted || contains(row, wanted)))
}

/**
 * Expects `wanted` to be folded already. Each field is searched on its own, so a query that runs
 * from the title into the company name finds nothing, and missing fields are passed over.
 */
const contains = (row: Conversation, wanted: string) =>
  [row.display_title, row.title, row.last_message_preview, row.company_name].some(text =>
    text && foldCase(text).includes(wanted))

/** What stands in place of rows when there are none. */
export const emptyTexts: Readonly<Record<RowFilter, { title: string; message: string }>> = {
  all: { title: 'Start en samtale', message: 'Trykk på den oransje blyanten for å finne en kollega.' },
  unread: { title: 'Du er helt oppdatert', message: 'Her vises samtaler med uleste meldinger.' },
  mentions: {
    title: 'Ingen har nevnt deg',
    message: 'Samtaler med uleste meldinger som nevner deg med @ vises her.',
  },
  pinned: { title: 'Ingen festede samtaler', message: 'Hold inne en samtale for å feste den øverst.' },
  portal: {
    title: 'Ingen kundesamtaler ennå',
    message: 'Samtaler kundene har med Nuvra i Marivent-portalen dukker opp her.',
  },
}

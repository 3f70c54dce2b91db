/*
 * Checks which rows each mix of filter, query and company lets through. A row is known by the
 * letter after the colon in its id, so an expected 'bc' fixes the order as well as the choice.
 */
import { expect, test } from 'vitest'
import type { Conversation } from '../../chat-core/api/types.ts'
import type { Thread } from '../../chat-core/chat/state.ts'
import { filterConversations, type ListFilter } from './listed.ts'

const me = 'ingrid@x.no'
/**
 * Row a's title is stored decomposed, while 'åse' is asked for in both forms, so both sides must
 * fold alike. Rows c and d both mention me in the preview, but the zero count on d keeps it out of
 * 'mentions'.
 */
const rows: Conversation[] = [
  { conversation_id: 'direct:a', company_slug: 'direct', display_title: 'Åse Østby'.normalize('NFD') },
  { conversation_id: 'x:b', company_slug: 'x', company_name: 'Solbakken', title: 'Drift', unread_count: 2, pinned: true },
  { conversation_id: 'x:c', company_slug: 'x', kind: 'portal', unread_count: 1, last_message_preview: `Hei @${me}` },
  { conversation_id: 'x:d', company_slug: 'x', unread_count: 1, mentioned_unread: 0, last_message_preview: `@${me}` },
]
/**
 * Row b has no preview, so only this message can show that it mentions me: with the thread, 'c'
 * becomes 'bc'.
 */
const thread = {
  conversationId: 'x:b',
  messages: [{ message_seq: 5, sender_email: 'jonas@x.no', body: `@${me}, ser du på dette?`, created_at: '' }],
} as unknown as Thread

test.each<[Partial<ListFilter>, string]>([
  [{}, 'abcd'],
  [{ query: '  ' }, 'abcd'],
  [{ query: ' ØST' }, 'a'],
  [{ query: 'åse' }, 'a'],
  [{ query: 'åse'.normalize('NFD') }, 'a'],
  [{ query: 'solb' }, 'b'],
  [{ companyFilter: 'direct' }, 'a'],
  [{ filter: 'pinned' }, 'b'],
  [{ filter: 'portal' }, 'c'],
  [{ filter: 'unread', markedUnread: ['direct:a'] }, 'abcd'],
  [{ filter: 'unread', companyFilter: 'direct' }, ''],
  [{ filter: 'mentions' }, 'c'],
  [{ filter: 'mentions', thread }, 'bc'],
])('%j shows %s', (wanted, shown) => {
  const all: ListFilter = { companyFilter: '', filter: 'all', query: '', me, markedUnread: [] }
  const refs = filterConversations(rows, { ...all, ...wanted }).map(row => row.conversation_id.split(':')[1])
  expect(refs.join('')).toBe(shown)
})

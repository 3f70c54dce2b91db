/*
 * Joins the shell's filter state with the chat's conversations and draws the header, the filtered
 * list and, while the search is open, its results at the foot of that list. One input ref is made
 * here and given both to the header, which puts it on the search field, and to the results, which
 * pass it to their list cursor. Pressing a row opens the conversation, while its menu is asked for
 * through the shell.
 */
import { useCallback, useMemo, useRef } from 'react'
import { useStore } from 'zustand'
import type { Conversation } from '../../chat-core/api/types.ts'
import { splitWidth, Text, useKeys, useWindowSize, type Point } from '../kit/index.ts'
import { useChat, useShell, useStores } from '../stores.tsx'
import { ConversationList } from './ConversationList.tsx'
import styles from './ConversationPane.module.css'
import { GlobalSearchResults } from './GlobalSearchResults.tsx'
import { emptyTexts, filterConversations } from './listed.ts'
import { ListHeader } from './ListHeader.tsx'

/** The list of conversations with what stands above and below it: filters, search and its results. */
export function ConversationPane() {
  const { chat, shell } = useStores()
  const { width } = useWindowSize()
  const inColumn = width >= splitWidth
  const conversations = useFiltered()
  const filter = useShell(state => state.filter)
  const isSearching = useShell(state => state.searchOpen)
  // Used as the key of the search results, so a new value mounts them afresh and drops whatever
  // state they held.
  const adoption = useChat(state => state.adoption)
  const field = useRef<HTMLInputElement>(null)
  useKeys({ Escape: () => shell.getState().closeSearch() }, { active: isSearching })

  // Both handlers depend on a store object alone and keep their identity from one drawing to the
  // next, as the memoized rows need.
  const open = useCallback((row: Conversation) => void chat.getState().openConversation(row.conversation_id), [chat])
  const openMenu = useCallback((row: Conversation, anchor: Point) => {
    shell.getState().show({ kind: 'conversationMenu', conversation: row.conversation_id, anchor })
  }, [shell])
  // These words are held back while the search is open, since its results may stand below a list
  // without rows.
  const { title, message } = emptyTexts[filter]
  return (
    <>
      <ListHeader inColumn={inColumn} field={field} />
      <ConversationList
        conversations={conversations}
        inColumn={inColumn}
        onOpen={open}
        onMenu={openMenu}
        empty={!isSearching && (
          <div className={styles.empty}>
            <Text as="h2" className={styles.emptyTitle}>{title}</Text>
            <Text as="p" tone="muted">{message}</Text>
          </div>
        )}
        footer={isSearching && <GlobalSearchResults key={adoption} field={field} />}
      />
    </>
  )
}

function useFiltered(): Conversation[] {
  const { chatFlags } = useStores()
  const conversations = useChat(state => state.conversations)
  const me = useChat(state => state.me)
  const companyFilter = useShell(state => state.companyFilter)
  const filter = useShell(state => state.filter)
  const query = useShell(state => state.query)
  const markedUnread = useStore(chatFlags, state => state.flags.unread)
  // Only one filter looks into the thread, and the list needn't follow every message for the others.
  const thread = useChat(state => (filter === 'mentions' ? state.thread : null))
  // A redraw for another reason, such as a new window width, hands the list the same array as
  // before.
  return useMemo(
    () => filterConversations(conversations, { companyFilter, filter, query, me, markedUnread, thread }),
    [conversations, companyFilter, filter, query, me, markedUnread, thread],
  )
}

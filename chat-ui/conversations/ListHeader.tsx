/*
 * Draws the search field, the company filter and the filter tabs, reading their values from the
 * shell and writing changes straight back to it. The ref for the field comes from the caller, so
 * that others can use the same input. Both layouts are built from the same elements in a different
 * order, and the one outside the column adds a top bar and a heading. Focus is asked for through a
 * token in the shell, which an effect watches.
 */
import { useEffect, type RefObject } from 'react'
import { isPortalConversation } from '../../chat-core/chat/handling.ts'
import type { RowFilter } from '../../chat-core/shell/shell.ts'
import { SearchField, TabStrip, takeFocus, Text, type Tab } from '../kit/index.ts'
import { CompanyFilterButton } from '../shell/CompanyFilterButton.tsx'
import { MobileTopBar } from '../shell/TopBar.tsx'
import { useChat, useShell, useStores } from '../stores.tsx'
import styles from './ListHeader.module.css'

/** Search and filters above the conversation list. */
export function ListHeader({ inColumn, field }: { inColumn: boolean; field: RefObject<HTMLInputElement | null> }) {
  const { shell } = useStores()
  const companyFilter = useShell(state => state.companyFilter)
  const query = useShell(state => state.query)
  // Read without a subscription, as only the values have to redraw the header.
  const { setCompanyFilter, setQuery } = shell.getState()
  useSearchFocus(field)

  const company = <CompanyFilterButton mode="filter" value={companyFilter} onSelect={setCompanyFilter} />
  const search = (
    <SearchField
      ref={field}
      size={inColumn ? 38 : 44}
      placeholder={inColumn ? 'Søk etter kollega eller melding' : 'Søk etter kollega, samtale eller melding'}
      aria-label="Søk i samtaler, meldinger og kollegaer"
      value={query}
      onChange={setQuery}
    />
  )
  if (inColumn) return <header className={styles.inColumn}>{company}{search}<Filters /></header>
  return (
    <>
      <MobileTopBar />
      <header className={styles.plain}>
        <Text as="h1" className={styles.heading}>Samtaler</Text>
        {search}{company}
        <Filters />
      </header>
    </>
  )
}

function Filters() {
  const { shell } = useStores()
  const filter = useShell(state => state.filter)
  // The badge shows the chat's total, whichever filter or company is chosen.
  const unread = useChat(state => state.unreadTotal)
  // Decides whether the last tab is there. As a boolean it redraws the tabs only when the first
  // portal conversation comes or the last one goes.
  const hasPortal = useChat(state => state.conversations.some(isPortalConversation))
  const tabs: Tab<RowFilter>[] = [
    { key: 'all', label: 'Alle' },
    { key: 'unread', label: 'Uleste', badge: unread },
    { key: 'mentions', label: 'Nevnt' },
    { key: 'pinned', label: 'Festet' },
  ]
  if (hasPortal) tabs.push({ key: 'portal', label: 'Kundechat' })
  return <TabStrip tabs={tabs} value={filter} onChange={shell.getState().setFilter} />
}

/** Puts the focus into the field whenever the search is asked for, also when that is what brought the list back. */
function useSearchFocus(field: RefObject<HTMLInputElement | null>): void {
  const { shell } = useStores()
  // The effect runs again whenever this value changes, so asking once more works even while the
  // search is already open.
  const token = useShell(state => state.searchFocusToken)
  useEffect(() => {
    // The effect also runs when the header is mounted, with a token that may be left from an
    // earlier request. The second test keeps the list from taking the focus when it returns with
    // the search closed.
    if (token === 0 || !shell.getState().searchOpen) return
    // After the conversation that comes back together with the list, whose own field takes the focus.
    queueMicrotask(() => {
      // The field may have been unmounted before the microtask runs.
      if (!field.current) return
      takeFocus(field.current)
      // What was searched for before is typed over.
      field.current.select()
    })
  }, [shell, token, field])
}

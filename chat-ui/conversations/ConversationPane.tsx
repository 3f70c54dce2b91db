import { splitWidth, useWindowSize } from '../kit/index.ts'
import { CompanyFilterButton } from '../shell/CompanyFilterButton.tsx'
import { MobileTopBar } from '../shell/TopBar.tsx'
import { useChat, useShell, useStores } from '../stores.tsx'
import { ConversationList } from './ConversationList.tsx'
import styles from './ConversationPane.module.css'

/** The list of conversations with what stands above and below it: header, filters, search and its results. */
export function ConversationPane() {
  const { chat, shell } = useStores()
  const { width } = useWindowSize()
  const companyFilter = useShell(state => state.companyFilter)
  const hasCompanies = useChat(state => state.companies.length > 1)
  return (
    <>
      {width < splitWidth && <MobileTopBar />}
      <header className={styles.header}>
        <h1 className={styles.heading}>Samtaler</h1>
        {hasCompanies && (
          <CompanyFilterButton mode="filter" value={companyFilter} onSelect={shell.getState().setCompanyFilter} />
        )}
      </header>
      <ConversationList onOpen={ref => void chat.getState().openConversation(ref)} />
    </>
  )
}

import { AccountButton } from '../shell/AccountButton.tsx'
import { useStores } from '../stores.tsx'
import { ConversationList } from './ConversationList.tsx'
import styles from './ConversationPane.module.css'

/** The list of conversations with what stands above and below it: header, filters, search and its results. */
export function ConversationPane() {
  const { chat } = useStores()
  return (
    <>
      <header className={styles.header}>
        <h1 className={styles.heading}>Samtaler</h1>
        <AccountButton />
      </header>
      <ConversationList onOpen={ref => void chat.getState().openConversation(ref)} />
    </>
  )
}

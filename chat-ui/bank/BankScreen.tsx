import { useEffect, useRef } from 'react'
import { payPlace, type BankState, type BankView } from '../../chat-core/bank/bankStore.ts'
import { ListScreen, ScrollArea, TabStrip, walkRows, type Tab } from '../kit/index.ts'
import { CompanyFilterButton } from '../shell/CompanyFilterButton.tsx'
import { useRecovery, useReload } from '../shell/reload.ts'
import { SectionTitleBar } from '../shell/TopBar.tsx'
import { useBank, useChat, useStores, type Stores } from '../stores.tsx'
import { useToldHere } from '../useToldHere.ts'
import { BankAccountDetail } from './BankAccountDetail.tsx'
import { BankConnectionNote } from './BankNotices.tsx'
import { BankOverview } from './BankOverview.tsx'
import { BankPaymentDetail } from './BankPaymentDetail.tsx'
import { BankAccountList, BankEntryList, BankPaymentList } from './lists.tsx'
import styles from './bank.module.css'

/** A company's accounts and payments. An open account or payment lies over the lists, which keep their places. */
export function BankScreen() {
  const { bank } = useStores()
  const home = useChat(state => state.company)
  const company = useBank(state => state.company) || home
  const mustAsk = useBank(({ summary, loading, error }) => !summary && !loading && !error)
  const hasPayment = useBank(state => state.paymentId !== null)
  const hasAccount = useBank(state => state.accountId !== null)
  useToldHere(payPlace(company))
  useReload(() => reload(bank))
  useRecovery(() => hasFailed(bank.getState()), () => reload(bank))
  useEffect(() => {
    if (mustAsk) void bank.getState().refresh({ company })
  }, [bank, mustAsk, company])
  // The next visit begins anew.
  useEffect(() => () => bank.getState().reset(), [bank])
  return (
    <ListScreen className={styles.lists} list={<BankLists company={company} />} isCovered={hasPayment || hasAccount}>
      {hasPayment ? <BankPaymentDetail /> : hasAccount && <BankAccountDetail />}
    </ListScreen>
  )
}

const hasFailed = ({ entriesError, error, paymentError }: BankState) => (error ?? entriesError ?? paymentError) !== null

async function reload(bank: Stores['bank']): Promise<void> {
  const { accountId, approval, paymentId, openAccount, openPayment, refresh, refreshApproval } = bank.getState()
  await Promise.all([
    refresh(),
    accountId !== null && openAccount(accountId),
    paymentId !== null && (approval ? refreshApproval() : openPayment(paymentId, { quiet: true })),
  ])
}

const tabs: readonly Tab<BankView>[] = [
  { key: 'overview', label: 'Oversikt' },
  { key: 'accounts', label: 'Kontoer' },
  { key: 'entries', label: 'Bevegelser' },
  { key: 'payments', label: 'Betalinger' },
]

function BankLists({ company }: { company: string }) {
  const { bank } = useStores()
  const { refresh, reset, setView } = bank.getState()
  const view = useBank(state => state.view)
  /** Without an answer nobody knows whether the company has any accounts, and the failure is told above. */
  const isKnown = useBank(state => state.summary !== null || !state.error)
  const hasChoice = useChat(state => state.companies.length > 1)
  const scroller = useRef<HTMLDivElement>(null)
  const choose = (slug: string) => {
    reset()
    void refresh({ company: slug })
  }
  return (
    <>
      <SectionTitleBar title="Pay" />
      <div className={styles.tools}>
        {hasChoice && (
          <CompanyFilterButton
            mode="filter"
            value={company}
            allowAll={false}
            title="Vis banken til"
            hint="Kontoene tilhører ett selskap. Velg hvilket."
            onSelect={choose}
          />
        )}
        <TabStrip tabs={tabs} value={view} onChange={setView} />
      </div>
      <ScrollArea
        key={view}
        ref={scroller}
        className={styles.scroller}
        label={tabs.find(({ key }) => key === view)!.label}
        onKeyDown={event => walkRows(event, '[data-bank-row]')}
      >
        <BankConnectionNote />
        {isKnown && view === 'overview' && <BankOverview />}
        {isKnown && view === 'accounts' && <BankAccountList />}
        {isKnown && view === 'entries' && <BankEntryList scroller={scroller} />}
        {isKnown && view === 'payments' && <BankPaymentList />}
      </ScrollArea>
    </>
  )
}

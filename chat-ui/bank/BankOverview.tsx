import { accountCurrency, bookedBalancesByCurrency, fetchedAgoText } from '../../chat-core/bank/formats.ts'
import { isPaymentApprovable } from '../../chat-core/bank/payments.ts'
import { formatAmount } from '../../chat-core/text/money.ts'
import { EmptyText, SectionLabel } from '../kit/index.ts'
import { useBank } from '../stores.tsx'
import { useMinute } from '../useToday.ts'
import styles from './bank.module.css'
import { useAccounts } from './lists.tsx'
import { BankEntryRow, BankPaymentRow } from './rows.tsx'

const [MOST_PAYMENTS, MOST_ENTRIES] = [5, 8]

/** The money, what waits for somebody, and the latest entries. */
export function BankOverview() {
  const summary = useBank(state => state.summary)
  const loading = useBank(state => state.loading)
  const accountOf = useAccounts()
  const now = useMinute()
  if (!summary) return <EmptyText loading={loading} text="Ingen bankdata for dette selskapet ennå." />
  const balances = bookedBalancesByCurrency(summary)
  const waiting = summary.payments.filter(isPaymentApprovable).slice(0, MOST_PAYMENTS)
  const entries = summary.entries.slice(0, MOST_ENTRIES)
  const age = fetchedAgoText(summary.totals?.last_sync_at, now)
  return (
    <>
      {balances.length === 0 && <EmptyText text="Ingen saldo er hentet fra banken ennå." />}
      {balances.length > 0 && (
        <div className={styles.tiles}>
          {balances.map(({ currency, booked }) => (
            <section key={currency} className={styles.tile} aria-label={`Bokført saldo · ${currency}`}>
              <div className={styles.small}>Bokført saldo · {currency}</div>
              <div className={styles.balance}>{formatAmount(booked)}</div>
              <div className={styles.small}>
                {summary.accounts.filter(account => accountCurrency(account) === currency).length} konto(er) · hentet {age}
              </div>
            </section>
          ))}
        </div>
      )}
      {waiting.length > 0 && <SectionLabel label="Venter på noen" />}
      {waiting.map(payment => <BankPaymentRow key={payment.payment_id} payment={payment} />)}
      <SectionLabel label="Siste bevegelser" />
      {entries.length === 0 && <EmptyText text="Ingen posteringer i speilet." />}
      {entries.map((entry, index) => (
        <BankEntryRow key={entry.entry_key ?? index} entry={entry} account={accountOf.get(String(entry.ztl_account_id))} />
      ))}
    </>
  )
}

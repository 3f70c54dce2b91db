import { useMemo, type RefObject } from 'react'
import { Virtualizer } from 'virtua'
import type { BankAccount } from '../../chat-core/api/bank.ts'
import { isPaymentApprovable } from '../../chat-core/bank/payments.ts'
import { EmptyText, SectionLabel, useStill } from '../kit/index.ts'
import { useBank } from '../stores.tsx'
import { useMinute } from '../useToday.ts'
import { BankAccountRow, BankEntryRow, BankPaymentRow, entryRowHeight } from './rows.tsx'

export function BankAccountList() {
  const accounts = useBank(state => state.summary?.accounts) ?? []
  const loading = useBank(state => state.loading)
  const now = useMinute()
  if (accounts.length === 0) return <EmptyText loading={loading} text="Ingen kontoer er hentet fra banken." />
  return accounts.map(account => <BankAccountRow key={account.ztl_account_id} account={account} now={now} />)
}

export function BankEntryList({ scroller }: { scroller: RefObject<HTMLElement | null> }) {
  const entries = useStill(useBank(state => state.summary?.entries)) ?? []
  const loading = useBank(state => state.loading)
  const accountOf = useAccounts()
  if (entries.length === 0) return <EmptyText loading={loading} text="Ingen posteringer i speilet." />
  return (
    <div role="list">
      {/* The buffer is larger than the notes that may stand above the rows. */}
      <Virtualizer scrollRef={scroller} data={entries} itemSize={entryRowHeight} bufferSize={400}>
        {(entry, index) => (
          <div key={entry.entry_key ?? index} role="listitem">
            <BankEntryRow entry={entry} account={accountOf.get(String(entry.ztl_account_id))} />
          </div>
        )}
      </Virtualizer>
    </div>
  )
}

export function BankPaymentList() {
  const payments = useStill(useBank(state => state.summary?.payments)) ?? []
  const loading = useBank(state => state.loading)
  if (payments.length === 0) {
    const text = 'Ingen betalinger er opprettet for dette selskapet. Betalinger opprettes i Zelto Pay på nett.'
    return <EmptyText loading={loading} text={text} />
  }
  const groups = [
    { label: 'Venter på noen', rows: payments.filter(isPaymentApprovable) },
    { label: 'Avsluttet', rows: payments.filter(payment => !isPaymentApprovable(payment)) },
  ]
  return groups.filter(({ rows }) => rows.length > 0).map(({ label, rows }) => (
    <section key={label} aria-label={label}>
      <SectionLabel label={label} />
      {rows.map(payment => <BankPaymentRow key={payment.payment_id} payment={payment} />)}
    </section>
  ))
}

/** The summary's accounts, by the key that entries name. */
export function useAccounts(): ReadonlyMap<string | null, BankAccount> {
  const accounts = useBank(state => state.summary?.accounts)
  return useMemo(() => new Map(accounts?.map(account => [String(account.ztl_account_id), account])), [accounts])
}

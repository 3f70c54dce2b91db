/*
 * Lays one bank account over the list, with its balances, facts and latest entries. The chosen
 * account id, the entries and their loading state come from the bank store, while the account
 * itself is looked up by that id. Entries and account arrive apart from each other, so each part
 * of the page copes without the other.
 */
import type { BankAccount } from '../../chat-core/api/bank.ts'
import { accountCurrency, accountLabel, fetchedAgoText } from '../../chat-core/bank/formats.ts'
import { formatShortDate } from '../../chat-core/text/dates.ts'
import { formatMoney } from '../../chat-core/text/money.ts'
import { BackHeader, EmptyText, ErrorLine, LabelValueRow, Over, ScrollArea, SectionLabel } from '../kit/index.ts'
import { useBank, useStores } from '../stores.tsx'
import { useMinute } from '../useToday.ts'
import styles from './bank.module.css'
import { useAccounts } from './lists.tsx'
import { BankEntryRow } from './rows.tsx'

/** One account with its latest entries. */
export function BankAccountDetail() {
  const { closeAccount } = useStores().bank.getState()
  // May find nothing. The title is then the plain word for an account, the facts are left out and
  // the entries are still listed.
  const account = useAccounts().get(useBank(state => state.accountId))
  // An entry without a key of its own falls back to its position in the list.
  const entries = useBank(state => state.entries)
  const loading = useBank(state => state.entriesLoading)
  // An error takes the place of the empty text, since a failed fetch doesn't tell that there are
  // no entries. Entries already there stay visible below it.
  const error = useBank(state => state.entriesError)
  // One time for the whole page, so the ages in the header and in the facts agree.
  const now = useMinute()
  const booked = account && formatMoney(account.balance_booked, accountCurrency(account))
  return (
    <Over onClose={closeAccount}>
      <BackHeader
        title={account ? accountLabel(account) : 'Konto'}
        subtitle={account && `Bokført ${booked} · hentet ${fetchedAgoText(account.balance_at, now)}`}
        onBack={closeAccount}
      />
      <ScrollArea className={styles.scroller} label="Kontoen">
        {account && <AccountFacts account={account} now={now} />}
        <SectionLabel label="Bevegelser" />
        <ErrorLine inset text={error} />
        {entries.length === 0 && !error && (
          <EmptyText loading={loading} text="Ingen posteringer i perioden banken har svart for." />
        )}
        {entries.map((entry, index) => <BankEntryRow key={entry.entry_key ?? index} entry={entry} account={account} />)}
      </ScrollArea>
    </Over>
  )
}

/**
 * Drawn only once the account is known. The account number prefers bban, then iban, and an empty
 * string counts as missing, so a dash is the last resort.
 */
function AccountFacts({ account, now }: { account: BankAccount; now: Date }) {
  // The period is shown when both ends are known. With just one of them, the row tells how long
  // ago the entries were fetched instead.
  const { entries_synced_at: at, entries_synced_from: from, entries_synced_to: to } = account
  return (
    <div className={styles.facts}>
      <LabelValueRow label="Disponibelt" value={formatMoney(account.balance_available, accountCurrency(account))} />
      <LabelValueRow label="Kontonummer" value={account.bban || account.iban || '—'} />
      {account.owner_name && <LabelValueRow label="Kontoeier" value={account.owner_name} />}
      <LabelValueRow
        label="Posteringer hentet"
        value={from && to ? `${formatShortDate(from)} – ${formatShortDate(to)}` : fetchedAgoText(at, now)}
      />
    </div>
  )
}

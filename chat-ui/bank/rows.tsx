import { memo } from 'react'
import type { BankAccount, BankEntry, BankPayment, Payment } from '../../chat-core/api/bank.ts'
import {
  accountCurrency, accountLabel, entryCounterparty, entryDirection, fetchedAgoText, isBookedEntry, maskedAccountNumber,
} from '../../chat-core/bank/formats.ts'
import { paymentStatusClass, paymentStatusText, type PaymentClass } from '../../chat-core/bank/payments.ts'
import { formatShortDate } from '../../chat-core/text/dates.ts'
import { formatMoney, readAmount } from '../../chat-core/text/money.ts'
import { classes, Pressable, StatusPill, Text, type StatusTone } from '../kit/index.ts'
import { renderProbe } from '../renderProbe.ts'
import { useStores } from '../stores.tsx'
import styles from './bank.module.css'

export const BankAccountRow = memo(function BankAccountRow({ account, now }: { account: BankAccount; now: Date }) {
  renderProbe('BankAccountRow')
  const { bank } = useStores()
  const label = accountLabel(account)
  const currency = accountCurrency(account)
  const booked = formatMoney(account.balance_booked, currency)
  const available = formatMoney(account.balance_available, currency)
  return (
    <Pressable
      className={styles.row}
      aria-label={`${label}, ${booked}`}
      onPress={() => void bank.getState().openAccount(account.ztl_account_id)}
      data-bank-row
    >
      <span className={styles.texts}>
        <Text lines={1} weight="600">{label}</Text>
        <Text size="secondary" tone="muted">
          Disponibelt <span className={styles.money}>{available}</span> · hentet {fetchedAgoText(account.balance_at, now)}
        </Text>
      </span>
      <span className={styles.amount}>{booked}</span>
    </Pressable>
  )
})

/** The height keeps a long list from being measured row by row. */
export const entryRowHeight = 60

export const BankEntryRow = memo(function BankEntryRow({ entry, account }: { entry: BankEntry; account?: BankAccount }) {
  renderProbe('BankEntryRow')
  const currency = entry.currency || (account && accountCurrency(account))
  const signed = readAmount(entry.signed_amount)
  const amount = signed === null
    ? formatMoney(entry.amount, currency)
    : `${signed > 0 ? '+' : ''}${formatMoney(signed, currency)}`
  const about = [
    formatShortDate(entry.booking_date || entry.value_date),
    account && (maskedAccountNumber(account) || accountLabel(account)),
  ]
  return (
    <div className={styles.row} style={{ height: entryRowHeight }}>
      <span className={styles.texts}>
        <span className={styles.name}>
          <Text lines={1}>{entryCounterparty(entry)}</Text>
          {!isBookedEntry(entry) && <StatusPill label="Reservert" />}
        </span>
        <Text lines={1} size="secondary" tone="muted">{about.filter(Boolean).join(' · ')}</Text>
      </span>
      <span className={classes(styles.amount, entryDirection(entry) === 'in' && styles.in)}>{amount}</span>
    </div>
  )
})

export const BankPaymentRow = memo(function BankPaymentRow({ payment }: { payment: BankPayment }) {
  renderProbe('BankPaymentRow')
  const { bank } = useStores()
  const amount = formatMoney(payment.amount, payment.currency)
  const status = paymentStatusText(payment.status)
  const due = formatShortDate(payment.due_date)
  return (
    <Pressable
      className={styles.row}
      aria-label={`${payment.to_name || 'Betaling'}, ${amount}, ${status}`}
      onPress={() => void bank.getState().openPayment(payment.payment_id)}
      data-bank-row
    >
      <span className={styles.texts}>
        <Text lines={1} weight="600">{payment.to_name || 'Ukjent mottaker'}</Text>
        <span className={styles.about}>
          <StatusPill label={status} tone={paymentTone(payment)} />
          {due && <Text size="secondary" tone="muted">Forfall {due}</Text>}
        </span>
      </span>
      <span className={styles.amount}>{amount}</span>
    </Pressable>
  )
})

export const paymentTone = ({ status }: Payment): StatusTone => tones[paymentStatusClass(status)]

const tones: Readonly<Record<PaymentClass, StatusTone>> = { done: 'ok', bad: 'bad', working: 'accent', open: 'muted' }

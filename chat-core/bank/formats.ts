/** How a company's accounts and their entries are read and written. */
import type { BankAccount, BankEntry, BankSummary } from '../api/bank.ts'
import { formatShortDate } from '../text/dates.ts'
import { readAmount } from '../text/money.ts'

export type BankConnection = 'unconfigured' | 'disconnected' | 'connected'

export function bankConnectionState(summary: BankSummary | null): BankConnection {
  const { configured, connected } = summary?.connection ?? {}
  if (!configured) return 'unconfigured'
  return connected ? 'connected' : 'disconnected'
}

export const bankConnectionTexts: Readonly<Record<BankConnection, string | null>> = {
  unconfigured: 'Banken er ikke satt opp for dette selskapet ennå.',
  disconnected: 'Samtykket til banken mangler eller er utløpt, så saldoene under kan være gamle.',
  connected: null,
}

/** How old something is that was fetched from the bank. */
export function fetchedAgoText(time: string | null | undefined, now: Date = new Date()): string {
  const at = Date.parse(time ?? '')
  if (Number.isNaN(at)) return 'aldri hentet'
  const minutes = Math.floor((now.getTime() - at) / 60_000)
  if (minutes < 2) return 'nå nettopp'
  if (minutes < 60) return `for ${minutes} min siden`
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return `for ${hours} t siden`
  const days = Math.floor(hours / 24)
  return days < 7 ? `for ${days} d siden` : formatShortDate(time)
}

export const accountCurrency = ({ balance_currency, currency }: BankAccount): string => codeOf(balance_currency || currency)

/** Empty when there is no number to speak of. */
export function maskedAccountNumber({ bban, iban }: BankAccount): string {
  const number = (bban || iban || '').replaceAll(/\s/g, '')
  return number.length < 4 ? '' : `•••• ${number.slice(-4)}`
}

export const accountLabel = (account: BankAccount): string =>
  [account.name?.trim(), maskedAccountNumber(account)].filter(Boolean).join(' · ') || 'Konto'

export function entryDirection({ signed_amount, entry_type }: BankEntry): 'in' | 'out' | 'unknown' {
  const amount = readAmount(signed_amount)
  if (amount) return amount > 0 ? 'in' : 'out'
  return entry_type === 'credit' ? 'in' : entry_type === 'debit' ? 'out' : 'unknown'
}

/** Whom the money came from or went to, as well as the bank can tell. */
export function entryCounterparty(entry: BankEntry): string {
  const name = entryDirection(entry) === 'in' ? entry.debtor_name : entry.creditor_name
  const candidates = [name, entry.remittance_unstructured, entry.purpose_text, entry.remittance_reference]
  return candidates.map(text => text?.trim()).find(Boolean) ?? 'Ukjent motpart'
}

export const isBookedEntry = ({ status }: BankEntry): boolean => status?.trim().toLowerCase() === 'booked'

export type CurrencyBalance = { currency: string; booked: number | null }

/** The server's own sums, else those of the accounts. */
export function bookedBalancesByCurrency({ totals, accounts }: BankSummary): CurrencyBalance[] {
  const given = totals?.balances_by_currency
  if (Array.isArray(given) && given.length > 0) {
    return given
      .map(({ currency, booked }) => ({ currency: codeOf(currency), booked: readAmount(booked) }))
      .filter(({ currency }) => currency !== '')
  }
  const sums = new Map<string, number | null>()
  for (const account of accounts) {
    const currency = accountCurrency(account)
    const booked = readAmount(account.balance_booked)
    const sum = sums.get(currency) ?? null
    if (currency) sums.set(currency, booked === null ? sum : (sum ?? 0) + booked)
  }
  return [...sums].map(([currency, booked]) => ({ currency, booked })).sort((a, b) => (a.currency < b.currency ? -1 : 1))
}

const codeOf = (currency: unknown) => (typeof currency === 'string' ? currency.trim().toUpperCase() : '')

/*
 * Reads connections, accounts, entries and payments of one company and turns the rows into what
 * clients get. It writes nothing. Sums are whole cents in the tables and are divided by 100 on the
 * way out. Balances aren't stored but computed from the opening sum and the entries, so whoever
 * adds an entry changes them.
 */
import type { Core } from '../../core/core.ts'

type AccountRow = {
  id: string
  name: string
  bban: string
  currency: string
  owner: string
  balance_at: string
  /**
   * While this is null, entries_synced_to is null as well; otherwise that is the day of synced_at.
   */
  entries_from: string | null
  synced_at: string
  /**
   * In cents, like available. With an opening of 100 000, a booked entry of -4 500 and a reserved
   * one of -83 640, booked is 95 500 and available 11 860.
   */
  booked: number
  available: number
}
type EntryRow = {
  key: number
  account: string
  day: string
  /**
   * Below zero when money leaves. -727 260 goes out as the amount 7272.6 with the type debit, the
   * owner as debtor and name as creditor. Zero counts as debit.
   */
  cents: number
  currency: string
  owner: string
  name: string | null
  about: string | null
  reference: string | null
  /**
   * With 0 the entry is pending: it has no booking date and counts only in the available balance.
   */
  is_booked: number
  /**
   * With 0 signed_amount is left out, and a client has only the absolute amount and the type.
   */
  is_signed: number
}
type PaymentRow = {
  payment_id: string
  bban: string
  currency: string
  to_name: string
  /**
   * Above zero, although the payment takes money out; the sign turns when the payment is booked.
   */
  cents: number
  due_date: string
  status: string
  status_at: string
  status_reason_text: string | null
  created_by: string
  kid: string | null
}
/**
 * Both days are YYYY-MM-DD, inclusive and compared as text. Missing ones become an empty text and
 * ~, which sort before and after every such day. Without an account the query compares the column
 * with itself, so all accounts match.
 */
type Range = { account?: string; from?: string; to?: string; limit: number; offset?: number }

export type Ledger = ReturnType<typeof createLedger>

/** What the bank has told of each company, in the form in which clients get it. */
export function createLedger({ db }: Core) {
  return {
    /** None: the company has no bank here. */
    connectionOf: (company: string) =>
      db.get<{ connected: number; synced_at: string }>('SELECT * FROM bank_connections WHERE company = ?', company),

    // The left join keeps accounts without entries, whose sum is NULL and becomes 0. Multiplying
    // by is_booked takes pending entries out of the booked sum.
    accountsOf: (company: string) =>
      db
        .all<AccountRow>(
          `SELECT a.*, c.name AS owner, a.opening + ifnull(sum(e.cents), 0) AS available,
             a.opening + ifnull(sum(e.cents * e.is_booked), 0) AS booked
           FROM bank_accounts a JOIN companies c ON c.slug = a.company
           LEFT JOIN bank_entries e ON e.company = a.company AND e.account = a.id
           WHERE a.company = ? GROUP BY a.id ORDER BY a.rowid`,
          company,
        )
        .map(row => ({
          ztl_account_id: row.id,
          name: row.name,
          bban: row.bban,
          iban: `NO00${row.bban}`,
          owner_name: row.owner,
          balance_booked: row.booked / 100,
          balance_available: row.available / 100,
          balance_at: row.balance_at,
          balance_currency: row.currency,
          entries_synced_from: row.entries_from,
          entries_synced_to: row.entries_from && row.synced_at.slice(0, 10),
          entries_synced_at: row.synced_at,
        })),

    /** Newest first. */
    entriesOf: (company: string, { account, from = '', to = '~', limit, offset = 0 }: Range) =>
      db
        .all<EntryRow>(
          `SELECT e.*, a.currency, c.name AS owner FROM bank_entries e
           JOIN bank_accounts a ON a.company = e.company AND a.id = e.account JOIN companies c ON c.slug = e.company
           WHERE e.company = ? AND e.account = ifnull(?, e.account) AND e.day BETWEEN ? AND ?
           ORDER BY e.day DESC, e.key DESC LIMIT ? OFFSET ?`,
          company,
          account,
          from,
          to,
          limit,
          offset,
        )
        .map(({ account, cents, currency, owner, ...row }) => ({
          entry_key: String(row.key),
          ztl_account_id: account,
          booking_date: row.is_booked ? row.day : null,
          value_date: row.day,
          amount: Math.abs(cents) / 100,
          ...(row.is_signed && { signed_amount: cents / 100 }),
          currency,
          entry_type: cents > 0 ? 'credit' : 'debit',
          debtor_name: cents > 0 ? row.name : owner,
          creditor_name: cents > 0 ? owner : row.name,
          remittance_unstructured: row.about,
          remittance_reference: row.reference,
          status: row.is_booked ? 'booked' : 'pending',
        })),

    /** The earliest due date first. */
    paymentsOf: (company: string) =>
      db
        .all<PaymentRow>(
          `SELECT p.*, a.bban, a.currency FROM payments p JOIN bank_accounts a ON a.company = p.company AND a.id = p.account
           WHERE p.company = ? ORDER BY p.due_date, p.payment_id`,
          company,
        )
        .map(row => ({
          payment_id: row.payment_id,
          to_name: row.to_name,
          amount: row.cents / 100,
          currency: row.currency,
          status: row.status,
          status_at: row.status_at,
          status_reason_text: row.status_reason_text,
          due_date: row.due_date,
          from_account: row.bban,
          kind: row.currency === 'NOK' ? 'Leverandørbetaling' : 'Utenlandsbetaling',
          created_by: row.created_by,
          end_to_end_id: row.kid,
        })),
  }
}

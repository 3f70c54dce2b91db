/*
 * Takes payments from an order to their booking: ask groups them under one approval, end signs or
 * cancels it, and goOn books what was signed. The state lives in payment_approvals and in the
 * status, approval and settles_at columns of payments, so nothing is kept in memory. No timer runs
 * here. Expiry and settlement happen when a caller invokes goOn, which has to come before a read
 * that should be up to date.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { refusal } from '../../core/answers.ts'
import type { Core } from '../../core/core.ts'
import type { Ledger } from './ledger.ts'

export type ApprovalRow = {
  id: string
  company: string
  state: 'waiting' | 'signed' | 'cancelled'
  /** Opens the bank's page; only there while the approval waits. */
  token: string | null
  asked_at: number
}

/**
 * Both spans are milliseconds, ten minutes and thirty seconds, to match clock.now().
 */
const TIME_TO_SIGN = 600_000
const TIME_TO_PAY = 30_000
/** Smaller sums need no signing. */
const SIGNED_FROM_CENTS = 150_000
/**
 * ACSP, which signing sets, is not listed, so a signed payment can't be ordered again. PDNG is,
 * since a payment can have it without an approval that waits.
 */
const APPROVABLE = ['RCVD', 'PDNG', 'ACTC', 'ACCP', 'ACWC', 'ACWP']

/** Payments on their way through the bank. */
export function createApprovals({ clock, db }: Core, ledger: Ledger) {
  const setStatus = (approval: ApprovalRow, status: string, settlesAt: number | null = null) =>
    db.run(
      'UPDATE payments SET status = ?, status_at = ?, settles_at = ? WHERE company = ? AND approval = ?',
      status,
      clock.iso(),
      settlesAt,
      approval.company,
      approval.id,
    )

  // Does not check the state itself: callers pass an approval that still waits. Both updates share
  // a transaction, so an approval can't be signed while its payments still say PDNG. Clearing the
  // token ends the bank's page for it.
  function end(approval: ApprovalRow, state: 'signed' | 'cancelled'): void {
    db.transaction(() => {
      db.run('UPDATE payment_approvals SET state = ?, token = NULL WHERE id = ?', state, approval.id)
      if (state === 'signed') setStatus(approval, 'ACSP', clock.now() + TIME_TO_PAY)
      else setStatus(approval, 'RCVD')
    })
  }

  const get = (id: string) => db.get<ApprovalRow>('SELECT * FROM payment_approvals WHERE id = ?', id)

  return {
    end,
    // Another company's approval looks the same as one that doesn't exist.
    find(company: string, id: string): ApprovalRow | undefined {
      const approval = get(id)
      return approval?.company === company ? approval : undefined
    },
    byToken: (token: string) => db.get<ApprovalRow>('SELECT * FROM payment_approvals WHERE token = ?', token),
    paymentsOf({ company, id }: ApprovalRow) {
      const ids = db.all<{ payment_id: string }>('SELECT payment_id FROM payments WHERE company = ? AND approval = ?', company, id)
      return ledger.paymentsOf(company).filter(payment => ids.some(one => one.payment_id === payment.payment_id))
    },

    /** Takes all payments or none. One that waits already answers the approval that it waits for, whoever asked for it. */
    ask(company: string, ids: readonly string[]): ApprovalRow {
      type Row = { status: string; cents: number; approval: string | null }
      // Unknown ids drop out here, so fewer rows than distinct ids means that one was not found.
      const rows = [...new Set(ids)].flatMap(id =>
        db.get<Row>('SELECT * FROM payments WHERE company = ? AND payment_id = ?', company, id) ?? [])
      if (rows.length === 0 || rows.length < new Set(ids).size) throw refusal(400, 'En av betalingene finnes ikke i dette firmaet.')
      // Ended approvals count as null. Payments that wait under A and A give {A} and get A back; A
      // and none give {A, null} and are refused; none and none give {null} and go on.
      const [open, ...others] = new Set(rows.map(({ approval }) => (approval && get(approval)?.state === 'waiting' ? approval : null)))
      if (open && others.length === 0) return get(open)!
      if (open || others.length > 0) throw refusal(409, 'En av betalingene venter allerede på signering.')
      if (rows.some(({ status }) => !APPROVABLE.includes(status))) {
        throw refusal(409, 'Banken behandler betalingen allerede, eller er ferdig med den.')
      }
      const approval: ApprovalRow = {
        id: randomUUID(),
        company,
        state: 'waiting',
        token: randomBytes(24).toString('base64url'),
        asked_at: clock.now(),
      }
      db.transaction(() => {
        const { id, state, token, asked_at } = approval
        db.run('INSERT INTO payment_approvals VALUES (?, ?, ?, ?, ?)', id, company, state, token, asked_at)
        // The link has to be written before the status, because setStatus finds the payments by
        // their approval.
        for (const one of ids) db.run('UPDATE payments SET approval = ? WHERE company = ? AND payment_id = ?', id, company, one)
        // A single payment of 150 000 cents or more makes the whole approval wait.
        if (rows.every(({ cents }) => cents < SIGNED_FROM_CENTS)) end(approval, 'signed')
        else setStatus(approval, 'PDNG')
      })
      // Read again, since end may have made the row signed and taken its token, which the object
      // above doesn't show.
      return get(approval.id)!
    },

    /** Does what has come to its time since somebody asked last. */
    goOn(): void {
      const late = db.all<ApprovalRow>(
        `SELECT * FROM payment_approvals WHERE state = 'waiting' AND asked_at <= ?`,
        clock.now() - TIME_TO_SIGN,
      )
      for (const approval of late) end(approval, 'cancelled')

      type Due = { company: string; payment_id: string; account: string; to_name: string; cents: number; kid: string; settles_at: number }
      // A NULL in settles_at fails the comparison, so payments that were not signed stay out.
      for (const due of db.all<Due>('SELECT * FROM payments WHERE settles_at <= ?', clock.now())) {
        // The entry bears the time when the payment was due to settle, however much later somebody
        // asks.
        const at = clock.iso(due.settles_at)
        db.transaction(() => {
          db.run(
            `INSERT INTO bank_entries (company, account, day, cents, name, reference, is_booked, is_signed)
             VALUES (?, ?, ?, ?, ?, ?, 1, 1)`,
            due.company,
            due.account,
            at.slice(0, 10),
            -due.cents,
            due.to_name,
            due.kid,
          )
          // Clearing settles_at in the same transaction as the entry keeps a payment from being
          // booked twice.
          db.run(
            `UPDATE payments SET status = 'ACSC', status_at = ?, settles_at = NULL WHERE company = ? AND payment_id = ?`,
            at,
            due.company,
            due.payment_id,
          )
          db.run('UPDATE bank_accounts SET balance_at = ? WHERE company = ? AND id = ?', at, due.company, due.account)
          db.run('UPDATE bank_connections SET synced_at = ? WHERE company = ? AND connected', at, due.company)
        })
      }
    },
  }
}

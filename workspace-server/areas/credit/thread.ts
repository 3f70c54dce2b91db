import type { Core } from '../../core/core.ts'

type Customer = { company: string; customer_no: string }

/** Notes what has gone between a company and its customer. */
export function addToThread({ clock, db }: Core, { company, customer_no: no }: Customer, item: object, at = clock.iso()): void {
  const sql = 'INSERT INTO credit_thread (company, customer_no, at, item) VALUES (?, ?, ?, ?)'
  db.run(sql, company, no, at, JSON.stringify(item))
}

/*
 * Keeps the payments that messages link to: a table, a route that reads one payment, the web page
 * that the links open, and two examples. The links in the example messages carry a payment's id
 * and its company, the same two things the route goes by.
 */
import { ENVIRONMENTS } from '../../common/settings.ts'
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import { text } from '../core/request.ts'

type Payment = {
  payment_id: string
  company: string
  to_name: string
  amount: number
  currency: string
  due_date: string
  status: string
  status_reason_text: string | null
}

/** Payments, as far as messages link to them. */
export const bankArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS payments (
  payment_id TEXT PRIMARY KEY, company TEXT NOT NULL, to_name TEXT NOT NULL, amount REAL NOT NULL, currency TEXT NOT NULL,
  due_date TEXT NOT NULL, status TEXT NOT NULL, status_reason_text TEXT
);
`,

  routes(app, { db, people, webPages }) {
    app.get('/api/zelto-pay/payments/:id', c => {
      const company = text(c.req.query('company'))
      // This is about the company named in the query; whether the payment belongs to it is
      // compared separately below.
      people.requireCompany(c.var.me, company)
      const payment = db.get<Payment>('SELECT * FROM payments WHERE payment_id = ?', c.req.param('id'))
      // A payment that isn't there and one of another company get the same answer. Past this line
      // `payment` is known to be set.
      if (payment?.company !== company) throw new Refusal(404, 'Betalingen finnes ikke.')
      const { company: _company, ...shown } = payment
      return c.json({ payment: shown })
    })
    webPages.add('/s/zelto-pay', 'Pay')
  },

  sample({ clock, db }, { email, say }) {
    // The first 10 characters of the ISO time are its date. A negative number lies in the past, so
    // the refused payment below was due two days ago.
    const inDays = (days: number) => clock.iso(clock.now() + days * 86_400_000).slice(0, 10)
    const add = (id: string, to: string, amount: number, due: string, status: string, reason?: string) =>
      db.run(
        `INSERT INTO payments (payment_id, company, to_name, amount, currency, due_date, status, status_reason_text)
         VALUES (?, 'solbakken', ?, ?, 'NOK', ?, ?, ?)`,
        id,
        to,
        amount,
        due,
        status,
        reason,
      )
    add('mel-mai', 'Mølla på Toten', 14_375, inDays(4), 'PDNG')
    add('emballasje-april', 'Kartong & Eske', 2_890.5, inDays(-2), 'RJCT', 'Kontonummeret finnes ikke')
    // The path has to match the one given to webPages.add, and the ids have to be those passed to
    // `add`.
    const link = (id: string) => `${ENVIRONMENTS.stage}/s/zelto-pay?payment=${id}&client=solbakken`
    say('Fakturaer', email('Ragnhild'), {
      clientToken: 'example-payment-refused',
      body: `Banken sendte denne tilbake. Jeg spør dem om riktig konto. ${link('emballasje-april')}`,
    })
    say('Fakturaer', email('Hanne'), {
      clientToken: 'example-payment',
      body: `Melet for mai venter på deg, Ingrid (${link('mel-mai')}).`,
    })
  },
}

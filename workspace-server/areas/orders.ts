/*
 * Keeps orders and their lines, and shows them in two ways: as JSON for those who belong to the
 * order's company, and as the title and description of a web page. The exported functions take the
 * database as an argument, so other areas can find, read and reschedule an order without going
 * through the routes. A delivery day is what makes an order eligible for `openOrder`; where
 * several have one, the lowest `doc`, compared as text, wins.
 */
import { ENVIRONMENTS } from '../../common/settings.ts'
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import type { Database } from '../core/database.ts'
import { text } from '../core/request.ts'

/** What a company delivers. Those of the haulier are tours, and their lines are stops. */
export type Order = {
  doc: string
  company: string
  title: string
  lifecycle_state: string
  fulfillment_status: string | null
  /** As 2027-01-31. */
  delivery_day: string | null
}
/**
 * The stops of a tour carry no price, hence the null.
 */
export type OrderLine = { item: string; amount: number; price: number | null }

/** The one that somebody should look after. */
export const openOrder = (db: Database, company: string) =>
  db.get<Order>('SELECT * FROM orders WHERE company = ? AND delivery_day IS NOT NULL ORDER BY doc', company)

export const orderLines = (db: Database, doc: string) =>
  db.all<OrderLine>('SELECT item, amount, price FROM order_lines WHERE doc = ? ORDER BY place', doc)

/** Answers whether the company has such an order. */
export const moveOrder = (db: Database, company: string, doc: string, day: string) =>
  db.run('UPDATE orders SET delivery_day = ? WHERE company = ? AND doc = ?', day, company, doc) > 0

/** Orders, as far as messages link to them. */
export const ordersArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS orders (
  doc TEXT PRIMARY KEY, company TEXT NOT NULL, title TEXT NOT NULL, lifecycle_state TEXT NOT NULL,
  fulfillment_status TEXT, delivery_day TEXT
);
CREATE TABLE IF NOT EXISTS order_lines (
  doc TEXT NOT NULL, place INTEGER NOT NULL, item TEXT NOT NULL, amount INTEGER NOT NULL, price REAL,
  PRIMARY KEY (doc, place)
) WITHOUT ROWID;
`,

  routes(app, { db, people, webPages }) {
    const find = (doc: string) => db.get<Order>('SELECT * FROM orders WHERE doc = ?', doc)

    app.get('/api/zelto-orders/:doc', c => {
      const company = text(c.req.query('client'))
      people.requireCompany(c.var.me, company)
      const order = find(c.req.param('doc'))
      // For an unknown number `order?.company` is undefined, so it gets the same 404 as an order
      // that belongs to another company.
      if (order?.company !== company) throw new Refusal(404, 'Ordren finnes ikke.')
      const { doc, fulfillment_status, lifecycle_state } = order
      return c.json({ order: { order_number: doc, fulfillment_status, lifecycle_state } })
    })

    webPages.add('/zelto-ordrer', 'Ordrer', ({ searchParams }) => {
      const order = find(searchParams.get('doc') ?? '')
      if (!order) return null
      // A scheduled order reads `Frokost til Hotell Utsikten, leveres 2027-01-31`; one without a
      // day shows its title alone.
      const day = order.delivery_day ? `, leveres ${order.delivery_day}` : ''
      return { title: `Ordre ${order.doc}`, description: order.title + day, site_name: 'Zelto' }
    })
  },

  sample({ clock, db }, { email, say }) {
    // Leaves `delivery_day` null, so `openOrder` passes over the order until `schedule` gives it a
    // day. Of these, 10482 and 10483 stay that way.
    const add = (doc: string, company: string, title: string, fulfilment: string | null) =>
      db.run(
        'INSERT INTO orders (doc, company, title, lifecycle_state, fulfillment_status) VALUES (?, ?, ?, ?, ?)',
        doc,
        company,
        title,
        'confirmed',
        fulfilment,
      )
    add('10482', 'fjordfrakt', 'Fire paller mel til Solbakken Bakeri', 'partially_fulfilled')
    add('10483', 'fjordfrakt', 'Kjølevarer til Hotell Utsikten', null)
    const schedule = (doc: string, days: number, lines: [string, number, number?][]) => {
      // Counted from the clock, so the samples lie ahead whenever they are made: with `days` 1 on
      // 2027-01-31 the day is 2027-02-01.
      const day = clock.iso(clock.now() + days * 86_400_000).slice(0, 10)
      db.run('UPDATE orders SET delivery_day = ? WHERE doc = ?', day, doc)
      // The index becomes `place`, starting at 0, and `orderLines` sorts by it, so lines come back
      // in the order written here.
      for (const [place, [item, amount, price]] of lines.entries()) {
        db.run('INSERT INTO order_lines (doc, place, item, amount, price) VALUES (?, ?, ?, ?, ?)', doc, place, item, amount, price)
      }
    }
    add('20117', 'solbakken', 'Frokost til Hotell Utsikten', null)
    schedule('20117', 2, [
      ['Rundstykker', 240, 7.5],
      ['Grovbrød', 40, 42],
      ['Croissanter', 120, 14.9],
      ['Skoleboller', 60, 21],
      ['Glutenfritt brød', 6, 64],
      ['Smør, porsjon', 300, 2.4],
    ])
    add('30412', 'fjordfrakt', 'Tur 12: sentrum og havna', null)
    schedule('30412', 1, [['Solbakken Bakeri', 12], ['Hotell Utsikten', 4], ['Kafé Måken', 2], ['Fjellstua', 7]])
    // The message links to order 10482 by the path and the `doc` parameter that the web page above
    // answers to.
    say('Ruter i dag', email('Sofie'), {
      clientToken: 'example-order',
      body: `To av pallene til bakeriet kommer først i morgen. ${ENVIRONMENTS.stage}/zelto-ordrer?doc=10482&client=fjordfrakt`,
    })
  },
}

import { ENVIRONMENTS } from '../../common/settings.ts'
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import { text } from '../core/request.ts'

type Order = {
  doc: string
  company: string
  title: string
  lifecycle_state: string
  fulfillment_status: string | null
}

/** Tasks are only links so far. */
const TASKS: Readonly<Record<string, string>> = {
  'brett-2027': 'Bestill nye brett til ovn 3',
}

/** Orders and tasks, as far as messages link to them. */
export const ordersArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS orders (
  doc TEXT PRIMARY KEY, company TEXT NOT NULL, title TEXT NOT NULL, lifecycle_state TEXT NOT NULL, fulfillment_status TEXT
);
`,

  routes(app, { db, people, webPages }) {
    const find = (doc: string) => db.get<Order>('SELECT * FROM orders WHERE doc = ?', doc)

    app.get('/api/zelto-orders/:doc', c => {
      const company = text(c.req.query('client'))
      people.requireCompany(c.var.me, company)
      const order = find(c.req.param('doc'))
      if (order?.company !== company) throw new Refusal(404, 'Ordren finnes ikke.')
      const { doc, fulfillment_status, lifecycle_state } = order
      return c.json({ order: { order_number: doc, fulfillment_status, lifecycle_state } })
    })

    webPages.add('/zelto-ordrer', 'Ordrer', ({ searchParams }) => {
      const order = find(searchParams.get('doc') ?? '')
      return order ? { title: `Ordre ${order.doc}`, description: order.title, site_name: 'Zelto' } : null
    })
    webPages.add('/tasks', 'Oppgaver', ({ searchParams }) => {
      const title = TASKS[searchParams.get('doc') ?? '']
      return title ? { title, site_name: 'Zelto' } : null
    })
  },

  sample({ db }, { email, say }) {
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
    say('Ruter i dag', email('Sofie'), {
      clientToken: 'example-order',
      body: `To av pallene til bakeriet kommer først i morgen. ${ENVIRONMENTS.stage}/zelto-ordrer?doc=10482&client=fjordfrakt`,
    })
    say('Produksjon', email('Jonas'), {
      clientToken: 'example-task',
      body: `Hvem tar denne? ${ENVIRONMENTS.stage}/tasks?doc=brett-2027`,
    })
  },
}

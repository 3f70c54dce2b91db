/*
 * Serves the extra pages that companies have in the app, and the production and fleet figures
 * shown there. The pages come from the constant `SCREENS`, the figures from the tables `trays` and
 * `trucks`, which `sample` fills. Each route checks that the caller belongs to the company before
 * it reads anything. `sample` also puts a shortcut to the production page into a conversation, if
 * that conversation exists.
 */
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import { readBody, text } from '../core/request.ts'
import { SCREENS } from '../sample/screens.ts'

type Tray = { day: string; kind: string; loaves: number; waste: number; oven: string; baker: string; out: string }

const KRONER_A_LOAF = 54
const DAY_MS = 86_400_000

/** What a company's menu says about its own pages. */
export const screenEntries = (company: string) =>
  Object.entries(SCREENS[company] ?? {}).map(([slug, { label, icon }], index) => ({
    key: `screen://${slug}`,
    label,
    icon,
    section: 'drawer',
    order: 100 + index,
    screen: slug,
  }))

/** Pages that the companies add to the app, and the reports from which they take their figures. */
export const screensArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS trays (
  day TEXT NOT NULL, kind TEXT NOT NULL, loaves INTEGER NOT NULL, waste INTEGER NOT NULL, oven TEXT NOT NULL,
  baker TEXT NOT NULL, out TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS trucks (name TEXT PRIMARY KEY, place TEXT, state TEXT NOT NULL);
`,

  routes(app, { clock, db, people, webPages }) {
    app.get('/api/chat-app/screens/:slug', c => {
      const company = text(c.req.query('company'))
      people.requireCompany(c.var.me, company)
      const slug = c.req.param('slug')
      const screen = Object.hasOwn(SCREENS, company) && SCREENS[company]![slug]
      if (!screen) throw new Refusal(404, 'Selskapet har ikke denne siden.')
      // Handed to the page's `body`, so that it can refer to a conversation by title though ids
      // differ between databases. The answer is empty text when the company has no conversation of
      // that title.
      const conversation = (title: string) =>
        db.get<{ id: string }>('SELECT id FROM conversations WHERE company = ? AND title = ?', company, title)?.id ?? ''
      return c.json({ title: screen.title, body: screen.body(conversation), portal_href: `/sider/${slug}` })
    })

    app.post('/api/reports/production', async c => {
      const { client, day } = await readBody(c)
      people.requireCompany(c.var.me, text(client))
      const dayAgo = (days: number) => clock.iso(clock.now() - days * DAY_MS).slice(0, 10)
      // Without a day, or with one of another form, the report is about today.
      const date = /^\d{4}-\d\d-\d\d$/.test(text(day)) ? text(day) : dayAgo(0)
      // `column` and `where` become part of the SQL, so they must come from this code; what the
      // caller sends goes through `values`. Days come in order of time, kinds with the most loaves
      // first.
      const sums = (column: 'day' | 'kind', where: string, ...values: string[]) =>
        db.all<{ name: string; loaves: number; waste: number }>(
          `SELECT ${column} AS name, sum(loaves) AS loaves, sum(waste) AS waste FROM trays WHERE ${where}
           GROUP BY ${column} ORDER BY ${column === 'day' ? 'day' : 'loaves DESC'}`,
          ...values,
        )
      // A day without trays gives no group at all, hence the zeros.
      const [today = { loaves: 0, waste: 0 }] = sums('day', 'day = ?', date)
      const [weekAgo] = sums('day', 'day = ?', dayAgo(7))
      // With 722 loaves, 20 wasted, against 700 a week ago, `change` is 3.1 percent, `waste` 20 /
      // 722 and `sales` 702 × 54 = 37 908. If there is nothing to compare with, `change` is
      // undefined and JSON leaves it out. `waste` avoids dividing by zero on a day without loaves.
      // Weekdays are taken at noon, since a bare date means midnight in UTC and would be the day
      // before in zones to the west.
      return c.json({
        today: {
          loaves: today.loaves,
          change: weekAgo && Math.round((today.loaves / weekAgo.loaves - 1) * 1000) / 10,
          waste: today.loaves ? today.waste / today.loaves : 0,
          sales: (today.loaves - today.waste) * KRONER_A_LOAF,
        },
        week: sums('day', 'day > ? AND day <= ?', dayAgo(7), date).map(({ name, ...rest }) => ({
          day: new Intl.DateTimeFormat('nb-NO', { weekday: 'short' }).format(new Date(`${name}T12:00`)),
          ...rest,
        })),
        kinds: sums('kind', 'day = ?', date).map(({ name, ...rest }) => ({ kind: name, ...rest })),
        trays: db.all<Tray>('SELECT * FROM trays WHERE day = ? ORDER BY out', date),
      })
    })

    app.post('/api/reports/fleet', async c => {
      people.requireCompany(c.var.me, text((await readBody(c)).client))
      // `where` is an SQL keyword, so the alias needs its quotes. Names sort as text, which puts
      // `Bil 12` before `Bil 3`.
      const trucks = db.all<{ name: string; where: string; state: string }>(
        'SELECT name, place AS "where", state FROM trucks ORDER BY name',
      )
      // Trucks in other states, such as `parked`, appear only in `trucks`.
      const those = (state: string) => trucks.filter(truck => truck.state === state)
      return c.json({ driving: those('driving').length, trucks, repairs: those('repair') })
    })

    webPages.add('/sider', 'Sider')
  },

  sample({ clock, db }, { conversation }) {
    const kinds = ['Grovbrød', 'Loff', 'Rugbrød', 'Rundstykker', 'Kneipp', 'Surdeigsbrød', 'Skoleboller']
    const bakers = ['Silje', 'Piotr', 'Jonas']
    for (let ago = 13; ago >= 0; ago -= 1) {
      const day = clock.iso(clock.now() - ago * DAY_MS).slice(0, 10)
      // Index 0 is Sunday, the quietest day, and Friday has the most with 1.3. A bare date is
      // parsed as UTC, so the weekday must be read in UTC too.
      const share = [0.45, 0.8, 0.75, 0.9, 1.1, 1.3, 1][new Date(day).getUTCDay()]!
      for (let tray = 0; tray < 14; tray += 1) {
        // The remainder spreads the trays between 36 and 64 loaves without chance, so a given day
        // and place in the run give the same figures again. The first tray of today has 143 % 29 =
        // 27, so 63 loaves before the share, and 82 on a Friday.
        const loaves = Math.round(share * (36 + ((tray * 17 + (13 - ago) * 11) % 29)))
        // A tray comes out every 12 minutes from 03:00; the fourteenth is out at 05:36.
        const minutes = 3 * 60 + tray * 12
        const time = [Math.floor(minutes / 60), minutes % 60].map(part => String(part).padStart(2, '0')).join(':')
        db.run(
          'INSERT INTO trays (day, kind, loaves, waste, oven, baker, out) VALUES (?, ?, ?, ?, ?, ?, ?)',
          day,
          kinds[tray % kinds.length],
          loaves,
          (tray + ago) % 4,
          `Ovn ${1 + (tray % 2)}`,
          bakers[tray % bakers.length],
          `${day}T${time}`,
        )
      }
    }
    const trucks = [
      ['Bil 3', 'Lina, på vei til Molde', 'driving'],
      ['Bil 7', 'Amund, venter på fergen i Vestnes', 'driving'],
      ['Bil 9', 'På gården', 'parked'],
      ['Bil 12', 'Kjell, over fjellet med kjettinger', 'driving'],
    ] as const
    for (const truck of trucks) db.run('INSERT INTO trucks (name, place, state) VALUES (?, ?, ?)', ...truck)

    const cake = conversation('Fredagskake')
    // Splits off the shortcuts and keeps the rest of the appearance, so that writing it back loses
    // nothing.
    const { quick_actions: actions = [], ...appearance } = JSON.parse(cake?.appearance ?? '{}') as {
      quick_actions?: { value: string }[]
    }
    // Returns from the whole of `sample`, so anything that doesn't depend on this conversation has
    // to come before it. A shortcut that is already there isn't added twice.
    if (!cake || actions.some(({ value }) => value === 'produksjon')) return
    const added = { kind: 'screen', label: 'Dagens produksjon', value: 'produksjon' }
    db.run(
      'UPDATE conversations SET appearance = ? WHERE id = ?',
      JSON.stringify({ ...appearance, quick_actions: [...actions, added] }),
      cake.id,
    )
  },
}

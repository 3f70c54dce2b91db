/*
 * Gathers what artifact pages need from the server into one area: tables and example data for
 * screens, and routes for the menu, live figures, screens, shown pages and writing. The menu and
 * the figures are answered here from fixed data, while the other routes are registered by their
 * own modules on the same app and core. Both routes here check that the person belongs to the
 * company before they look anything up.
 */
import { ENVIRONMENTS } from '../../../common/settings.ts'
import { Refusal } from '../../core/answers.ts'
import type { Area } from '../../core/core.ts'
import { readBody, text } from '../../core/request.ts'
import { screenRoutes, writeScreens, SCREEN_TABLES } from './screens.ts'
import { figuresOf } from './figures.ts'
import { pageRoutes } from './shownPages.ts'
import { writingRoutes } from './writing.ts'

/** The company's menu on the web. What has no label there is named by the client. */
const MENUS: Readonly<Record<string, readonly { key: string; label?: string; labelKey?: string; hidden?: boolean }[]>> = {
  solbakken: [
    { key: 'stores' },
    { key: 'production', label: 'Bakeriet' },
    { key: 'sales' },
    { key: 'purchasing' },
    { key: 'staff' },
    { key: 'accounting', labelKey: 'nav.accounting', hidden: true },
  ],
  fjordfrakt: [{ key: 'logistics' }, { key: 'fleet', labelKey: 'Bilparken' }, { key: 'accounting' }, { key: 'staff' }],
}

/** What artifact pages need beside the files that they are: the menu, live numbers, screens on the wall, and whoever writes them. */
export const artifactsArea: Area = {
  tables: SCREEN_TABLES,

  // The screens are written first, then a message that links to an example page at the stage
  // address.
  sample(core, example) {
    writeScreens(core, example)
    example.say('Kunngjøringer', example.email('Ingrid'), {
      clientToken: 'example-artifact',
      body: `Slik blir den nye nettbutikken: ${ENVIRONMENTS.stage}/s/zelto-artifacts?file=artifact-design&client=solbakken`,
    })
  },

  routes(app, core) {
    const { people } = core

    app.get('/api/menu', c => {
      const company = text(c.req.query('company'))
      people.requireCompany(c.var.me, company)
      // A company without a menu gets two empty lists, not a refusal.
      const modules = MENUS[company] ?? []
      // The same modules go out twice, in the same order: `nav` says what is hidden, `sections`
      // what things are called. A hidden module is in both, so a client has to read `nav` to leave
      // it out.
      return c.json({
        nav: modules.map(({ key, hidden = false }) => ({ section: key, hidden })),
        sections: modules.map(({ key, label, labelKey }) => ({ key, label, labelKey })),
      })
    })

    app.post('/api/commerce-analytics/owner/binding', async c => {
      const { client, binding } = await readBody(c)
      const company = text(client)
      people.requireCompany(c.var.me, company)
      // Belonging to the company is not enough here. This comes before the lookup, so someone who
      // doesn't lead gets 403 whether or not the figures exist.
      if (!people.leads(c.var.me)) throw new Refusal(403, 'Bare ledere ser disse tallene.')
      const figures = figuresOf(company, text(binding))
      if (!figures) throw new Refusal(404, 'Disse tallene finnes ikke.')
      // The time of the answer, since the figures themselves carry none.
      return c.json({ ...figures, as_of: core.clock.iso() })
    })

    screenRoutes(app, core)
    pageRoutes(app, core)
    writingRoutes(app, core)
  },
}

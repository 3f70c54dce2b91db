/*
 * Looks up a firm by its organisation number and turns it into a company of the workspace, with
 * the caller as an employee and two channels to start with. Both routes go through the same
 * lookup, so creating refuses the same numbers as searching does.
 */
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import { readBody, text } from '../core/request.ts'

/** Stands in for the national register. No real firm has a number that begins with 1. */
const REGISTER = [
  { org_no: '100100101', name: 'Solbakken Bakeri', address_line: 'Storgata 4', company_slug: 'solbakken' },
  { org_no: '100100102', name: 'Fjordfrakt Transport', address_line: 'Kaivegen 12', company_slug: 'fjordfrakt' },
  { org_no: '100100103', name: 'Havgløtt Fisk', address_line: 'Sjøgata 1', company_slug: 'havglott' },
  { org_no: '100100104', name: 'Lyngmo Regnskap', address_line: 'Bakkegata 22', company_slug: 'lyngmo' },
]

/** Firms of the national register become companies of the workspace. */
export const companiesArea: Area = {
  routes(app, core) {
    const { conversations, db, people } = core

    // Returns a firm or throws, so callers need no check of their own. The number must be nine
    // digits in a row: "100 100 101" is refused with a 400, while an unlisted "999999999" gives a
    // 404.
    const lookup = (value: unknown) => {
      const orgNo = text(value)
      if (!/^\d{9}$/.test(orgNo)) throw new Refusal(400, 'Organisasjonsnummeret må ha ni siffer.')
      const firm = REGISTER.find(({ org_no }) => org_no === orgNo)
      if (!firm) throw new Refusal(404, 'Fant ingen virksomhet med dette organisasjonsnummeret.')
      return firm
    }

    app.get('/api/workspace/lookup', c => {
      const firm = lookup(c.req.query('org_no'))
      const exists = Boolean(people.company(firm.company_slug))
      // `company_slug` stands after the spread on purpose: it replaces the register's slug with
      // null until the company exists here.
      return c.json({
        ...firm,
        postal_code: '6002',
        city: 'Ålesund',
        exists,
        member: exists && people.worksIn(c.var.me, firm.company_slug),
        company_slug: exists ? firm.company_slug : null,
      })
    })

    app.post('/api/workspace/create', async c => {
      const { company_slug: slug, name } = lookup((await readBody(c)).org_no)
      // The answer says whether the caller already works there, so the app can tell the two cases
      // apart.
      if (people.company(slug)) {
        const member = people.worksIn(c.var.me, slug)
        throw new Refusal(409, 'Firmaet er her allerede.', { code: 'company_exists', company_slug: slug, member })
      }
      // Company, employee and channels are made in one transaction, as a company without them
      // would be half set up.
      const general = db.transaction(() => {
        // Takes the next number within the insert itself: if the highest is 2, the new company
        // gets 3.
        db.run(
          'INSERT INTO companies (slug, name, company_no) SELECT ?, ?, max(company_no) + 1 FROM companies',
          slug,
          name,
        )
        db.run('INSERT INTO employees (email, company) VALUES (?, ?)', c.var.me, slug)
        const open = (title: string) =>
          conversations.create(c.var.me, { company: slug, kind: 'channel', members: [], title }).id
        open('Zuriruruz')
        // The id of this channel leaves the transaction as `general`, so it has to be the one
        // returned.
        return open('Generelt')
      })
      return c.json({ company_slug: slug, general_conversation_id: general })
    })
  },
}

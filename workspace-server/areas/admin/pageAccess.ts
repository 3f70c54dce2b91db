/*
 * Keeps which pages a person or a group may open in each company, and lets administrators read and
 * change it. Each pair of company and subject has at most one row, and a subject without a row
 * reads as `OPEN`. The row of a person names their groups, whose rules are answered beside the
 * person's own, in order and not merged. A change reads the whole access, alters a copy and writes
 * it all back.
 */
import { Refusal } from '../../core/answers.ts'
import type { App, Call, Core } from '../../core/core.ts'
import { readBody, text, texts, type Body } from '../../core/request.ts'
import { PAGES } from './pages.ts'

/**
 * The key over company and subject is what lets `writeAccess` replace a row instead of adding a
 * second one. Rules, blocked pages and groups are JSON text.
 */
export const ACCESS_TABLES = `
CREATE TABLE IF NOT EXISTS page_access (
  company TEXT NOT NULL, subject TEXT NOT NULL, rules TEXT NOT NULL, restricted INTEGER NOT NULL, blocked TEXT,
  groups TEXT NOT NULL, active INTEGER NOT NULL, PRIMARY KEY (company, subject)
) WITHOUT ROWID;
`

export type Rules = Readonly<Record<string, 'allow' | 'deny'>>

/** What holds for a person or a group in one company. */
export type Access = {
  rules: Rules
  /** What isn't allowed is closed. */
  restricted: boolean
  /** Pages that are closed by default. */
  blocked: string[] | null
  /** The subjects of a person's groups; the first one decides first. */
  groups: string[]
  active: boolean
}

/** Who may open which page. */
export function accessRoutes(app: App, core: Core) {
  const { db, people } = core

  // Returns the slug of a company that exists, or ends the request with 400.
  const companyOf = (slug: unknown) => {
    const company = people.company(text(slug))
    if (!company) throw new Refusal(400, 'Velg et selskap.')
    return company.slug
  }
  // Lets through only `user:` and the email of somebody who works in the company. `group:kontor`
  // doesn't match the pattern and is refused, so the rules of groups can't be changed through
  // these routes.
  const requireSubject = (company: string, subject: string) => {
    const email = /^user:(.+)$/.exec(subject)?.[1]
    if (!email || !people.find(email) || !people.worksIn(email, company)) {
      throw new Refusal(400, 'Personen hører ikke til i dette selskapet.')
    }
    return subject
  }

  app.get('/api/admin/users', c => {
    const company = companyOf(c.req.query('company'))
    // `active` is read for this company, so the same person may be active here and not in another
    // one.
    const users = people.colleagues(company).map(({ email, name, profile }) => {
      const { card } = JSON.parse(profile) as { card?: { department?: string } }
      return {
        email,
        display_name: name,
        active: readAccess(core, company, `user:${email}`).active,
        isSuperAdmin: people.isAdministrator(email),
        isCompanyAdmin: people.leads(email),
        companyRole: card?.department?.toLowerCase() ?? null,
        role: 'ansatt',
      }
    })
    return c.json({ users })
  })

  app.get('/api/access/pages/catalog', c => {
    // Called only to refuse an unknown company; the pages are the same for all.
    companyOf(c.req.query('company'))
    return c.json({ pages: PAGES })
  })

  // Shared by reading and changing, so both answer alike. If the person isn't restricted but one
  // group is, `restricted` is false and `effectiveRestricted` true. `blocked` is left out when it
  // is null, while an empty list is still sent.
  const answerRules = (c: Call, company: string, subject: string) => {
    const own = readAccess(core, company, subject)
    const groups = own.groups.map(group => readAccess(core, company, group))
    return c.json({
      rules: own.rules,
      inheritedRules: groups.map(group => group.rules),
      ...(own.blocked && { blocked: own.blocked }),
      effectiveRestricted: [own, ...groups].some(access => access.restricted),
      restricted: own.restricted,
    })
  }
  app.get('/api/access/pages/rules', c => {
    const company = companyOf(c.req.query('company'))
    return answerRules(c, company, requireSubject(company, text(c.req.query('subject'))))
  })
  app.put('/api/access/pages/rules', async c => {
    const body = await readBody(c)
    const company = companyOf(body.company)
    const subject = requireSubject(company, text(body.subject))
    const before = readAccess(core, company, subject)
    // Anything but true or false leaves the stored value as it was.
    const restricted = typeof body.restricted === 'boolean' ? body.restricted : before.restricted
    // `changed` throws on a bad rule before `writeAccess` is called, so a refused change writes
    // nothing. Spreading `before` carries over the groups, the blocked pages and `active`.
    writeAccess(db, company, subject, { ...before, rules: changed(before.rules, body), restricted })
    return answerRules(c, company, subject)
  })
}

function changed(before: Rules, { clear, set }: Body): Rules {
  // A copy is needed, since the rules may be those of the shared `OPEN`, and a change there would
  // reach every subject without a row.
  const rules = { ...before }
  const requirePage = (href: string) => {
    if (!PAGES.some(page => page.href === href)) throw new Refusal(400, `Siden ${href} finnes ikke.`)
    return href
  }
  // Clearing comes first, so a page named in both `clear` and `set` ends with the rule from `set`.
  for (const href of texts(clear)) delete rules[requirePage(href)]
  for (const [href, effect] of Object.entries((set ?? {}) as Body)) {
    if (effect !== 'allow' && effect !== 'deny') throw new Refusal(400, 'En regel åpner eller stenger.')
    rules[requirePage(href)] = effect
  }
  return rules
}

/**
 * Holds for a subject without a row, and fills in what `writeAccess` isn't given. `readAccess`
 * hands out this very object, so nobody may alter it.
 */
const OPEN: Access = { rules: {}, restricted: false, blocked: null, groups: [], active: true }

function readAccess({ db }: Core, company: string, subject: string): Access {
  const row = db.get<{ rules: string; restricted: number; blocked: string | null; groups: string; active: number }>(
    'SELECT * FROM page_access WHERE company = ? AND subject = ?',
    company,
    subject,
  )
  if (!row) return OPEN
  return {
    rules: JSON.parse(row.rules) as Rules,
    restricted: row.restricted === 1,
    blocked: row.blocked === null ? null : (JSON.parse(row.blocked) as string[]),
    groups: JSON.parse(row.groups) as string[],
    active: row.active === 1,
  }
}

/**
 * Fields left out fall back to `OPEN`, not to what is stored. To change a part, pass the rest of
 * the old access along, as the PUT route does.
 */
export function writeAccess(db: Core['db'], company: string, subject: string, access: Partial<Access>) {
  const { active, blocked, groups, restricted, rules } = { ...OPEN, ...access }
  db.run(
    `INSERT OR REPLACE INTO page_access (company, subject, rules, restricted, blocked, groups, active)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
    company,
    subject,
    JSON.stringify(rules),
    restricted ? 1 : 0,
    blocked && JSON.stringify(blocked),
    JSON.stringify(groups),
    active ? 1 : 0,
  )
}

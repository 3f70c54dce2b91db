/*
 * Keeps track of which customers may buy on credit in each company, and serves the API through
 * which approvers decide cases, block customers, set limits and warn of closures. The API handlers
 * go through `enter`, which checks the caller and settles closures past their deadline, before
 * they read a customer, so answers already show what a deadline did. Changes to a customer are
 * paired with a line in its thread inside one transaction. A closure lives as JSON text in the
 * customer row, read with `closureOf` and written with `setClosure`.
 */
import { html } from 'hono/html'
import { calendarAddDays } from '../../../common/calendarDays.ts'
import { Refusal } from '../../core/answers.ts'
import type { Area, Call, Core } from '../../core/core.ts'
import { pageSize, readBody, text, texts, type Body } from '../../core/request.ts'
import { page } from '../signInPage.ts'
import { sampleCredit } from './sample.ts'
import { addToThread } from './thread.ts'

/**
 * Stays on the customer after it is paid, executed or cancelled, until a new warning overwrites
 * it, so check `status` and not just whether there is a closure. The deadline is a plain day,
 * YYYY-MM-DD.
 */
export type Closure = {
  status: 'scheduled' | 'executed' | 'paid' | 'cancelled'
  deadline: string
  channels: string[]
  reason: string
}
/**
 * A row of `credit_customers`. The number is unique only together with the company, and the flags
 * are 0 or 1. `closure` is JSON text here, not a `Closure`.
 */
export type Customer = {
  company: string
  customer_no: string
  name: string
  credit_denied: number
  dnb_rating: string | null
  outstanding: number
  overdue: number
  open_entry_count: number
  max_days_overdue: number
  credit_limit: number | null
  is_active: number
  closure: string | null
  /** How the example behaves: `exempt`, `silent` (Visma doesn't answer), `unreachable`, `pays` (once it is warned). */
  ways: string
}
/**
 * `about` and `context` hold JSON text. What is in `about` is laid out beside the row's own fields
 * when a case is answered.
 */
type Case = {
  id: string
  company: string
  customer_no: string
  action: string
  status: string
  about: string
  context: string
  decided_by: string | null
  decision_note: string | null
  error: string | null
}

const BASE = '/api/credit-control'
/**
 * The status a decision leads to, by the case's action. Any action but STENG uses `other`. The
 * outcome `executed` is what blocks the customer: approving a STENG case does so, while another
 * case needs `block_anyway`. A decision missing from the row is refused.
 */
const OUTCOMES: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  STENG: { approve: 'executed', reject: 'rejected', skip: 'skipped' },
  other: { approve: 'approved', block_anyway: 'executed', skip: 'skipped' },
}

/** Customers who don't pay: what they owe, whether they get credit, and the cases about that. */
export const creditArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS credit_roles (email TEXT PRIMARY KEY, role TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS credit_customers (
  company TEXT NOT NULL, customer_no TEXT NOT NULL, name TEXT NOT NULL, credit_denied INTEGER NOT NULL, dnb_rating TEXT,
  outstanding REAL NOT NULL, overdue REAL NOT NULL, open_entry_count INTEGER NOT NULL, max_days_overdue INTEGER NOT NULL,
  credit_limit REAL, is_active INTEGER NOT NULL, closure TEXT, ways TEXT NOT NULL, PRIMARY KEY (company, customer_no)
);
CREATE TABLE IF NOT EXISTS credit_cases (
  id TEXT PRIMARY KEY, company TEXT NOT NULL, customer_no TEXT NOT NULL, action TEXT NOT NULL, status TEXT NOT NULL,
  about TEXT NOT NULL, context TEXT NOT NULL, decided_by TEXT, decision_note TEXT, error TEXT
);
CREATE TABLE IF NOT EXISTS credit_thread (
  number INTEGER PRIMARY KEY, company TEXT NOT NULL, customer_no TEXT NOT NULL, at TEXT NOT NULL, item TEXT NOT NULL
);
`,

  routes(app, core) {
    const { clock, db, people } = core
    const refuse = (status: number, detail: string) => new Refusal(status, detail, { detail })

    /** Fails for whoever may not see, or not change, how a company's customers pay. */
    function enter(c: Call, company: string, role?: 'approver'): string {
      // Having a role is not enough: the caller must also work in the company. Someone without a
      // row in `credit_roles` gets `undefined` here and the same 403.
      const own = db.get<{ role: string }>('SELECT role FROM credit_roles WHERE email = ?', c.var.me)?.role
      if (!own || !people.worksIn(c.var.me, company)) throw refuse(403, 'Du har ikke tilgang til kredittkontroll i dette selskapet.')
      if (role && own !== role) throw refuse(403, 'Dette krever rollen «approver».')
      // No timer settles closures. They are settled when somebody with access asks for something,
      // which has to happen before the handler reads the customer.
      settleClosures(core)
      return company
    }
    const customerOf = (company: string, no: string | undefined): Customer => {
      const sql = 'SELECT * FROM credit_customers WHERE company = ? AND customer_no = ?'
      const customer = db.get<Customer>(sql, company, no)
      if (!customer) throw refuse(404, 'Kunden finnes ikke i dette selskapet.')
      return customer
    }
    // The company is part of the lookup, so the id of another company's case gives 404, like an id
    // that doesn't exist.
    const caseOf = (company: string, id: string | undefined): Case => {
      const found = db.get<Case>('SELECT * FROM credit_cases WHERE id = ? AND company = ?', id, company)
      if (!found) throw refuse(404, 'Saken finnes ikke.')
      return found
    }
    // Returns the trimmed reason. One of nothing but spaces counts as missing and gives 400.
    const reasonIn = (value: unknown): string => {
      const reason = text(value).trim()
      if (!reason) throw refuse(400, 'Begrunnelse er påkrevd.')
      return reason
    }
    // Changes the flag and notes it in the thread. It opens no transaction itself, so callers wrap
    // it in one to keep the two together.
    const deny = (customer: Customer, isDenied: boolean, reason: string) => {
      db.run(
        'UPDATE credit_customers SET credit_denied = ? WHERE company = ? AND customer_no = ?',
        isDenied,
        customer.company,
        customer.customer_no,
      )
      addToThread(core, customer, { kind: 'notice', label: `Kreditten er ${isDenied ? 'sperret' : 'åpnet'}: ${reason}` })
    }

    app.get(`${BASE}/cases/:id`, c => {
      const company = enter(c, text(c.req.query('company')))
      // Takes the two JSON texts out of the row, so that they go out parsed and not as strings.
      const { about, context, ...found } = caseOf(company, c.req.param('id'))
      const customer = customerOf(company, found.customer_no)
      // The queue is in the order the cases were added. A case no longer pending isn't found, and
      // -1 + 1 gives 0, which `||` turns into null. In the sample, `k-moa` is number 3 of 3, while
      // `k-grillbar` has position null and total 3.
      const waiting = db
        .all<{ id: string }>(`SELECT id FROM credit_cases WHERE company = ? AND status = 'pending' ORDER BY rowid`, company)
        .map(({ id }) => id)
      const role = db.get<{ role: string }>('SELECT role FROM credit_roles WHERE email = ?', c.var.me)?.role
      return c.json({
        case: {
          ...found,
          ...(JSON.parse(about) as object),
          customer_name: customer.name,
          overdue: customer.overdue,
          max_days_overdue: customer.max_days_overdue,
          credit_limit: customer.credit_limit,
          was_blocked: Boolean(customer.credit_denied),
        },
        queue: { position: waiting.indexOf(found.id) + 1 || null, total: waiting.length },
        context: JSON.parse(context) as unknown,
        can_decide: role === 'approver',
        closure: closureOf(customer),
      })
    })

    app.post(`${BASE}/cases/:id/decide`, async c => {
      // The company is in the body, so the body has to be read before access can be checked.
      const body = await readBody(c)
      const company = enter(c, text(body.company), 'approver')
      const found = caseOf(company, c.req.param('id'))
      const note = reasonIn(body.note)
      const outcome = (OUTCOMES[found.action] ?? OUTCOMES['other']!)[text(body.decision)]
      if (!outcome) throw refuse(400, 'Denne beslutningen passer ikke til saken.')
      // Comes after the check of the decision, so an unfitting decision gives 400 even when the
      // case is already settled.
      if (found.status !== 'pending') throw refuse(409, 'Saken er alt avgjort.')
      const customer = customerOf(company, found.customer_no)
      // A block has to reach Visma, and for a `silent` customer it doesn't. Rejecting, skipping or
      // plain approval never gets that far, so those succeed for such a customer too.
      const isLost = outcome === 'executed' && customer.ways.includes('silent')
      db.transaction(() => {
        db.run(
          'UPDATE credit_cases SET status = ?, decided_by = ?, decision_note = ?, error = ? WHERE id = ?',
          isLost ? 'exec_failed' : outcome,
          c.var.me,
          note,
          isLost ? 'Visma svarte ikke innen 30 sekunder.' : null,
          found.id,
        )
        if (outcome === 'executed' && !isLost) deny(customer, true, note)
      })
      // Thrown after the transaction, so that `exec_failed` and its error are kept. The case is
      // then no longer pending, and deciding it again gives 409.
      if (isLost) throw refuse(502, 'Visma svarte ikke.')
      return c.json({ ok: true })
    })

    app.get(`${BASE}/customers/:no`, c => {
      // `ways` steers the example and stays out of the answer. `is_active` goes out as
      // `brreg_live.active` instead.
      const { is_active, ways: _ways, company: _company, ...customer } = customerOf(enter(c, text(c.req.query('company'))), c.req.param('no'))
      // Without a limit, or with a limit of 0, the utilization is null, which avoids dividing by
      // zero. Fjellstua owes 25 100 of 25 000, which gives 100.4.
      const { credit_limit: limit, outstanding } = customer
      return c.json({
        ...customer,
        limit_utilization_pct: limit ? (outstanding / limit) * 100 : null,
        closure: closureOf(customer),
        brreg_live: { active: Boolean(is_active) },
      })
    })

    /** Whoever may change a customer, the customer, and why. */
    async function change(c: Call): Promise<{ customer: Customer; reason: string; body: Body }> {
      const body = await readBody(c)
      // Access is checked first, then the customer, and the reason last, so a caller without
      // rights gets 403 whatever else is wrong with the request.
      const customer = customerOf(enter(c, text(body.company), 'approver'), c.req.param('no'))
      return { customer, reason: reasonIn(body.reason), body }
    }
    app.post(`${BASE}/customers/:no/block`, async c => {
      const { customer, reason, body } = await change(c)
      // Blocking a blocked customer answers ok and adds nothing to the thread. The exemption is
      // then not checked either, so repeating a forced block needs no `force`.
      if (!customer.credit_denied) {
        if (customer.ways.includes('exempt') && body.force !== true) throw refuse(409, 'Kunden er unntatt fra sperring.')
        db.transaction(() => deny(customer, true, reason))
      }
      return c.json({ ok: true })
    })
    app.post(`${BASE}/customers/:no/unblock`, async c => {
      const { customer, reason, body } = await change(c)
      if (customer.credit_denied) {
        // Opening credit for an inactive business takes `force: true`. The comparison is strict,
        // so the text "true" doesn't count.
        if (!customer.is_active && body.force !== true) throw refuse(409, 'Foretaket er ikke aktivt i Brønnøysund.')
        db.transaction(() => deny(customer, false, reason))
      }
      return c.json({ ok: true })
    })

    app.post(`${BASE}/customers/:no/credit-limit`, async c => {
      const { customer, reason, body: { credit_limit: limit } } = await change(c)
      // The limit must be a JSON number, as text such as "500" is refused. A limit of 0 is
      // allowed.
      if (typeof limit !== 'number' || !Number.isFinite(limit) || limit < 0) throw refuse(400, 'Kredittgrensen må være 0 kr eller mer.')
      db.transaction(() => {
        const sql = 'UPDATE credit_customers SET credit_limit = ? WHERE company = ? AND customer_no = ?'
        db.run(sql, limit, customer.company, customer.customer_no)
        addToThread(core, customer, { kind: 'notice', label: `Ny kredittgrense, ${limit} kr: ${reason}` })
      })
      return c.json({ ok: true })
    })

    app.post(`${BASE}/customers/:no/closure`, async c => {
      const { customer, reason, body } = await change(c)
      const days = Number(body.days)
      // Unknown channels are dropped, not refused. The request fails only when neither email nor
      // sms is left.
      const channels = texts(body.channels).filter(channel => channel === 'email' || channel === 'sms')
      if (!Number.isInteger(days) || days < 1 || days > 30) throw refuse(400, 'Fristen må være fra 1 til 30 dager.')
      if (channels.length === 0) throw refuse(400, 'Velg minst én kanal.')
      // A closure that was paid or cancelled doesn't stand in the way of a new one. Only a
      // scheduled one does.
      if (customer.credit_denied || customer.ways.includes('exempt') || closureOf(customer)?.status === 'scheduled') {
        throw refuse(409, 'Kunden er alt sperret, unntatt, eller har en varslet stenging.')
      }
      // The bounce is noted before the refusal, so the thread shows the attempt, while the
      // customer gets no closure.
      if (customer.ways.includes('unreachable')) {
        addToThread(core, customer, { kind: 'bounce', recipient: `post@kunde${customer.customer_no}.example` })
        throw refuse(502, 'Varselet nådde ikke kunden, så ingen stenging er planlagt.')
      }
      const closure: Closure = {
        status: 'scheduled', deadline: calendarAddDays(clock.iso().slice(0, 10), days), channels, reason,
      }
      // Leaves two lines in the thread: the closure, from `setClosure`, and the notice sent to the
      // customer.
      db.transaction(() => {
        setClosure(core, customer, closure)
        addToThread(core, customer, { kind: 'notice', label: 'Varsel om stenging', delivery: 'accepted' })
      })
      return c.json({ closure })
    })
    app.post(`${BASE}/customers/:no/closure/cancel`, async c => {
      const { customer, reason } = await change(c)
      const closure = closureOf(customer)
      if (closure?.status !== 'scheduled') throw refuse(409, 'Ingen stenging er varslet.')
      // The reason for cancelling replaces the reason for the warning, while deadline and channels
      // are kept.
      db.transaction(() => setClosure(core, customer, { ...closure, status: 'cancelled', reason }))
      return c.json({ ok: true })
    })

    app.get(`${BASE}/customers/:no/thread`, c => {
      const company = enter(c, text(c.req.query('company')))
      const { customer_no: no } = customerOf(company, c.req.param('no'))
      // Newest first. Lines written at the same moment, such as a closure and its notice, are told
      // apart by `number`.
      const all = db.all<{ at: string; item: string }>(
        'SELECT at, item FROM credit_thread WHERE company = ? AND customer_no = ? ORDER BY at DESC, number DESC',
        company,
        no,
      )
      // The page is cut here and not in the query, because `total` counts the whole thread.
      const items = all.slice(0, pageSize(c)).map(({ at, item }) => ({ at, ...(JSON.parse(item) as object) }))
      const isReady = company === 'solbakken'
      const detail = isReady ? null : 'Kredittpostkassen er ikke koblet til, så svar fra kunden mangler her.'
      return c.json({ items, total: all.length, inbox: { ready: isReady, detail } })
    })

    app.get('/kredittkontroll', c => {
      const { case: id, client, doc } = c.req.query()
      const what = id ? `saken ${id}` : doc ? `kunde ${doc}` : 'alle kunder'
      // The `html` template escapes what comes from the query, and leaves out the company when
      // `client` is missing.
      return page(c, html`<h1>Kredittkontroll</h1><p>Her er ${what}${client && ` hos ${client}`} på nettet. Prøvemiljøet har bare denne siden.</p>`, 200, 'Kredittkontroll')
    })
  },

  sample: sampleCredit,
}

const closureOf = ({ closure }: Pick<Customer, 'closure'>) => (closure ? (JSON.parse(closure) as Closure) : null)

/**
 * Replaces the whole closure and notes its status in the thread. The `customer` passed in keeps
 * its old closure text.
 */
function setClosure(core: Core, customer: Customer, closure: Closure): void {
  const sql = 'UPDATE credit_customers SET closure = ? WHERE company = ? AND customer_no = ?'
  core.db.run(sql, JSON.stringify(closure), customer.company, customer.customer_no)
  const { deadline, status } = closure
  addToThread(core, customer, { kind: 'closure', deadline, status })
}

/** On the morning after a deadline the customer has paid, or gets no more credit. */
function settleClosures(core: Core): void {
  const { clock, db } = core
  // Looks through all companies, not just the one asked about. The quotes in the pattern match the
  // status as `JSON.stringify` writes it. Quotes inside a reason are stored with a backslash, so a
  // reason can't match.
  const sql = `SELECT * FROM credit_customers WHERE closure LIKE '%"scheduled"%'`
  for (const customer of db.all<Customer>(sql)) {
    const closure = closureOf(customer)!
    // Compares ISO texts, which sort by time. With the deadline 2030-03-12, nothing happens until
    // 2030-03-13T06:00.
    if (clock.iso() < `${calendarAddDays(closure.deadline, 1)}T06:00`) continue
    // Paying removes what is overdue and leaves the rest: Kafé Måken goes from 24 650 to 6 200
    // once 18 450 is paid. SQL reads the old `overdue` on the right-hand side, so setting it to 0
    // in the same statement doesn't disturb the subtraction.
    const hasPaid = customer.ways.includes('pays')
    db.transaction(() => {
      db.run(
        hasPaid
          ? `UPDATE credit_customers SET outstanding = outstanding - overdue, overdue = 0, max_days_overdue = 0
             WHERE company = ? AND customer_no = ?`
          : 'UPDATE credit_customers SET credit_denied = 1 WHERE company = ? AND customer_no = ?',
        customer.company,
        customer.customer_no,
      )
      // Takes the closure out of `scheduled`, so the next request doesn't settle it again. It
      // shares the transaction with the change above so that neither can stand alone.
      setClosure(core, customer, { ...closure, status: hasPaid ? 'paid' : 'executed' })
    })
  }
}

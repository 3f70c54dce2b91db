/*
 * Declares the bank's tables and serves two groups of routes: the JSON API under /api/zelto-pay,
 * for employees of a company, and the signing page, for whoever holds a token. The ledger reads
 * what clients see, while the approvals change payments. Both groups call approvals.goOn before
 * they read, as expired approvals and due settlements are handled on request. An order returns the
 * page's address, and the answer given there ends the approval.
 */
import { html } from 'hono/html'
import type { MiddlewareHandler } from 'hono'
import { refusal } from '../../core/answers.ts'
import type { Area, Call } from '../../core/core.ts'
import { pageSize, readBody, text, texts, whole } from '../../core/request.ts'
import { page } from '../signInPage.ts'
import { createApprovals, type ApprovalRow } from './approvals.ts'
import { createLedger } from './ledger.ts'
import { writeBankSample } from './sample.ts'

/** How many entries the summary has. */
const LATEST = 2000

/** Accounts, their entries, and payments that the bank wants signed. */
export const bankArea: Area = {
  // Sums are whole øre or cents.
  tables: `
CREATE TABLE IF NOT EXISTS bank_connections (company TEXT PRIMARY KEY, connected INTEGER NOT NULL, synced_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS bank_accounts (
  company TEXT NOT NULL, id TEXT NOT NULL, name TEXT NOT NULL, bban TEXT NOT NULL, currency TEXT NOT NULL,
  opening INTEGER NOT NULL, balance_at TEXT NOT NULL, entries_from TEXT, synced_at TEXT NOT NULL, PRIMARY KEY (company, id)
);
CREATE TABLE IF NOT EXISTS bank_entries (
  key INTEGER PRIMARY KEY, company TEXT NOT NULL, account TEXT NOT NULL, day TEXT NOT NULL, cents INTEGER NOT NULL,
  name TEXT, about TEXT, reference TEXT, is_booked INTEGER NOT NULL, is_signed INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS bank_entries_by_account ON bank_entries (company, account, day);
CREATE TABLE IF NOT EXISTS payments (
  company TEXT NOT NULL, payment_id TEXT NOT NULL, account TEXT NOT NULL, to_name TEXT NOT NULL, cents INTEGER NOT NULL,
  due_date TEXT NOT NULL, status TEXT NOT NULL, status_at TEXT NOT NULL, status_reason_text TEXT,
  created_by TEXT NOT NULL, kid TEXT, approval TEXT, settles_at INTEGER, PRIMARY KEY (company, payment_id)
);
CREATE TABLE IF NOT EXISTS payment_approvals (
  id TEXT PRIMARY KEY, company TEXT NOT NULL, state TEXT NOT NULL, token TEXT, asked_at INTEGER NOT NULL
);
`,

  // The ledger is shared with the approvals, so the signing page shows payments in the same form
  // as the API.
  routes(app, core) {
    const { people, webPages } = core
    const ledger = createLedger(core)
    const approvals = createApprovals(core, ledger)
    const companyOf = (c: Call) => text(c.req.query('company'))

    // Guards the API by the company in the query, so handlers behind it can use companyOf without
    // checking again. An unknown company and one where the caller doesn't work get the same 403.
    const requireCompany: MiddlewareHandler<{ Variables: { me: string } }> = async (c, next) => {
      const company = companyOf(c)
      if (!people.company(company) || !people.worksIn(c.var.me, company)) {
        throw refusal(403, 'Du har ikke tilgang til banken i dette firmaet.')
      }
      // Runs after the check and before the handler, so the answer already holds what fell due,
      // such as a payment signed 30 seconds ago.
      approvals.goOn()
      await next()
    }
    // Has to stand before the routes below: Hono runs handlers in the order in which they were
    // added.
    app.use('/api/zelto-pay/*', requireCompany)

    app.get('/api/zelto-pay/status', c => c.json({ configured: ledger.connectionOf(companyOf(c)) !== undefined }))

    // Works without a connection too: the flags are then false and last_sync_at is null.
    app.get('/api/zelto-pay/summary', c => {
      const company = companyOf(c)
      const connection = ledger.connectionOf(company)
      const accounts = ledger.accountsOf(company)
      // Balances are added in whole cents for each currency and divided once at the end, so
      // fractions don't drift: 0.1 and 0.2 become 10 + 20 = 30, then 0.3. Currencies are not
      // mixed, so a company with NOK and EUR accounts gets two totals.
      return c.json({
        connection: { configured: connection !== undefined, connected: connection?.connected === 1 },
        accounts,
        entries: ledger.entriesOf(company, { limit: LATEST }),
        payments: ledger.paymentsOf(company),
        totals: {
          balances_by_currency: [...new Set(accounts.map(account => account.balance_currency))].map(currency => ({
            currency,
            booked: accounts
              .filter(account => account.balance_currency === currency)
              .reduce((sum, account) => sum + Math.round(account.balance_booked * 100), 0) / 100,
          })),
          last_sync_at: connection?.synced_at ?? null,
        },
      })
    })

    app.get('/api/zelto-pay/accounts/:id/entries', c => {
      const company = companyOf(c)
      const account = c.req.param('id')
      // Without this check an unknown account would give an empty list, as if it merely had no
      // entries.
      if (!ledger.accountsOf(company).some(one => one.ztl_account_id === account)) {
        throw refusal(404, 'Kontoen finnes ikke.')
      }
      // Missing days stay undefined, so that entriesOf puts in its own open bounds.
      const { from, to, offset } = c.req.query()
      return c.json({ entries: ledger.entriesOf(company, { account, from, to, limit: pageSize(c), offset: whole(offset) }) })
    })

    app.get('/api/zelto-pay/payments/approvals/:id', c => {
      const approval = approvals.find(companyOf(c), c.req.param('id'))
      if (!approval) throw refusal(404, 'Godkjenningen finnes ikke.')
      return c.json(answer(c, approval))
    })

    app.get('/api/zelto-pay/payments/:id', c => {
      // Searching the company's own list makes another company's payment a 404 like an unknown
      // one.
      const payment = ledger.paymentsOf(companyOf(c)).find(one => one.payment_id === c.req.param('id'))
      if (!payment) throw refusal(404, 'Betalingen finnes ikke.')
      return c.json({ payment })
    })

    app.post('/api/zelto-pay/payments/approve', async c => {
      const { company, payment_ids: ids } = await readBody(c)
      // The guard saw only the company in the query. The body has to name the same one, since the
      // order is made for the company in the body.
      if (company !== companyOf(c)) throw refusal(400, 'Betalingen og forespørselen gjelder ikke samme firma.')
      return c.json(answer(c, approvals.ask(text(company), texts(ids))))
    })

    // The address of the signing page is there only with a token, thus while the approval waits.
    // It is built on the request's own URL, so it leads to the host that the client called.
    const answer = (c: Call, { id, state, token }: ApprovalRow) => ({
      id,
      status: { waiting: 'Venter på signering', signed: 'Signert', cancelled: 'Avbrutt' }[state],
      ...(token && { sca: { url: new URL(`/bank/signering/${token}`, c.req.url).href } }),
    })

    // The bank's own page. It knows the person by the token alone, since they come from a browser without a login here.
    const [path, title] = ['/bank/signering/:token', 'Signering i banken']
    // Unknown, answered and expired tokens all end here with a 404, because end clears the token
    // and the lookup then finds nothing.
    const ended = (c: Call) =>
      page(c, html`<h1>${title}</h1><p>Denne signeringen er avsluttet. Gå tilbake til Zelto Chat.</p>`, 404, title)
    app.get(path, c => {
      // The guard for the API doesn't cover this path, so the page has to let old approvals expire
      // itself.
      approvals.goOn()
      const approval = approvals.byToken(text(c.req.param('token')))
      if (!approval) return ended(c)
      return page(c, html`<h1>${title}</h1>
        ${approvals.paymentsOf(approval).map(({ to_name, amount, currency }) =>
          html`<p>Til <strong>${to_name}</strong><br />${amount.toLocaleString('nb-NO', { minimumFractionDigits: 2 })} ${currency}</p>`)}
        <form method="post">
          <button name="answer" value="sign">Signer</button>
          <button name="answer" value="cancel">Avbryt</button>
        </form>`, 200, title)
    })
    app.post(path, async c => {
      // Needed again here: the ten minutes may have run out while the page stood open.
      approvals.goOn()
      const approval = approvals.byToken(text(c.req.param('token')))
      if (!approval) return ended(c)
      // Whatever isn't exactly sign cancels, a form without an answer included.
      const isSigned = (await c.req.parseBody()).answer === 'sign'
      // Signing doesn't move money yet. It sets the time to settle, and a later goOn writes the
      // entry.
      approvals.end(approval, isSigned ? 'signed' : 'cancelled')
      const news = isSigned ? 'Takk! Betalingen er signert.' : 'Signeringen er avbrutt. Ingenting er betalt.'
      return page(c, html`<h1>${title}</h1><p>${news} Gå tilbake til Zelto Chat.</p>`, 200, title)
    })
    webPages.add('/s/zelto-pay', 'Pay')
  },

  sample: writeBankSample,
}

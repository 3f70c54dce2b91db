/*
 * Shows a company's vouchers as a queue and one at a time as a card, and books a voucher when
 * somebody approves it. The status has its own column, the rest of the voucher is JSON, and
 * balance, obstacles, checks and hash are worked out at each reading. The card hands out a hash of
 * the lines, and an approval must bring it back, so that nobody books lines other than those they
 * saw. Card and approval both ask obstacleTo, so they refuse a voucher for the same reasons.
 */
import { createHash } from 'node:crypto'
import { refusal } from '../../core/answers.ts'
import { CommandEnded, type Command } from '../../core/commands.ts'
import type { Area, Call } from '../../core/core.ts'
import { optionalText, text } from '../../core/request.ts'
import { sampleVouchers } from './sample.ts'

const BASE = '/api/voucher-workbench'
/**
 * The statuses counted in the queue's summary. A voucher with another status, such as
 * `under-flytting`, has no count of its own but is still among the items and in the waiting total.
 */
const BUCKETS = ['trenger-deg', 'til-godkjenning', 'til-attest', 'klar-fra-regel', 'bokfort']
/** How long the accounting system takes. */
const POSTING_MS = 4000

type Texts = Readonly<Record<string, string | null>>
export type VoucherLine = {
  line_id: string
  line_no: number
  /** Empty while somebody has to find one. */
  account_no: string
  account_name: string
  vat_code?: string | null
  vat_code_name?: string | null
  text: string
  side: 'debit' | 'credit'
  /**
   * `side` decides which sum the amount is added to; balanceOf subtracts credit from debit.
   */
  amount: number
  source: { kind: string; label: string }
  suggestion?: { account_no: string; account_name: string; source: { label: string } }
}
type Header = {
  voucher_series_no: string
  value_date: string
  invoice_no: string
  invoice_date: string
  due_date: string
  received_date: string
  amount: number
  currency: string
  kid: string
  buyer_reference: string
}
export type Voucher = {
  doc: string
  batch_no: string
  status_reason: string | null
  waiting_on: string | null
  /** `odd` has outcomes that no client knows. */
  checks: 'run' | 'failed' | 'odd'
  header: Header
  supplier: Texts
  rule_suggestions: readonly unknown[]
  lines: readonly VoucherLine[]
  original: { document_id: string | null; reason: string | null; files: readonly unknown[] }
}
/**
 * `voucher` is the Voucher as JSON. Booking changes only the status column beside it.
 */
type Row = { company: string; doc: string; status: string; voucher: string }

/** What waits for the books, as the accounting system knows it. */
export const vouchersArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS vouchers (
  company TEXT NOT NULL, doc TEXT NOT NULL, status TEXT NOT NULL, voucher TEXT NOT NULL, PRIMARY KEY (company, doc)
) WITHOUT ROWID;
`,

  routes(app, core) {
    const { clock, commands, db, people, webPages } = core

    // Both reading routes begin here, so the access check and commands.settle() come before any
    // row is read.
    const companyOf = (c: Call) => {
      const company = text(c.req.query('company'))
      if (!people.worksIn(c.var.me, company)) throw refusal(403, 'Du har ikke tilgang til dette firmaet.')
      commands.settle()
      return company
    }
    // Sorts doc as text, which is the order of the numbers only while they have equally many
    // digits: `9999` would come after `20417`. The voucher's fields are spread over the row's.
    const listOf = (company: string) =>
      db.all<Row>('SELECT * FROM vouchers WHERE company = ? ORDER BY doc', company).map(row => ({ ...row, ...(JSON.parse(row.voucher) as Voucher) }))
    // Whole days from the given date to today: 3 for three days ago, -3 for three days ahead. The
    // time of day is cut off first, so the answer doesn't change during the day. The queue turns
    // the sign for days_to_due.
    const daysSince = (day: string) => Math.round((Date.parse(clock.iso().slice(0, 10)) - Date.parse(day)) / 86_400_000)
    // Open to those who lead according to people.leads, and to those whose profile card says
    // `Økonomi`. A person without a profile is read as an empty one and has only the first way in.
    const mayApprove = (me: string) => {
      const { card } = JSON.parse(people.find(me)?.profile ?? '{}') as { card?: { department?: string } }
      return people.leads(me) || card?.department === 'Økonomi'
    }

    app.get(`${BASE}/queue`, c => {
      const company = companyOf(c)
      const name = people.company(company)?.name
      if (!name || company === 'direct') throw refusal(404, 'Firmaet har ingen bilag.')
      const all = listOf(company).map(voucher => {
        const { doc, header, status, supplier, waiting_on } = voucher
        return {
          doc,
          status,
          supplier: { name: supplier.name },
          amount: header.amount,
          currency: header.currency,
          days_to_due: -daysSince(header.due_date),
          balanced: balanceOf(voucher).balanced,
          waiting_days: daysSince(header.received_date),
          waiting_on: waiting_on ? { label: waiting_on } : null,
        }
      })
      // Everything not yet booked, also what can't be approved now.
      const waiting = all.filter(({ status }) => status !== 'bokfort')
      const wanted = optionalText(c.req.query('status'))
      // The status filter narrows only the items; the summary covers all the company's vouchers.
      // waiting_total adds only amounts in NOK, since nothing here converts currencies, but the
      // other counts include every currency. A voucher due today has 0 days left and isn't
      // overdue.
      return c.json({
        items: all.filter(({ status }) => !wanted || status === wanted),
        summary: {
          waiting_total: cents(waiting.filter(({ currency }) => currency === 'NOK').map(({ amount }) => amount)),
          currency: 'NOK',
          overdue_count: waiting.filter(({ days_to_due }) => days_to_due < 0).length,
          unbalanced_count: waiting.filter(({ balanced }) => !balanced).length,
          counts: Object.fromEntries(BUCKETS.map(bucket => [bucket, all.filter(({ status }) => status === bucket).length])),
        },
        company,
        company_name: name,
        fetched_at: clock.iso(),
      })
    })

    app.get(`${BASE}/card`, c => {
      const company = companyOf(c)
      const row = db.get<Row>('SELECT * FROM vouchers WHERE company = ? AND doc = ?', company, text(c.req.query('doc')))
      if (!row) throw refusal(404, 'Bilaget finnes ikke i Visma lenger.')
      const voucher = JSON.parse(row.voucher) as Voucher
      // The stored `checks` is only a switch for checksOf, whose result takes its place below.
      // waiting_on reaches the client through the reason.
      const { checks: _checks, waiting_on: _waitingOn, ...shown } = voucher
      // An obstacle in the voucher is told before a lacking right to approve. Null means that the
      // button is enabled.
      const reason = obstacleTo(row.status, voucher) ?? (mayApprove(c.var.me) ? null : 'Du har ikke rett til å godkjenne bilag.')
      return c.json({
        ...shown,
        status: row.status,
        lines_hash: hashOf(voucher),
        balance: balanceOf(voucher),
        checks: checksOf(voucher),
        notes: voucher.header.currency === 'NOK' ? [] : ['Beløpet regnes om til kroner når bilaget bokføres.'],
        primary_action: { enabled: reason === null, reason, label: 'Godkjenn og bokfør' },
      })
    })

    // Used as the command's check and again at the start of its work, so the voucher has passed
    // every test at the moment it is booked. Each failure is thrown before anything is written.
    const find = (me: string, { company, payload }: Command) => {
      // batch_no lies inside the JSON, so the voucher is found by reading the whole list and not
      // through the table's key.
      const found = listOf(company).find(({ batch_no }) => batch_no === text(payload.batch_no))
      if (!found || payload.company !== company) throw new CommandEnded('failed', 'Bilaget finnes ikke i Visma lenger.')
      if (!mayApprove(me)) throw new CommandEnded('rejected', 'Du har ikke rett til å godkjenne bilag.')
      // Tested before the obstacles: whoever has an old card is asked to fetch it again, rather
      // than told about lines they haven't seen.
      if (hashOf(found) !== payload.lines_hash) {
        throw new CommandEnded('conflict', 'Linjene er endret i Visma siden du åpnet bilaget. Hent det på nytt og se over.')
      }
      const obstacle = obstacleTo(found.status, found)
      if (obstacle) throw new CommandEnded('rejected', obstacle)
      return found
    }
    // All three endings that allow a new try come from find(), before the update, so a repeated
    // try doesn't book a voucher twice.
    commands.handle('voucher.batch.approve', {
      takesMs: POSTING_MS,
      isShared: true,
      triesAgainAfter: ['conflict', 'failed', 'rejected'],
      subject: ({ payload }) => text(payload.batch_no),
      check: find,
      work(me, command) {
        const { doc } = find(me, command)
        // From now on obstacleTo answers that the voucher is booked, which stops a second
        // approval.
        db.run(`UPDATE vouchers SET status = 'bokfort' WHERE company = ? AND doc = ?`, command.company, doc)
        return { message: `Bilag ${doc} er bokført.` }
      },
    })

    webPages.add('/bilagsregistrering', 'Bilagsregistrering', undefined, 'Her rettes kontering og regler.')
  },

  sample: sampleVouchers,
}

/**
 * Rounds the finished sum to two decimals: 0.1 + 0.2 is slightly more than 0.3 as a floating-point
 * number, but comes out as 0.3. An empty list gives 0.
 */
const cents = (amounts: readonly number[]) => Math.round(amounts.reduce((sum, amount) => sum + amount, 0) * 100) / 100

function balanceOf({ lines }: Pick<Voucher, 'lines'>) {
  const sum = (side: string) => cents(lines.filter(line => line.side === side).map(({ amount }) => amount))
  const [debit, credit] = [sum('debit'), sum('credit')]
  // Negative when debit is short: 99.5 against 100 gives -0.5. The rounding in cents() is what
  // makes the exact comparison with 0 below dependable.
  const difference = cents([debit, -credit])
  return { balanced: difference === 0, debit, credit, difference }
}

/**
 * Covers the lines only, so a changed header or status gives the same hash. The order of lines and
 * of their fields counts. 24 of the 64 hex digits are kept.
 */
const hashOf = ({ lines }: Voucher) => createHash('sha256').update(JSON.stringify(lines)).digest('hex').slice(0, 24)

/** Why nobody can approve it now. */
function obstacleTo(status: string, voucher: Voucher): string | null {
  // The first hit wins: a voucher that lacks an account and is also out of balance is reported for
  // the account. Only `til-godkjenning` and `klar-fra-regel` can be approved; any other status
  // that gets through the tests receives the last reason.
  if (status === 'bokfort') return 'Bilaget er allerede bokført.'
  if (voucher.lines.some(({ account_no }) => !account_no)) return 'En linje mangler konto.'
  if (!balanceOf(voucher).balanced) return 'Debet og kredit er ikke like.'
  if (voucher.waiting_on) return `Venter på ${voucher.waiting_on}.`
  return ['til-godkjenning', 'klar-fra-regel'].includes(status) ? null : 'Bilaget flyttes til en annen periode.'
}

function checksOf(voucher: Voucher) {
  // Here the result is one object with an error and not a list, so a client must be ready for
  // both.
  if (voucher.checks === 'failed') return { error: 'Kontrollene svarte ikke. Prøv å hente bilaget på nytt.' }
  const { balanced, difference } = balanceOf(voucher)
  const lacking = voucher.lines.filter(({ account_no }) => !account_no).length
  // A check is `ok` and doesn't block unless told otherwise; `rest` comes last and can change
  // that.
  const check = (id: string, title: string, detail: string, outcome = 'ok', rest = {}) =>
    ({ id, title, detail, outcome, blocks_approval: false, ...rest })
  // The two checks that block, balance and accounts, match conditions in obstacleTo and should
  // change together with it. A difference of -0.5 is shown as `0,50`. The bank warning is only
  // advice and leaves approval open.
  return [
    check('duplicate', 'Ikke ført før', `Faktura ${voucher.header.invoice_no} finnes bare én gang.`),
    balanced
      ? check('balance', 'Debet og kredit er like', 'Linjene går opp i null.')
      : check('balance', 'Debet og kredit er ikke like', `Det mangler ${Math.abs(difference).toFixed(2).replace('.', ',')}.`, 'error', {
        blocks_approval: true, suggestion: 'Rett beløpet på den første linjen',
      }),
    lacking === 0
      ? check('accounts', 'Alle linjer har konto', 'Kontoene er åpne for føring.')
      : check('accounts', 'En linje mangler konto', 'Bilaget kan ikke bokføres før kontoen er valgt.', 'error', {
        blocks_approval: true, suggestion: 'Velg den foreslåtte kontoen på web',
      }),
    voucher.supplier.supplier_no === '50046'
      ? check('bank', 'Kontonummeret er nytt', 'Leverandøren brukte et annet sist.', 'warn', { suggestion: 'Ring leverandøren før du betaler' })
      : check('bank', 'Kontonummeret er som før', 'Det samme som på de siste fakturaene.'),
    ...(voucher.checks === 'odd'
      ? [
        check('ehf', 'EHF og PDF er like', 'Leverandøren sendte ingen EHF.', 'unknown'),
        check('season', 'Vanlig for årstiden', 'Ny kontroll.', 'postponed'),
      ]
      : []),
  ]
}

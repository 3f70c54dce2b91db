/*
 * Fills the vouchers table with examples made from the sample invoices. A list pairs each invoice
 * with a status and what is special about it; sampleVouchers walks the list, voucherOf builds the
 * voucher around the invoice, and linesOf works out its postings. The result is stored as JSON
 * beside its status. The order of the list matters, because it decides the voucher numbers and
 * which vouchers a small example gets.
 */
import type { Core, Example } from '../../core/core.ts'
import { invoiceOf, lineAmount, totalsOf, type Invoice } from '../../sample/invoices.ts'
import { documentIdOf } from '../documents/sample.ts'
import { accountName } from '../documents/papers.ts'
import type { Voucher, VoucherLine } from './vouchers.ts'

type Kind = VoucherLine['source']['kind']
/**
 * What is left out gets the ordinary value: source `history`, checks that have run, one PDF and no
 * rule.
 */
type Special = {
  /** The first line has no account yet. */
  lacksAccount?: boolean
  /** So much is missing on the debit side. */
  isOff?: number
  /**
   * Applies to the lines for what was bought. The lines for tax and debt are `computed` whatever
   * stands here.
   */
  source?: Kind
  /**
   * Only text for the reader. What stops an approval is worked out from status, lines and
   * waiting_on in vouchers.ts.
   */
  reason?: string
  /**
   * Whoever is named here also blocks approval, through obstacleTo in vouchers.ts.
   */
  waitingOn?: string
  checks?: 'failed' | 'odd'
  /**
   * `elsewhere` lists the PDF among the files, but gives neither a document id nor a reason.
   */
  original?: 'none' | 'elsewhere' | 'both'
  rule?: boolean
}

/**
 * Kind is a plain string, so the compiler doesn't notice a kind that is missing here; its lines
 * would have no label. linesOf also reads `computed` and `missing` by name.
 */
const SOURCES: Readonly<Record<string, string>> = {
  zelto_rule: 'Regel i Zelto', visma_rule: 'Regel i Visma', visma_suggestion: 'Forslag fra Visma', history: 'Som sist', ai: 'Lest av AI',
  manual: 'Ført for hånd', computed: 'Beregnet', ehf: 'Fra EHF', missing: 'Mangler', dream: 'Ukjent kilde',
}

/** The vouchers of each company: the invoice, its status and what is special about it. */
const VOUCHERS: readonly (readonly [invoice: string, status: string, special?: Special])[] = [
  ['mel-mai', 'til-godkjenning', { source: 'history' }],
  ['egg-uke-1', 'til-godkjenning', { source: 'history', original: 'both' }],
  ['ovn', 'trenger-deg', { lacksAccount: true, reason: 'Den første linjen mangler konto.', rule: true }],
  ['skruer', 'trenger-deg', { isOff: 0.5, source: 'ai', reason: 'Debet og kredit er ikke like.' }],
  ['strom-april', 'klar-fra-regel', { source: 'zelto_rule', reason: 'Regelen for strøm har mandat til dette beløpet.' }],
  ['internett', 'klar-fra-regel', { source: 'visma_rule' }],
  ['husleie', 'til-attest', { source: 'manual', waitingOn: 'Hanne Dahl', reason: 'Hanne Dahl må attestere først.' }],
  ['sjokolade', 'til-godkjenning', { source: 'visma_suggestion' }],
  ['kaffe', 'til-godkjenning', { source: 'ehf', checks: 'failed' }],
  ['meieri-mai', 'til-godkjenning', { source: 'history', checks: 'odd' }],
  ['papir', 'til-godkjenning', { source: 'dream', original: 'none' }],
  ['frakt-april', 'under-flytting', { source: 'computed', original: 'elsewhere' }],
  ['emballasje-april', 'bokfort', { source: 'history' }],
  ['mel-april', 'bokfort', { source: 'history' }],

  ['diesel-1', 'til-godkjenning', { source: 'zelto_rule' }],
  ['diesel-2', 'klar-fra-regel', { source: 'zelto_rule' }],
  ['bom-mai', 'til-godkjenning', { source: 'history' }],
  ['dekk', 'trenger-deg', { lacksAccount: true, reason: 'Velg konto for dekkene.' }],
  ['bom-april', 'bokfort', { source: 'history' }],
]

export function sampleVouchers({ clock, db }: Core, { size }: Example): void {
  // Turns a number of days from today into a date: 0 is today, -1 yesterday. The sample's dates
  // therefore follow the clock.
  const dayAt = (days: number) => clock.iso(clock.now() + days * 86_400_000).slice(0, 10)
  for (const [index, [id, status, special = {}]] of VOUCHERS.entries()) {
    // Indexes 0 to 3 go in, so a small example has the first four vouchers of the list.
    if (size === 'small' && index > 3) return
    const invoice = invoiceOf(id)
    // The number follows the place in the list: `ovn` has index 2 and becomes doc 20419, with
    // batch_no 8419. A new entry in the middle moves the numbers of all that follow.
    const voucher = voucherOf(invoice, 20_417 + index, special, dayAt)
    db.run(
      'INSERT INTO vouchers (company, doc, status, voucher) VALUES (?, ?, ?, ?)',
      invoice.company, voucher.doc, status, JSON.stringify(voucher),
    )
  }
}

function voucherOf(invoice: Invoice, number: number, special: Special, dayAt: (days: number) => string): Voucher {
  const { dated, due, kid, number: invoiceNo, supplier } = invoice
  const { name, org_no, supplier_no, bank_account } = supplier
  const { total } = totalsOf(invoice)
  // The day after the invoice date, but no later than today: dated -3 gives -2, and dated 0 gives
  // 0. The value date is held back from the future in the same way.
  const received = dayAt(Math.min(0, dated + 1))
  const { checks = 'run', original = 'pdf', rule = false, waitingOn = null } = special
  const pdf = { kind: 'pdf', name: `faktura-${invoiceNo}.pdf`, mime_type: invoice.id === 'skruer' ? 'image/webp' : 'application/pdf' }
  const ehf = { kind: 'ehf_xml', name: `faktura-${invoiceNo}.xml`, mime_type: 'application/xml' }
  return {
    doc: String(number),
    batch_no: String(number - 12_000),
    status_reason: special.reason ?? null,
    waiting_on: waitingOn,
    checks,
    header: {
      voucher_series_no: '20', value_date: dayAt(Math.min(0, dated)), invoice_no: invoiceNo, invoice_date: dayAt(dated),
      due_date: dayAt(due), received_date: received, amount: total, currency: supplier.currency, kid,
      buyer_reference: invoice.company === 'solbakken' ? 'Ragnhild' : 'Tariq',
    },
    supplier: { name, org_no, supplier_no, bank_account },
    rule_suggestions: rule ? [{ rule_no: '14', account_no: String(supplier.account), hits: 6 }] : [],
    lines: linesOf(invoice, special),
    original: {
      document_id: original === 'pdf' || original === 'both' ? documentIdOf(invoice) : null,
      reason: original === 'none' ? 'Bilaget er ført uten vedlegg.' : null,
      files: original === 'none' ? [] : original === 'both' ? [pdf, ehf] : [pdf],
    },
  }
}

/** What was bought, its tax, and the debt to the supplier. */
function linesOf(invoice: Invoice, { isOff = 0, lacksAccount = false, source = 'history' }: Special): VoucherLine[] {
  const { supplier, lines } = invoice
  const { net, total, vat } = totalsOf(invoice)
  // Up to four invoice lines are kept one by one. Five or more become a single line with the net
  // amount, and that line then counts as the first one below.
  const bought = lines.length <= 4
    ? lines.map(line => ({ text: line.text, amount: lineAmount(line) }))
    : [{ text: `${lines.length} varelinjer`, amount: net }]
  const computed = { kind: 'computed', label: SOURCES.computed! }
  // Gives a debit line with computed source unless `rest` says otherwise; `rest` is spread last so
  // that it wins. The id and number are filled in at the end.
  const line = (account: number, text: string, amount: number, rest: Partial<VoucherLine> = {}): VoucherLine =>
    ({ line_id: '', line_no: 0, account_no: String(account), account_name: accountName(account), text, side: 'debit', amount, source: computed, ...rest })
  // A rate of 0 has no code. Both code fields are then undefined, and JSON.stringify leaves them
  // out.
  const code = { 0: null, 15: ['11', 'Inngående 15 %'], 25: ['1', 'Inngående 25 %'] }[supplier.vat]
  const all = bought.map(({ text, amount }, index) => {
    const isMissing = lacksAccount && index === 0
    // Only the first line carries isOff: an amount of 100 with isOff 0.5 becomes 99.5. Rounding
    // removes the stray decimals of the subtraction. The spread for a missing account comes last,
    // because it must replace the account that line() has set; the supplier's usual account is
    // then offered as a suggestion instead.
    return line(supplier.account, text, Math.round((amount - (index === 0 ? isOff : 0)) * 100) / 100, {
      vat_code: code?.[0],
      vat_code_name: code?.[1],
      source: isMissing ? { kind: 'missing', label: SOURCES.missing! } : { kind: source, label: SOURCES[source]! },
      ...(isMissing && {
        account_no: '',
        account_name: '',
        suggestion: { account_no: String(supplier.account), account_name: accountName(supplier.account), source: { label: 'seks like bilag' } },
      }),
    })
  })
  // Without tax there is no tax line.
  if (vat) all.push(line(supplier.vat === 15 ? 2711 : 2710, `Mva ${supplier.vat} %`, vat))
  // The debt is the full total, also when isOff has lowered the debit side, and that is what
  // leaves the voucher unbalanced.
  all.push(line(2400, supplier.name, total, { side: 'credit' }))
  // Numbered last, when the lines for tax and debt are in place: l1, l2 and so on.
  return all.map((one, index) => ({ ...one, line_id: `l${index + 1}`, line_no: index + 1 }))
}

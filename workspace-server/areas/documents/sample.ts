/*
 * Fills a new workspace with example documents: one for each sample invoice and, in the full size,
 * a set of letters for Solbakken. `FATES` and the entries of `LETTERS` state only what is out of
 * the ordinary about a document, and `add` supplies the rest, works out the times and writes the
 * row and its events. Dates are offsets in days from the workspace's clock, so the examples keep
 * their age whenever it starts. No files are stored; each row holds a description of its paper,
 * which is drawn when opened.
 */
import type { Core, Example } from '../../core/core.ts'
import { INVOICES, totalsOf, type Invoice } from '../../sample/invoices.ts'
import { COMPANIES } from '../../sample/people.ts'
import { moneyText, textOf, type Paper } from './papers.ts'
import { createDocumentStore, type DocumentEvent, type Found } from './store.ts'

const DAY = 86_400_000

/**
 * Ties a document to its invoice without a lookup. Letters get the same 'dok-' prefix, so a
 * letter's id must not equal that of an invoice.
 */
export const documentIdOf = (invoice: Invoice) => `dok-${invoice.id}`

/**
 * What is left out falls back in `add` to an emailed PDF waiting for review. For an invoice,
 * setting `type` also makes it a receipt, in its label as well as its paper.
 */
type Fate = { status?: string; reason?: string; source?: string; found?: Found; events?: readonly DocumentEvent[]; type?: string }

const hanne = 'Hanne Dahl'
const ragnhild = 'Ragnhild Fosse'
/**
 * For invoices that were gone through without trouble. The time of the outcome is set in `add`,
 * which knows when the document came.
 */
const done = (actor = hanne): Fate => ({
  status: 'completed',
  events: [{ kind: 'reviewed', actor }],
  found: { outcome: { status: 'completed', actor, at: '' } },
})

/** What became of an invoice in the inbox. The others wait to be gone through. */
const FATES: Readonly<Record<string, Fate>> = {
  'mel-mai': { reason: 'Ny kontrollert leverandør' },
  'ovn': { reason: 'Arbeidet må bekreftes av Jonas' },
  'husleie': { reason: 'Beløpet er høyere enn sist', events: [{ kind: 'priority', actor: hanne, changes: [{ label: 'Prioritet', field: 'priority', before: 'Vanlig', after: 'Høy' }] }] },
  'skruer': { source: 'chat', type: 'image/webp', reason: 'Kvittering uten leverandørnummer' },
  'rug': { status: 'awaiting_confirmation', reason: 'Leverandøren bekrefter antallet' },
  'sukker': { status: 'reading' },
  'egg-uke-2': { source: 'chat' },
  'papir': { source: 'desk' },
  'mel-april': done(),
  'frakt-mars': done(ragnhild),
  'kaffe-forrige': done(),
  'strom-mars': done(),
  'husleie-april': done(),
  'internett-april': done(ragnhild),
  'egg-april': {
    status: 'archived',
    events: [{ kind: 'archived', actor: ragnhild, reason: 'Samme faktura kom to ganger' }],
    found: { outcome: { status: 'archived', actor: ragnhild, at: '' } },
  },
  'renhold': {
    reason: 'Rettet, men linjene går ikke opp',
    events: [
      { kind: 'assigned', actor: 'Ingrid Aune', changes: [{ label: 'Ansvarlig', field: 'assignee', before: null, after: hanne }] },
      {
        kind: 'correction', actor: hanne, revision: 1, reconciled: true,
        changes: [{ label: 'Leverandør', field: 'supplier_name', before: 'Blankt', after: 'Blankt Renhold' }],
      },
      { kind: 'due', actor: hanne, changes: [{ label: 'Frist', field: 'due_at', before: null, after: '2027-02-01T11:00:00.000Z' }] },
      { kind: 'snoozed', actor: hanne, changes: [{ label: 'Utsatt til', field: 'snoozed_until', before: null, after: '2027-01-20T08:00:00.000Z' }] },
      { kind: 'retry', actor: ragnhild },
      {
        kind: 'correction', actor: ragnhild, revision: 2, reconciled: false, reason: 'Vindusvasken var avtalt til 800',
        changes: [
          { label: 'Linje 2', field: 'lines.1', before: { description: 'Vindusvask', quantity: 1, amount: '850.00' }, after: { description: 'Vindusvask', quantity: 1, amount: '800.00' } },
          { label: 'Linje 3', field: 'lines.2', before: null, after: { description: 'Rabatt', amount: '0.00' } },
        ],
      },
      { kind: 'labelled', actor: hanne },
    ],
  },
}

/**
 * A letter without `row` counts as a plain letter: it has no amount and so cannot be corrected.
 */
type Letter = Fate & { id: string; title: string; from: string; days: number; lines: readonly string[]; row?: Found['row'] }

/**
 * The amounts in `row` are written by hand and include tax, so they must follow the lines: (84 500
 * + 6 200) × 1.25 = 113 375, 800 × 1.42 × 1.25 = 1 420, and 864 × 1.15 = 993.60, negative for the
 * credit note. The first line of each also serves as its summary.
 */
const LETTERS: readonly Letter[] = [
  {
    id: 'bekreftelse-ovn', title: 'Ordrebekreftelse 7781', from: 'ordre@ovnservice.example', days: -1, reason: 'To priser avviker',
    lines: ['Steinovn, dobbel: 1 stk. à 84 500,00', 'Montering: 1 stk. à 6 200,00', 'Levering i uke 24.'],
    row: { doc_type: 'order_confirmation', doc_type_label: 'Ordrebekreftelse', confirmation_id: 'ob-7781', document_no: '7781', supplier_name: 'Ovnservice Vest', total_amount: '113375.00', currency: 'NOK' },
  },
  {
    id: 'bekreftelse-esker', title: 'Ordrebekreftelse K-2204', from: 'ordre@kartong.example', days: -3, status: 'completed',
    lines: ['Kakeeske, 24 cm: 800 stk. à 1,42'],
    row: { doc_type: 'order_confirmation', doc_type_label: 'Ordrebekreftelse', supplier_order_no: 'K-2204', supplier_name: 'Kartong & Eske', total_amount: '1420.00', currency: 'NOK' },
  },
  {
    id: 'haster', title: 'HASTER betaling i dag', from: 'okonomi@betal-na.example', days: 0, status: 'quarantined',
    reason: 'Ukjent avsender med nytt kontonummer', lines: ['Betal 48 000 kr til nytt kontonummer innen kl. 12.'],
  },
  {
    id: 'skann', title: 'Skann 0007', from: 'skriver@solbakken.example', days: -1, status: 'read_failed', reason: 'Bildet er for mørkt',
    lines: [], found: { ai: { error: 'Teksten kunne ikke leses. Ta et nytt bilde i godt lys.' } },
  },
  {
    id: 'purring', title: 'Purring på faktura 20881', from: 'faktura@kartong.example', days: -1, reason: 'Betalingen kom i retur',
    lines: ['Faktura 20881 på 2 890,50 er ikke betalt.', 'Ta kontakt hvis betalingen er underveis.'],
    row: { doc_type: 'reminder', doc_type_label: 'Purring', supplier_name: 'Kartong & Eske', document_no: '20881', total_amount: '2890.50', currency: 'NOK' },
  },
  {
    id: 'kreditnota', title: 'Kreditnota 1190', from: 'faktura@nedregard.example', days: -5,
    lines: ['Ett brett egg var knust. Vi krediterer 864,00 og mva.'],
    row: { doc_type: 'credit_note', doc_type_label: 'Kreditnota', supplier_name: 'Nedre Gard Egg', document_no: '1190', total_amount: '-993.60', currency: 'NOK' },
  },
  { id: 'prisliste', title: 'Prisliste sommer', from: 'ordre@molla.example', days: -8, status: 'archived', lines: ['Hvetemel: 312,50', 'Rugmel: 298,00'] },
  { id: 'kontroll', title: 'Rapport fra Mattilsynet', from: 'post@tilsyn.example', days: -14, status: 'completed', lines: ['Ingen avvik ble funnet.'] },
  { id: 'forsikring', title: 'Forsikringsbevis', from: 'post@forsikring.example', days: -20, lines: ['Bygning, maskiner og varer er forsikret fra 1. januar.'] },
  { id: 'avtale', title: 'Avtale om levering til Kafé Måken', from: 'vilde@kafemaken.example', days: -22, source: 'chat', status: 'completed', lines: ['Rundstykker hver hverdag før klokken sju.'] },
  { id: 'annet', title: 'Melding fra portalen', from: 'portal@eksempel.example', days: -2, source: 'portal', status: 'in_dispute', lines: ['Denne kom en vei som ingen kjenner.'] },
  { id: 'ny', title: 'Faktura fra Sunnmøre Lys', from: 'faktura@sunnmorelys.example', days: 0, status: 'unread', lines: ['Denne har ingen lest ennå.'] },
  { id: 'kurs', title: 'Påmelding til surdeigskurs', from: 'kurs@bakerskolen.example', days: -11, lines: ['To plasser er holdt av til Silje og Emil.'] },
  { id: 'vekt', title: 'Kalibrering av vekter', from: 'service@vekt.example', days: -16, status: 'completed', lines: ['Alle fire vekter er godkjent i to år.'] },
]

/** Solbakken's inbox is full; that of Fjordfrakt is empty, with the originals of its vouchers stored beside it. */
export function sampleDocuments(core: Core, { size }: Example): void {
  const { clock, db } = core
  const documents = createDocumentStore(core)
  // Gives the date alone: -3 on 10 May is "2027-05-07" if the clock says 2027.
  const dayAt = (days: number) => clock.iso(clock.now() + days * DAY).slice(0, 10)

  const add = (id: string, company: string, paper: Paper, title: string, days: number, from: string, fate: Fate) => {
    const { events = [], source = 'email', status = 'needs_review', type = 'application/pdf' } = fate
    // Hour 0 is when the document came, five hours before the given day's offset, and hour 9 its
    // last change. With `days` -1 these lie 29 and 20 hours back. With `days` 0 hour 9 would be
    // four hours ahead, so it is held at one minute ago; nothing in the sample happens in the
    // future.
    const at = (hours: number) => clock.iso(Math.min(clock.now() - 60_000, clock.now() + days * DAY + (hours - 5) * 3_600_000))
    // The reason is kept inside `found`, where the routes look for it, and not in a column of its
    // own.
    const found: Found = { ...fate.found, reason: fate.reason }
    // Makes a new outcome instead of writing into the old one, which belongs to `FATES` and is
    // shared by the workspaces opened in the same process.
    if (found.outcome) found.outcome = { ...found.outcome, at: at(9) }
    // Only Solbakken's rows are in the inbox; others are reachable by id alone. The file name
    // comes from the title, as "Faktura 20881" gives "faktura-20881.pdf". `read_as` is
    // 'read_failed' for a failed scan and 'needs_review' for the rest, whatever their status is
    // now.
    db.run(
      `INSERT INTO inbox_documents (document_id, company, in_inbox, title, filename, mime_type, source, sender_email,
         received_at, updated_at, status, read_as, found, paper) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      id, company, company === 'solbakken', title, `${title.toLocaleLowerCase('nb').replaceAll(' ', '-')}.${type.split('/')[1]}`, type,
      source, from, at(0), at(9), status, status === 'read_failed' ? status : 'needs_review', JSON.stringify(found), JSON.stringify(paper),
    )
    // One hour apart, in the order they are listed. The longest history has seven events and so
    // ends before the last change at hour 9.
    events.forEach((event, index) => documents.note(id, event, at(index + 1)))
  }

  // The small size takes the first four in the order of `INVOICES`, so moving an invoice there
  // changes what the small workspace holds.
  for (const invoice of size === 'small' ? INVOICES.slice(0, 4) : INVOICES) {
    const { company, supplier, number } = invoice
    const [dated, due] = [dayAt(invoice.dated), dayAt(invoice.due)]
    const { net, vat, total } = totalsOf(invoice)
    const fate = FATES[invoice.id] ?? {}
    // These fields are spread into the inbox's answer once the document is read. The total is text
    // with two decimals, such as "836.40".
    const row = {
      doc_type: 'invoice', doc_type_label: fate.type ? 'Kvittering' : 'Faktura', document_no: number, supplier_name: supplier.name,
      document_date: dated, total_amount: total.toFixed(2), currency: supplier.currency,
    }
    const summary = `${row.doc_type_label} fra ${supplier.name} på ${moneyText(total, supplier.currency)}, med forfall ${due.split('-').reverse().join('.')}.`
    // Stored in full even for an invoice that is still 'reading'; the routes hold it back until
    // the reading is over.
    const found: Found = { ...fate.found, row, ai: { summary, text: textOf(invoice, dated, due) } }
    // The one invoice with registered values. They follow its history: revision 2 by Ragnhild
    // lowered a line from 850 to 800, so net is 50 less while tax and total stand, and the sums no
    // longer agree.
    if (invoice.id === 'renhold') {
      const values = {
        supplier_name: supplier.name, document_no: number, document_date: dated, due_date: due, net_amount: (net - 50).toFixed(2),
        vat_amount: vat.toFixed(2), total_amount: total.toFixed(2), currency: supplier.currency,
        lines: invoice.lines.map(({ text, quantity }) => ({ description: text, quantity })),
      }
      found.registered = { revision: 2, by: ragnhild, at: clock.iso(clock.now() - 2 * DAY), values, reconciliation: { reconciled: false } }
    }
    // An invoice's company must be found in `COMPANIES`; otherwise this throws and the workspace
    // is not filled.
    const buyer = COMPANIES.find(({ slug }) => slug === company)!.name
    // The type also becomes the row's MIME type, so a fate with `type` must name the one of the
    // receipt picture, image/webp.
    const paper: Paper = fate.type ? { kind: 'receipt' } : { kind: 'invoice', invoice: invoice.id, dated, due, buyer }
    // An invoice arrives the day after its date, but no later than today: dated -3 gives -2, and
    // dated 0 stays 0.
    add(documentIdOf(invoice), company, paper, `${row.doc_type_label} ${number}`, Math.min(0, invoice.dated + 1), supplier.email, { ...fate, found })
  }
  if (size === 'small') return
  // The rest, `fate`, gathers status, reason, source and found, just what `add` expects.
  for (const { id, title, from, days, lines, row, ...fate } of LETTERS) {
    // The scan is known by its id, as it has no lines to print.
    const paper: Paper = id === 'skann' ? { kind: 'scan' } : { kind: 'letter', from, heading: title, lines }
    // Without lines nothing was read, so there is neither summary nor text.
    const ai = lines.length > 0 ? { summary: lines[0], text: [title, ...lines].join('\n') } : undefined
    // Letters state just a status, so the outcome of a finished one is made here, in Hanne's name.
    const outcome = ['completed', 'archived'].includes(fate.status ?? '') ? { status: fate.status!, actor: hanne, at: '' } : undefined
    // The letter's own `found` is spread last, so the scan's error message takes the place of the
    // missing `ai`.
    add(`dok-${id}`, 'solbakken', paper, title, days, from, { ...fate, found: { row: row ?? { doc_type_label: 'Brev' }, ai, outcome, ...fate.found } })
  }
}

/*
 * Draws the example documents on demand and writes out the text that reading an invoice would
 * give. `drawPaper` returns the ready-made picture for a receipt; for the other kinds it collects
 * a PDF from pdfkit while one drawing function fills the page. The drawn invoice and `textOf` take
 * their sums from the same totals and format them with the same helpers, so paper and text agree.
 */
import { createRequire } from 'node:module'
import type PdfKit from 'pdfkit'
import { ACCOUNTS, invoiceOf, lineAmount, totalsOf, type Invoice } from '../../sample/invoices.ts'
import receipt from './receipt.webp?inline'

/** What an example document looks like. It is drawn when somebody opens it. */
export type Paper =
  | { kind: 'invoice'; invoice: string; dated: string; due: string; buyer: string }
  | { kind: 'letter'; from: string; heading: string; lines: readonly string[] }
  | { kind: 'receipt' }
  | { kind: 'scan' }

export type Drawn = { bytes: Uint8Array<ArrayBuffer>; type: string }

export async function drawPaper(paper: Paper): Promise<Drawn> {
  if (paper.kind === 'receipt') {
    // The inline import is a data URL, so the picture is the base64 after the comma. The outer
    // `Uint8Array` copies it into a buffer of its own.
    return { bytes: new Uint8Array(Buffer.from(receipt.split(',')[1]!, 'base64')), type: 'image/webp' }
  }
  // It takes longer to load than the rest of the server, and most tests never need it.
  const Document = createRequire(import.meta.url)('pdfkit') as typeof PdfKit
  // A fixed creation date keeps the moment of drawing out of the file.
  const page = new Document({ size: 'A4', margin: MARGIN, info: { CreationDate: new Date(0), Title: titleOf(paper) } })
  const parts: Buffer[] = []
  page.on('data', (part: Buffer) => parts.push(part))
  // The promise is made before `page.end()`, so the 'end' event cannot pass unheard. Only after it
  // are all the parts there to be joined.
  const ended = new Promise(resolve => page.on('end', resolve))
  if (paper.kind === 'invoice') drawInvoice(page, paper)
  if (paper.kind === 'letter') drawLetter(page, paper)
  if (paper.kind === 'scan') drawScan(page)
  page.end()
  await ended
  return { bytes: new Uint8Array(Buffer.concat(parts)), type: 'application/pdf' }
}

type Page = InstanceType<typeof PdfKit>
type Cells = readonly [text: string, quantity: string, price: string, amount: string]

const MARGIN = 56
const RIGHT = 595 - MARGIN
const BOTTOM = 842 - MARGIN - 20
const ROW = 20

const titleOf = (paper: Exclude<Paper, { kind: 'receipt' }>) =>
  paper.kind === 'invoice' ? `Faktura ${invoiceOf(paper.invoice).number}` : paper.kind === 'letter' ? paper.heading : 'Skann'

function drawInvoice(page: Page, { invoice: id, dated, due, buyer }: Extract<Paper, { kind: 'invoice' }>) {
  const invoice = invoiceOf(id)
  const { lines, number, kid, supplier } = invoice
  const { net, vat, total } = totalsOf(invoice)
  // Only the three sums carry the currency; the lines are printed without it.
  const money = (amount: number) => moneyText(amount, supplier.currency)

  page.font('Helvetica-Bold').fontSize(20).fillColor('#24404e').text(supplier.name, MARGIN, MARGIN)
  page.font('Helvetica').fontSize(9).fillColor('#555555').text(`${supplier.place}\nOrg.nr. ${supplier.org_no}\n${supplier.email}`)
  page.font('Helvetica-Bold').fontSize(26).fillColor('#111111').text('FAKTURA', MARGIN, MARGIN, { align: 'right' })
  page.fontSize(10).text(`Til ${buyer}`, MARGIN, 160)
  // The account number is grouped for reading: 12345678901 becomes "1234 56 78901".
  const facts = [['Fakturanummer', number], ['Fakturadato', dayText(dated)], ['Forfall', dayText(due)], ['KID', kid],
    ['Kontonummer', supplier.bank_account.replace(/^(\d{4})(\d\d)/, '$1 $2 ')]]
  facts.forEach(([label, value], index) => {
    page.font('Helvetica').fillColor('#555555').text(label!, 340, 110 + index * 15)
    page.font('Helvetica-Bold').fillColor('#111111').text(value!, MARGIN, 110 + index * 15, { align: 'right' })
  })

  // Shared by `row`, `rule` and `head`, which write at this height; rows and the head also move it
  // down.
  let y = 215
  const row = (cells: Cells, isBold = false) => {
    page.font(isBold ? 'Helvetica-Bold' : 'Helvetica').fontSize(10).fillColor('#111111')
    const [text, ...numbers] = cells
    // Without line breaks a long text keeps to one line; a wrapped one would run into the next
    // row, as `y` moves by a fixed step.
    page.text(text, MARGIN, y, { width: 250, lineBreak: false })
    // The columns start at 300, 380 and 460 and are 539 - 300 - 160 = 79 wide, so the last one
    // ends exactly at the right margin.
    numbers.forEach((cell, index) => page.text(cell, 300 + index * 80, y, { width: RIGHT - 300 - 160, align: 'right', lineBreak: false }))
    y += ROW
  }
  // `y` already stands at the next row, so the line is drawn 6 points above it.
  const rule = () => page.moveTo(MARGIN, y - 6).lineTo(RIGHT, y - 6).lineWidth(0.7).strokeColor('#b8c4ca').stroke()
  const head = () => {
    row(['Vare', 'Antall', 'Pris', 'Beløp'], true)
    rule()
    y += 4
  }
  head()
  for (const line of lines) {
    // Past 746 there is no room for another row, so the table goes on at the top of a new page,
    // under a repeated head.
    if (y > BOTTOM - ROW) {
      page.addPage()
      y = MARGIN
      head()
    }
    row([line.text, numberText(line.quantity), moneyText(line.price), moneyText(lineAmount(line))])
  }
  // Keeps the sums together: they take 10 + 3 × 20 = 70 points, and past 686 they move to a new
  // page as one block.
  if (y > BOTTOM - 4 * ROW) {
    page.addPage()
    y = MARGIN
  }
  y += 10
  rule()
  row(['Sum uten mva', '', '', money(net)])
  row([supplier.vat ? `Mva ${supplier.vat} %` : 'Uten mva', '', '', money(vat)])
  row(['Å betale', '', '', money(total)], true)
}

function drawLetter(page: Page, { from, heading, lines }: Extract<Paper, { kind: 'letter' }>) {
  page.font('Helvetica').fontSize(10).fillColor('#555555').text(from, MARGIN, MARGIN)
  page.font('Helvetica-Bold').fontSize(20).fillColor('#111111').text(heading, MARGIN, 120)
  // From here pdfkit's own cursor places the text, so long lines may wrap, unlike in the invoice
  // table.
  page.moveDown().font('Helvetica').fontSize(11)
  for (const line of lines) page.text(line).moveDown(0.5)
}

/** Somebody laid the paper into the scanner crooked, and in the dark. */
function drawScan(page: Page) {
  page.rect(0, 0, 595, 842).fill('#3c3f42')
  // The rotation holds for what is drawn after it, so the dark background has to come first to
  // stay straight.
  page.rotate(7, { origin: [300, 420] }).rect(70, 90, 440, 640).fill('#54585b')
  // The remainder gives bars of uneven length that are the same at each drawing: 180, 277, 204 and
  // so on.
  for (let row = 0; row < 22; row++) page.rect(110, 140 + row * 24, 180 + ((row * 97) % 170), 7).fill('#4b4f52')
}

/** What reading the paper gives, as text. */
export function textOf(invoice: Invoice, dated: string, due: string): string {
  const { supplier, number, kid, lines } = invoice
  const { net, vat, total } = totalsOf(invoice)
  return [
    `${supplier.name} Org.nr. ${supplier.org_no}`,
    `FAKTURA ${number} Fakturadato ${dayText(dated)} Forfall ${dayText(due)} KID ${kid}`,
    ...lines.map(line => `${line.text} ${numberText(line.quantity)} ${moneyText(line.price)} ${moneyText(lineAmount(line))}`),
    `Sum uten mva ${moneyText(net)} Mva ${moneyText(vat)} Å betale ${moneyText(total, supplier.currency)}`,
  ].join('\n')
}

/** "2027-01-05" becomes "05.01.2027". */
export const dayText = (day: string) => day.split('-').reverse().join('.')

/**
 * An account without a name gives an empty text, not undefined.
 */
export const accountName = (account: number) => (ACCOUNTS as Readonly<Record<number, string>>)[account] ?? ''

// The fonts that come with PDF know neither the minus nor the narrow blanks of Norwegian numbers.
const plain = (text: string) => text.replaceAll('−', '-').replaceAll(/\s/g, ' ')
/**
 * Turns 12345.5 into "12 345,5", with an ordinary blank.
 */
const numberText = (value: number) => plain(value.toLocaleString('nb-NO'))
/**
 * Two decimals at all times: 12345.5 with 'NOK' gives "12 345,50 NOK". Without a currency, `trim`
 * takes off the blank left at the end.
 */
export const moneyText = (value: number, currency = '') =>
  `${plain(value.toLocaleString('nb-NO', { minimumFractionDigits: 2, maximumFractionDigits: 2 }))} ${currency}`.trim()

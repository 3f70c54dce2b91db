/*
 * Fills a new workspace with bank data for two companies: connections, accounts, a history of
 * entries, payments in many states, and chat messages that link to some of them. All days count
 * back from the clock's today, so the data looks recent whenever it is made. Amounts vary by a
 * fixed formula instead of chance. Payments take their sums, names and due dates from the sample
 * invoices, so the ids here must exist there.
 */
import { calendarAddDays, calendarWeekday } from '../../../common/calendarDays.ts'
import { ENVIRONMENTS } from '../../../common/settings.ts'
import type { Core, Example } from '../../core/core.ts'
import { invoiceOf, SUPPLIERS, totalsOf } from '../../sample/invoices.ts'

/** Payments of invoices, by the invoice's id, which is the payment's too. The first six wait for somebody. */
const PAYMENTS: Readonly<Record<'solbakken' | 'fjordfrakt', Readonly<Record<string, readonly [status: string, reason?: string]>>>> = {
  solbakken: {
    'egg-uke-1': ['RCVD'],
    'strom-april': ['RCVD'],
    'kaffe': ['RCVD'],
    'internett': ['RCVD'],
    'husleie': ['RCVD'],
    'sjokolade': ['RCVD'],
    'mel-mai': ['PDNG'],
    'meieri-mai': ['ACTC'],
    'frakt-april': ['ACCP'],
    'ovn': ['ACSP'],
    'renhold': ['ACWC', 'Banken flytter forfall til første virkedag'],
    'egg-uke-2': ['ACWP'],
    'mel-april': ['ACSC'],
    'husleie-april': ['ACCC'],
    'emballasje-april': ['RJCT', 'Kontonummeret finnes ikke'],
    'kaffe-forrige': ['CANC'],
    'strom-mars': ['PART'],
  },
  fjordfrakt: { 'diesel-1': ['RCVD'], 'bom-mai': ['RCVD'], 'dekk': ['RCVD'], 'bom-april': ['ACSC'] },
}
/** Invoices whose money has left the account. */
const PAID = ['mel-april', 'frakt-mars', 'renhold-april', 'internett-april', 'husleie-april', 'egg-april', 'bom-april']
/** From here on back, the accounts repeat themselves. */
const OLDER_DAYS = 45
/**
 * Days of history in the full size, and how far back entries_from reaches.
 */
const HALF_A_YEAR = 182
/** Since then the bank has told the haulier nothing. */
const SILENT_DAYS = 21

/**
 * Accounts come first, because the ledger joins entries and payments to them and leaves out those
 * without one.
 */
export function writeBankSample({ clock, db }: Core, { size, email, say }: Example): void {
  const today = clock.iso().slice(0, 10)
  // Takes minutes before now, so the ages passed to connect and account are minutes too.
  const ago = (minutes: number) => clock.iso(clock.now() - minutes * 60_000)
  const [hour, day] = [60, 24 * 60]

  const connect = (company: string, connected: boolean, minutes: number) =>
    db.run('INSERT INTO bank_connections VALUES (?, ?, ?)', company, connected, ago(minutes))
  // The opening comes in whole units and is stored in cents. The sync is half as old again as the
  // balance: an age of 60 gives a balance from 60 minutes ago and a sync from 90. Without from,
  // the ledger gives no synced period.
  function account(company: string, id: string, name: string, bban: string, currency: string, opening: number, age: number, from?: string) {
    const [balanceAt, syncedAt] = [ago(age), ago(age * 1.5)]
    const values = [company, id, name, bban, currency, opening * 100, balanceAt, from, syncedAt]
    db.run('INSERT INTO bank_accounts VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)', ...values)
  }
  const start = calendarAddDays(today, -HALF_A_YEAR)
  // The check digits are wrong, so these numbers belong to nobody.
  connect('solbakken', true, 1)
  account('solbakken', 'drift', 'Driftskonto', '15301044111', 'NOK', 384_210.5, 25, start)
  account('solbakken', 'skatt', 'Skattetrekk', '15301088222', 'NOK', 61_300, 5 * hour, start)
  account('solbakken', 'euro', 'Eurokonto', '15301277343', 'EUR', 4_120.75, 3 * day)
  connect('fjordfrakt', false, SILENT_DAYS * day)
  account('fjordfrakt', 'drift', 'Driftskonto', '16102044551', 'NOK', 912_400, SILENT_DAYS * day, start)
  account('fjordfrakt', 'skatt', 'Skattetrekk', '16102099115', 'NOK', 88_750, SILENT_DAYS * day)

  type More = { about?: string; reference?: string; isReserved?: boolean; hasNoSign?: boolean }
  // Days count back from today, and an amount below zero leaves the account. The flags in More are
  // turned round, so an entry without them is booked and signed.
  function entry(company: string, accountId: string, days: number, name: string | null, amount: number, more: More = {}) {
    db.run(
      `INSERT INTO bank_entries (company, account, day, cents, name, about, reference, is_booked, is_signed)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      company,
      accountId,
      calendarAddDays(today, -days),
      Math.round(amount * 100),
      name,
      more.about,
      more.reference,
      !more.isReserved,
      !more.hasNoSign,
    )
  }
  // Takes the invoice's total from the drift account of its own company. The factor makes one
  // invoice serve for several payments of different size.
  const pay = (id: string, days: number, factor = 1) => {
    const invoice = invoiceOf(id)
    const amount = -totalsOf(invoice).total * factor
    entry(invoice.company, 'drift', days, invoice.supplier.name, amount, { reference: invoice.kid })
  }

  /** Differs from day to day, and is the same in every workspace. */
  const varied = (days: number, least: number, range: number) => least + ((days * 7919) % 1009) * (range / 1009)
  // Fixes company and account, so the calls below start with the days.
  const bakery = entry.bind(null, 'solbakken', 'drift')
  function writeDay(days: number) {
    const date = calendarAddDays(today, -days)
    const weekday = calendarWeekday(date)
    const isOlder = days > OLDER_DAYS
    // With days = 1 and a least of 11 000: 7919 % 1009 is 856, times 9000 / 1009 is 7635.28, so
    // the sum is 18 635.28.
    if (weekday < 6) bakery(days, 'Kortoppgjør', varied(days, weekday === 5 ? 19_000 : 11_000, 9000), { about: 'Salg i butikk' })
    // Only beyond OLDER_DAYS, where one invoice stands for a payment every week, at 0.6 to just
    // under 1.1 of its total. Newer payments of invoices come from PAID.
    if (weekday === 1 && isOlder) pay('mel-april', days, varied(days, 0.6, 0.5))
    if (weekday === 2) bakery(days, 'Kafé Måken', varied(days, 3200, 2600), { about: 'Faktura' })
    if (weekday === 3) bakery(days, 'Fjellstua', varied(days, 1800, 2400), { about: 'Faktura' })
    if (weekday === 4) bakery(days, SUPPLIERS.dairy.name, -varied(days, 3600, 2200))
    if (date.endsWith('-01') && isOlder) pay('husleie-april', days)
    if (date.endsWith('-12')) {
      bakery(days, null, -varied(days, 138_000, 4000), { about: 'Lønn' })
      // One transfer seen from both accounts, so the two sums have to stay equal.
      bakery(days, 'Skattetrekk', -48_600, { about: 'Overføring' })
      entry('solbakken', 'skatt', days, 'Driftskonto', 48_600, { about: 'Overføring' })
    }
    // Every odd month, such as 05, pays out 97 200, which is two of the monthly transfers of 48
    // 600.
    if (date.endsWith('-15') && Number(date.slice(5, 7)) % 2 === 1) {
      entry('solbakken', 'skatt', days, 'Skatteoppkreveren', -97_200, { about: 'Forskuddstrekk' })
    }
    if (date.endsWith('-20')) entry('solbakken', 'euro', days, SUPPLIERS.chocolate.name, -varied(days, 720, 600))
    if (date.endsWith('-24')) entry('solbakken', 'euro', days, 'Bakeriet i Skagen', varied(days, 640, 700), { about: 'Oppskriftshefter' })
    // The haulier's entries stop more than 21 days ago, in keeping with its lost connection.
    if (days > SILENT_DAYS && weekday % 3 === 0) {
      entry('fjordfrakt', 'drift', days, 'Solbakken Bakeri', varied(days, 9000, 12_000), { about: 'Kjøring' })
      entry('fjordfrakt', 'drift', days, SUPPLIERS.diesel.name, -varied(days, 8000, 9000))
    }
  }
  // Goes from the oldest day to yesterday, so that keys rise with the days. The short size has
  // seven days, too few for what repeats beyond OLDER_DAYS and for the haulier's regular entries.
  for (let days = size === 'full' ? HALF_A_YEAR : 7; days > 0; days -= 1) writeDay(days)
  // An invoice's due is in days from today, below zero when past: -30 is paid 30 days ago, and 3
  // is paid today. For the haulier it is at least 21 days ago, so -10 also becomes 21.
  for (const id of PAID) pay(id, Math.max(-invoiceOf(id).due, invoiceOf(id).company === 'fjordfrakt' ? SILENT_DAYS : 0))
  bakery(1, 'Gebyr', -45, { about: 'Kontohold', hasNoSign: true })
  bakery(1, null, 1250)
  // Reserved entries of today lower the available balance but not the booked one.
  bakery(0, SUPPLIERS.hardware.name, -836.4, { isReserved: true })
  bakery(0, 'Bensinstasjonen på Moa', -612.9, { isReserved: true })

  for (const [company, payments] of Object.entries(PAYMENTS)) {
    for (const [id, [status, reason]] of Object.entries(payments)) {
      const invoice = invoiceOf(id)
      // The columns approval and settles_at stay NULL, so no payment waits for a signature or
      // settles by itself. The account follows the currency, and only solbakken has one called
      // euro; a payment in EUR for the other company would drop out of the ledger's join.
      db.run(
        `INSERT INTO payments (company, payment_id, account, to_name, cents, due_date, status, status_at, status_reason_text,
           created_by, kid) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        company,
        id,
        invoice.supplier.currency === 'EUR' ? 'euro' : 'drift',
        invoice.supplier.name,
        Math.round(totalsOf(invoice).total * 100),
        calendarAddDays(today, invoice.due),
        status,
        ago(status === 'RCVD' ? 3 * hour : 2 * day),
        reason,
        company === 'solbakken' ? 'Hanne Dahl' : 'Nora Krogh',
        invoice.kid,
      )
    }
  }

  // The id has to be a key in PAYMENTS under the same company, or the route for one payment finds
  // nothing.
  const link = (id: string, company: string) => `${ENVIRONMENTS.stage}/s/zelto-pay?payment=${id}&client=${company}`
  say('Fakturaer', email('Ragnhild'), {
    clientToken: 'example-payment-refused',
    body: `Banken sendte denne tilbake. Jeg spør dem om riktig konto. ${link('emballasje-april', 'solbakken')}`,
  })
  // This payment has the status PDNG but no approval, so it can still be ordered.
  say('Fakturaer', email('Hanne'), {
    clientToken: 'example-payment',
    body: `Melet for mai venter på deg, Ingrid (${link('mel-mai', 'solbakken')}).`,
  })
  // The link names fjordfrakt, because the payment belongs there and would be unknown under
  // solbakken.
  say('Drift', email('Marte'), {
    clientToken: 'example-payment-tyres',
    body: `Fjordfrakt får ikke dekkene før denne er betalt, så vi får ikke varene heller. Kan du se på den, Ingrid? ${link('dekk', 'fjordfrakt')}`,
  })
}

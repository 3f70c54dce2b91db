/** What the example companies owe whom. Papers, documents, vouchers and payments all take their numbers from here. */

export type Supplier = {
  name: string
  /** Begins with 1, so it belongs to nobody. */
  org_no: string
  supplier_no: string
  /** Its check digit is wrong, so it belongs to nobody either. */
  bank_account: string
  email: string
  place: string
  /** Per cent on everything that it sells. */
  vat: 0 | 15 | 25
  /** Where its goods are posted. */
  account: Account
  /**
   * Amounts stay in this currency; the totals below convert nothing.
   */
  currency: 'NOK' | 'EUR'
}

/**
 * The first three are for the debt and the incoming VAT, and no supplier below posts its goods to
 * them. The remaining accounts each have at least one supplier.
 */
export const ACCOUNTS = {
  2400: 'Leverandørgjeld',
  2710: 'Inngående mva, høy sats',
  2711: 'Inngående mva, middels sats',
  4000: 'Innkjøp av råvarer',
  4060: 'Frakt og emballasje',
  6300: 'Leie av lokaler',
  6340: 'Lys og varme',
  6360: 'Renhold',
  6620: 'Reparasjon og vedlikehold',
  6800: 'Kontorrekvisita',
  6900: 'Telefon og internett',
  7000: 'Drivstoff',
  7020: 'Vedlikehold av kjøretøy',
  7090: 'Bompenger og ferger',
} as const
/**
 * The keys are number literals, so a supplier with an account missing from the table doesn't
 * compile. At run time `Object.keys` still gives them as strings.
 */
export type Account = keyof typeof ACCOUNTS

const supplier = (
  name: string,
  place: string,
  domain: string,
  [org_no, supplier_no, bank_account]: [string, string, string],
  vat: Supplier['vat'],
  account: Account,
  currency: Supplier['currency'] = 'NOK',
): Supplier => ({ name, place, email: `faktura@${domain}.example`, org_no, supplier_no, bank_account, vat, account, currency })

/**
 * `satisfies` checks every entry yet keeps the exact keys, and `invoiceTo` relies on these to
 * refuse an unknown supplier.
 */
export const SUPPLIERS = {
  mill: supplier('Mølla på Toten', '2850 Lena', 'molla', ['100 412 887', '50012', '15001010000'], 15, 4000),
  boxes: supplier('Kartong & Eske', '6020 Ålesund', 'kartong', ['100 530 219', '50019', '15371116133'], 25, 4060),
  dairy: supplier('Fjellmeieriet', '6100 Volda', 'fjellmeieriet', ['100 618 054', '50023', '15741222264'], 15, 4000),
  eggs: supplier('Nedre Gard Egg', '6200 Stranda', 'nedregard', ['100 722 961', '50027', '16111328397'], 15, 4000),
  power: supplier('Sunnmøre Lys', '6002 Ålesund', 'sunnmorelys', ['100 805 347', '50031', '16481434528'], 25, 6340),
  coffee: supplier('Kaffebrenneriet Nord', '6004 Ålesund', 'kaffenord', ['100 911 620', '50034', '16851540659'], 15, 4000),
  internet: supplier('Fjordnett', '6005 Ålesund', 'fjordnett', ['101 003 478', '50038', '17221646782'], 25, 6900),
  cleaning: supplier('Blankt Renhold', '6010 Ålesund', 'blankt', ['101 117 232', '50042', '17961859045'], 25, 6360),
  ovens: supplier('Ovnservice Vest', '5007 Bergen', 'ovnservice', ['101 209 815', '50046', '18331965170'], 25, 6620),
  landlord: supplier('Brygga Eiendom', '6002 Ålesund', 'brygga', ['101 322 709', '50049', '18702071304'], 25, 6300),
  chocolate: supplier('Kakaohaus Lübeck', '23552 Lübeck', 'kakaohaus', ['101 433 156', '50053', '19072177432'], 0, 4000, 'EUR'),
  hardware: supplier('Jernvare Sentrum', '6002 Ålesund', 'jernvare', ['101 540 368', '50057', '19812389692'], 25, 6620),
  paper: supplier('Kontorhjørnet', '6003 Ålesund', 'kontorhjornet', ['101 654 920', '50061', '20182495828'], 25, 6800),
  haulier: supplier('Fjordfrakt Transport', '6009 Ålesund', 'fjordfrakt', ['101 760 483', '50064', '20552501954'], 25, 4060),
  diesel: supplier('Nordkyst Drivstoff', '6014 Ålesund', 'nordkyst', ['101 871 095', '60011', '20922608087'], 25, 7000),
  tolls: supplier('Bro og Bom', '6400 Molde', 'brobom', ['101 982 537', '60015', '21292714212'], 0, 7090),
  tyres: supplier('Dekkhuset', '6011 Ålesund', 'dekkhuset', ['102 094 716', '60018', '22032926475'], 25, 7020),
} as const satisfies Record<string, Supplier>

/**
 * `price` is for one unit and without VAT, which `totalsOf` adds on top.
 */
export type InvoiceLine = { text: string; quantity: number; price: number }

export type Invoice = {
  /**
   * Has to be unique across both companies, because `invoiceOf` returns the first match.
   */
  id: string
  /**
   * The company that owes the money.
   */
  company: 'solbakken' | 'fjordfrakt'
  supplier: Supplier
  /**
   * A string, since not every supplier uses digits alone: '2027-118'.
   */
  number: string
  /** Days from today, like the next. */
  dated: number
  /**
   * Negative once the date has passed. [-32, -2] is an invoice written 32 days ago that fell due
   * the day before yesterday, and 0 means due today.
   */
  due: number
  /**
   * Built from the invoice number: '4417' is padded to '0004417' and becomes '000004417'. A number
   * longer than seven characters is kept whole.
   */
  kid: string
  lines: readonly InvoiceLine[]
}

type Lines = readonly (readonly [text: string, quantity: number, price: number])[]

/**
 * Takes the company first and returns a function for the rest, so each entry in the list only
 * states what differs. The supplier is looked up here and stored as an object, not as its key.
 */
const invoiceTo = (company: Invoice['company']) =>
  (id: string, from: keyof typeof SUPPLIERS, number: string, [dated, due]: [number, number], lines: Lines): Invoice => ({
    id,
    company,
    supplier: SUPPLIERS[from],
    number,
    dated,
    due,
    kid: `00${number.padStart(7, '0')}`,
    lines: lines.map(([text, quantity, price]) => ({ text, quantity, price })),
  })
const bakery = invoiceTo('solbakken')
const haulage = invoiceTo('fjordfrakt')

/**
 * Four goods, repeated in full for each delivery, so `everyDelivery(9)` gives 36 lines.
 */
const DAIRY_GOODS = [['Helmelk, 10 l', 6, 148.5], ['Fløte, 5 l', 4, 312], ['Smør, 5 kg', 3, 489.9], ['Rømme, 3 kg', 2, 118]] as const

/** Two papers are so long that they take a second page. */
const everyDelivery = (days: number): Lines =>
  Array.from({ length: days }, (_, day) => DAIRY_GOODS.map(([text, quantity, price]) =>
    [`${text} (levering ${day + 1})`, quantity, price] as const)).flat()
/**
 * Destination and price both follow the remainder by 4, so a place always costs the same: Molde
 * 640, Volda 725, Ørsta 810, Stranda 895. Trip 34 has index 33, remainder 1, and goes to Volda.
 */
const everyTrip: Lines = Array.from({ length: 34 }, (_, trip) =>
  [`Tur ${trip + 1}, ${['Molde', 'Volda', 'Ørsta', 'Stranda'][trip % 4]}`, 1, 640 + (trip % 4) * 85])

/**
 * Dates are relative, so the mix of paid-up time, due today and overdue stays the same whenever
 * the examples are used.
 */
export const INVOICES: readonly Invoice[] = [
  bakery('mel-mai', 'mill', '4417', [-10, 4], [['Rugmel, sekk på 25 kg', 40, 312.5]]),
  bakery('emballasje-april', 'boxes', '20881', [-32, -2], [['Kakeeske, 30 cm', 1200, 1.65], ['Bakepapir, rull', 24, 13.85]]),
  bakery('meieri-mai', 'dairy', '70341', [-3, 11], everyDelivery(9)),
  bakery('frakt-april', 'haulier', '9120', [-5, 9], everyTrip),
  bakery('egg-uke-1', 'eggs', '1188', [-6, 8], [['Egg, frittgående, 360 stk.', 5, 864]]),
  bakery('egg-uke-2', 'eggs', '1204', [-1, 13], [['Egg, frittgående, 360 stk.', 6, 864], ['Eggeplomme, 1 kg', 4, 129.5]]),
  bakery('strom-april', 'power', '338120', [-12, 2], [['Strøm, kWh', 8420, 0.92], ['Nettleie, kWh', 8420, 0.48], ['Fastbeløp', 1, 390]]),
  bakery('strom-mars', 'power', '331907', [-42, -28], [['Strøm, kWh', 9115, 0.97], ['Nettleie, kWh', 9115, 0.48], ['Fastbeløp', 1, 390]]),
  bakery('kaffe', 'coffee', '5512', [-8, 6], [['Kaffebønner, 1 kg', 24, 189], ['Filterkaffe, 1 kg', 12, 149]]),
  bakery('kaffe-forrige', 'coffee', '5470', [-38, -24], [['Kaffebønner, 1 kg', 18, 189]]),
  bakery('internett', 'internet', '88012', [-9, 5], [['Fiber, en måned', 1, 899], ['Fast telefon', 2, 149]]),
  bakery('renhold', 'cleaning', '2317', [-4, 26], [['Renhold av butikk, timer', 22, 395], ['Vindusvask', 1, 850]]),
  bakery('ovn', 'ovens', '640', [-15, -1], [['Bytte av varmeelement', 1, 4280], ['Arbeid, timer', 3.5, 1090], ['Reise', 1, 760]]),
  bakery('husleie', 'landlord', '1706', [-7, 0], [['Leie av bakeri, en måned', 1, 38500], ['Felleskostnader', 1, 4200]]),
  bakery('sjokolade', 'chocolate', '2027-118', [-11, 19], [['Couverture 55 %, 10 kg', 12, 94.5], ['Kakaosmør, 5 kg', 4, 78.25]]),
  bakery('skruer', 'hardware', '77120', [-2, -2], [['Hyllebærer', 6, 39.92], ['Skruer, pakke', 2, 55.2], ['Maling, hvit, 3 l', 1, 319.2]]),
  bakery('papir', 'paper', '9904', [-5, 25], [['Kassaruller, eske', 3, 210], ['Kopipapir', 5, 62.4]]),
  bakery('emballasje-mai', 'boxes', '20994', [-2, 28], [['Brødpose, papir', 5000, 0.38], ['Kakeeske, 24 cm', 800, 1.42]]),
  bakery('rug', 'mill', '4431', [-1, 13], [['Hvetemel, sekk på 25 kg', 24, 298], ['Havregryn, sekk på 20 kg', 6, 265]]),
  bakery('mel-april', 'mill', '4389', [-40, -26], [['Hvetemel, sekk på 25 kg', 36, 312.5]]),
  bakery('frakt-mars', 'haulier', '9054', [-36, -22], [['Kjøring til butikker, turer', 28, 690]]),
  bakery('renhold-april', 'cleaning', '2288', [-34, -4], [['Renhold av butikk, timer', 20, 395]]),
  bakery('internett-april', 'internet', '87230', [-39, -25], [['Fiber, en måned', 1, 899]]),
  bakery('husleie-april', 'landlord', '1689', [-37, -30], [['Leie av bakeri, en måned', 1, 38500], ['Felleskostnader', 1, 4200]]),
  bakery('egg-april', 'eggs', '1152', [-33, -19], [['Egg, frittgående, 360 stk.', 10, 858]]),
  bakery('sukker', 'mill', '4440', [0, 14], [['Sukker, sekk på 25 kg', 16, 274.5], ['Melis, 10 kg', 8, 168]]),

  haulage('diesel-1', 'diesel', '51207', [-6, 8], [['Diesel, liter', 3840, 15.42], ['AdBlue, liter', 200, 9.8]]),
  haulage('diesel-2', 'diesel', '51266', [-1, 13], [['Diesel, liter', 4125, 15.36]]),
  haulage('bom-mai', 'tolls', '774102', [-3, 11], [['Passeringer', 318, 47], ['Ferge, lastebil', 12, 412]]),
  haulage('dekk', 'tyres', '3318', [-9, -1], [['Vinterdekk 315/70', 8, 3890], ['Omlegging', 8, 420]]),
  haulage('bom-april', 'tolls', '768815', [-33, -19], [['Passeringer', 296, 47]]),
]

export function invoiceOf(id: string): Invoice {
  const invoice = INVOICES.find(one => one.id === id)
  // A misspelt id stops at once with its name in the message, instead of passing undefined on to
  // whoever draws the invoice.
  if (!invoice) throw new Error(`There is no invoice ${id} in the examples.`)
  return invoice
}

/** Everything is rounded here, so that all who show it agree to the last øre. */
const rounded = (amount: number) => Math.round(amount * 100 + 1e-6) / 100

/**
 * Rounds each line before anything is summed, so the lines as shown add up to the net amount. The
 * tiny addend in `rounded` lifts halves that floating point stores slightly too low: 1.005 becomes
 * 1.01, not 1.
 */
export const lineAmount = ({ quantity, price }: InvoiceLine) => rounded(quantity * price)

/**
 * For 'emballasje-april' the lines are 1980 and 332.40, so net is 2312.40, VAT at 25 per cent
 * 578.10 and the total 2890.50. Without lines all three are 0.
 */
export function totalsOf({ lines, supplier }: Invoice): { net: number; vat: number; total: number } {
  const net = rounded(lines.reduce((sum, line) => sum + lineAmount(line), 0))
  // VAT is taken once from the rounded net, not line by line; summing it per line could differ by
  // an øre.
  const vat = rounded((net * supplier.vat) / 100)
  return { net, vat, total: rounded(net + vat) }
}

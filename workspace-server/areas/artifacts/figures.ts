/** The figures that artifact pages may show live. */
type Row = Readonly<Record<string, string | number>>
/** `held`: some of it is kept back. `answered`: which systems have answered. */
export type Figures = { rows: Row[]; held?: boolean; answered?: string[] }

/**
 * Rows keep the order in which the entries are written, because no name here is a bare whole
 * number, which JavaScript would move to the front. '3000 Salg' is an ordinary key.
 */
const amounts = (entries: Readonly<Record<string, number>>): Row[] =>
  Object.entries(entries).map(([name, amount]) => ({ name, amount }))

/**
 * The keys are the `binding` names that a page sends. These objects are shared by all requests and
 * must not be changed in place.
 */
const FIGURES: Readonly<Record<string, Figures>> = {
  'owner.sources': { rows: [{ name: 'Kassesystem', state: 'ok' }, { name: 'Regnskap', state: 'ok' }] },
  'owner.sales': { rows: amounts({ 'Molde sentrum': 184_320, Storgata: 121_790, Havna: 64_115 }), answered: ['pos'] },
  'owner.stock': { rows: amounts({ Hvetemel: 1_240, Smør: 86, Gjær: 31 }) },
  'owner.retention': { rows: amounts({ 'Kom igjen innen en måned': 62, 'Nye kunder': 118 }) },
  'owner.bestsellers': { rows: amounts({ Kanelbolle: 5_060, Grovbrød: 3_120, Surdeigsbrød: 2_410 }) },
  'owner.channels': { rows: amounts({ Butikk: 312_400, Nettbutikk: 38_900, Hotell: 71_250 }) },
  'owner.finance': { rows: amounts({ Inntekter: 1_482_000, Kostnader: 1_297_500 }), held: true },
  'owner.ar_aging': { rows: amounts({ 'Ikke forfalt': 94_300, '1–30 dager': 18_700, 'Over 30 dager': 4_250 }) },
  'owner.gl': { rows: amounts({ '3000 Salg': 1_482_000, '4000 Varekjøp': 538_200, '5000 Lønn': 611_400 }) },
  'owner.catalog': { rows: amounts({ Brød: 14, Søtt: 22, Mat: 9, Drikke: 7 }) },
  'owner.logistics': { rows: amounts({ 'Levert i tide': 97, Forsinket: 3 }) },
  'owner.service': { rows: amounts({ 'Åpne saker': 4, 'Løst denne uken': 19 }) },
}

/** The haulier has half of everything. */
export function figuresOf(company: string, name: string): Figures | null {
  // `hasOwn` keeps inherited names such as 'toString' from being taken for figures. An unknown
  // name gives null, which the route turns into 404.
  const figures = Object.hasOwn(FIGURES, name) ? FIGURES[name]! : null
  if (!figures || company !== 'fjordfrakt') return figures
  // Rounds to whole numbers, with halves going up: 86 becomes 43, and 31 becomes 16. A row without
  // a numeric `amount`, such as those with a `state`, passes unchanged.
  const halved = (row: Row) => (typeof row.amount === 'number' ? { ...row, amount: Math.round(row.amount / 2) } : row)
  // A new object with new rows, so that halving never reaches FIGURES and a second request doesn't
  // halve again. `held` and `answered` follow along.
  return { ...figures, rows: figures.rows.map(halved) }
}

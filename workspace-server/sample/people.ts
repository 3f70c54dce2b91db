import { ASSISTANT_EMAIL } from '../../common/settings.ts'

/** The example people of two companies in the same town: a bakery, and the haulier that drives for it. */

export const COMPANIES = [
  { slug: 'solbakken', name: 'Solbakken Bakeri', company_no: 1001 },
  { slug: 'fjordfrakt', name: 'Fjordfrakt Transport', company_no: 1002 },
] as const

type Sample = { name: string; title: string; department: string; companies: string[] }

const bakery = (name: string, title: string, department: string): Sample => ({
  name,
  title,
  department,
  companies: ['solbakken'],
})
const haulier = (name: string, title: string, department: string): Sample => ({
  name,
  title,
  department,
  companies: ['fjordfrakt'],
})

/** The first two share a direct conversation; the third has several hundred conversations. */
export const PEOPLE: readonly Sample[] = [
  { name: 'Ingrid Aune', title: 'Daglig leder', department: 'Ledelse', companies: ['solbakken', 'fjordfrakt'] },
  bakery('Jonas Berg', 'Produksjonssjef', 'Produksjon'),
  { name: 'Marte Lien', title: 'Kundekoordinator', department: 'Kundeservice', companies: ['solbakken', 'fjordfrakt'] },
  haulier('Tariq Hussain', 'Kjøreleder', 'Drift'),
  bakery('Silje Moen', 'Baker', 'Produksjon'),
  bakery('Anders Vik', 'Konditor', 'Produksjon'),
  bakery('Hanne Dahl', 'Regnskapsfører', 'Økonomi'),
  bakery('Piotr Nowak', 'Baker', 'Produksjon'),
  bakery('Åse Østby', 'Butikksjef', 'Butikk'),
  bakery('Emil Strand', 'Lærling', 'Produksjon'),
  bakery('Ragnhild Fosse', 'Innkjøper', 'Innkjøp'),
  bakery('Daniel Tesfay', 'Butikkmedarbeider', 'Butikk'),
  haulier('Kjell Myhre', 'Sjåfør', 'Drift'),
  haulier('Lina Johansson', 'Sjåfør', 'Drift'),
  haulier('Bjørn Erik Sæther', 'Verkstedleder', 'Verksted'),
  haulier('Nora Krogh', 'Lønn og fravær', 'Økonomi'),
  haulier('Amund Rud', 'Sjåfør', 'Drift'),
  haulier('Sofie Brekke', 'Kundeservice', 'Kundeservice'),
]

/** Customers write from outside, and the assistant answers them; they have no sign-in. */
export const CUSTOMERS_WITH_NAMES = [
  { name: 'Vilde Naustdal', email: 'vilde@kafemaken.example' },
  { name: 'Gunnar Stranda', email: 'gunnar@fjellstua.example' },
  { name: 'Nuvra', email: ASSISTANT_EMAIL },
]

/** `Bjørn Erik Sæther` writes from `bjorn.erik.saether@fjordfrakt.example`. */
export function emailOf({ name, companies }: { name: string; companies: readonly string[] }): string {
  const plain = name
    .toLowerCase()
    .replaceAll('æ', 'ae')
    .replaceAll('ø', 'o')
    .replaceAll('å', 'a')
    .replaceAll(/[^a-z]+/g, '.')
  return `${plain}@${companies[0]}.example`
}

/** Norwegian numbers that begin with 1 belong to nobody. */
export function phoneOf(index: number): string {
  return `+47155501${String(index + 10)}`
}

const everybody = [...PEOPLE.map(person => ({ name: person.name, email: emailOf(person) })), ...CUSTOMERS_WITH_NAMES]

/** Everybody in the examples has a first name of their own. */
export function email(firstName: string): string {
  const person = everybody.find(({ name }) => name.startsWith(firstName))
  if (!person) throw new Error(`Nobody in the examples is called ${firstName}.`)
  return person.email
}

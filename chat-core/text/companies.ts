import type { Company } from '../api/types.ts'
import { foldForSearch, searchWords } from './fold.ts'

/** Reads the rows of `/api/companies`, each company once. */
export function normalizeCompanies(rows: readonly Readonly<Record<string, unknown>>[]): Company[] {
  const companies = new Map<string, Company>()
  for (const row of rows) {
    const slug = String(row.slug ?? row.company_slug ?? '')
    if (!slug || companies.has(slug)) continue
    const company: Company = { slug, name: String(row.name ?? row.company_name ?? slug) }
    if (row.company_no !== undefined) company.company_no = Number(row.company_no)
    companies.set(slug, company)
  }
  return [...companies.values()]
}

/** The company to select: the current one while it is in the list. */
export function pickCompany(companies: readonly Company[], current: string): string {
  return companies.some(company => company.slug === current) ? current : (companies[0]?.slug ?? '')
}

export function filterCompanies(companies: readonly Company[], query: string): Company[] {
  const words = searchWords(query)
  return companies.filter(({ name, slug }) => {
    const text = `${foldForSearch(name)} ${foldForSearch(slug)}`
    return words.every(word => text.includes(word))
  })
}

/** For narrow places: without what all companies have in their names. */
export function shortCompanyName(name: string): string {
  return name
    .replace(/^aktieselskapet\s+/i, '')
    .replace(/\s+(?:asa?|ltd|ab|aps|a\/s)$/i, '')
    .trim()
}

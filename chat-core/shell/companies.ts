/** The companies as the frame shows them: as folders of the conversations, and as what a list is narrowed to. */
import type { Company, Conversation } from '../api/types.ts'
import { DIRECT } from '../chat/rows.ts'
import { shortCompanyName } from '../text/companies.ts'
import type { CompanyRequest } from './shell.ts'

export type CompanyFolder = {
  kind: 'all' | 'portal' | 'company'
  /** Of a company; else ''. */
  slug: string
  label: string
  unread: number
}

const MOST_FOLDERS = 5

/** All conversations, those with customers, and the companies with the most of them. `current` is always there. */
export function companyFolders(
  companies: readonly Company[],
  conversations: readonly Conversation[],
  { current, unread }: { current: string; unread: number },
): CompanyFolder[] {
  const rows = conversations.filter(row => !row.archived)
  const portal = rows.filter(({ kind }) => kind === 'portal')
  const rowsOf = new Map(companies.map(({ slug }) => [slug, [] as Conversation[]]))
  for (const row of rows) if (row.kind !== 'direct') rowsOf.get(row.company_slug ?? '')?.push(row)
  const count = ({ slug }: Company) => rowsOf.get(slug)!.length
  const busiest = companies.filter(count).sort((a, b) => count(b) - count(a)).slice(0, MOST_FOLDERS)
  const chosen = companies.find(({ slug }) => slug === current)
  if (chosen && !busiest.includes(chosen)) busiest.push(chosen)
  return [
    { kind: 'all', slug: '', label: 'Alle', unread },
    ...(portal.length > 0
      ? [{ kind: 'portal', slug: '', label: 'Kundechat', unread: unreadIn(portal) } as const]
      : []),
    ...busiest.map(({ slug, name }) => ({
      kind: 'company' as const,
      slug,
      label: shortCompanyName(name),
      unread: unreadIn(rowsOf.get(slug)!),
    })),
  ]
}

const unreadIn = (rows: readonly Conversation[]) => rows.reduce((sum, row) => sum + (row.unread_count ?? 0), 0)

/** Whose pages the sections show: that of the company which the lists are narrowed to, else that of the selected one. */
export const shownCompany = (filter: string, selected: string) => (filter && filter !== DIRECT ? filter : selected)

/** What the button says that opens the company picker. '' when there is nothing to say. */
export function companyFilterLabel(request: CompanyRequest, companies: readonly Company[], home: string): string {
  const nameOf = (slug: string) => companies.find(company => company.slug === slug)?.name ?? slug
  switch (request.mode) {
    case 'home':
      return nameOf(home)
    case 'filter':
      if (request.value === DIRECT) return 'Direktemeldinger'
      return request.value ? nameOf(request.value) : 'Alle selskaper'
    case 'multi': {
      const { values } = request
      if (values.length === 0) return 'Ingen selskaper valgt'
      if (values.length === 1) return nameOf(values[0]!)
      return values.length >= companies.length ? 'Alle selskaper' : `${values.length} selskaper`
    }
  }
}

/** Whether something is hidden, which the button then shows and can undo. */
export function isNarrowed(request: CompanyRequest, companies: readonly Company[]): boolean {
  if (request.allowAll === false || request.mode === 'home') return false
  return request.mode === 'multi' ? request.values.length < companies.length : request.value !== ''
}

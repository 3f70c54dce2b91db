import { ZeltoHttpError, type ApiClient } from './client.ts'
import { errorText } from './errorText.ts'

/** What the national register knows of a firm, and what the workspace knows of it. */
export type OrganisationLookup = {
  org_no: string
  name: string
  address_line?: string | null
  postal_code?: string | null
  city?: string | null
  /** The firm is on the workspace already. */
  exists?: boolean
  /** I belong to it. */
  member?: boolean
  company_slug?: string | null
}

const NINE_DIGITS = 'Organisasjonsnummeret må ha ni siffer.'

export const orgNumberDigits = (text: string) => text.replace(/\s+/g, '')

export const isOrgNumber = (text: string) => /^\d{9}$/.test(orgNumberDigits(text))

/** In groups of three; what is no number comes back without its blanks. */
export function formatOrgNumber(text: string): string {
  const digits = orgNumberDigits(text)
  return isOrgNumber(digits) ? digits.replace(/(\d{3})(?=\d)/g, '$1 ') : digits
}

export async function lookupOrganisation(
  client: ApiClient,
  number: string,
  signal?: AbortSignal,
): Promise<OrganisationLookup> {
  return client.get('/api/workspace/lookup', { query: { org_no: checked(number) }, signal })
}

/** Whoever creates a company is its administrator. */
export async function createWorkspaceCompany(
  client: ApiClient,
  number: string,
): Promise<{ company_slug: string; general_conversation_id: string }> {
  return client.post('/api/workspace/create', { org_no: checked(number) })
}

function checked(number: string): string {
  if (!isOrgNumber(number)) throw new Error(NINE_DIGITS)
  return orgNumberDigits(number)
}

/** Reads the refusal to make a company that is there already. */
export function companyExistsConflict(error: unknown): { company_slug: string; member: boolean } | null {
  if (!(error instanceof ZeltoHttpError) || error.status !== 409 || error.code !== 'company_exists') return null
  const { company_slug: slug, member } = error.body as Record<string, unknown>
  return { company_slug: typeof slug === 'string' ? slug : '', member: member === true }
}

/** What to tell the person when a look-up or a creation failed. */
export function workspaceCreateErrorText(error: unknown): string {
  if (error instanceof ZeltoHttpError) {
    const known = errorTexts[error.status]
    if (known) return known
    if (error.isTransient) return 'Zelto svarer ikke akkurat nå. Prøv igjen om litt.'
  }
  return errorText(error, 'Kunne ikke fullføre. Prøv igjen.')
}

const errorTexts: Readonly<Record<number, string | undefined>> = {
  400: NINE_DIGITS,
  401: 'Logg inn på nytt og prøv igjen.',
  403: 'Kontoen din kan ikke opprette firma. Logg inn med en vanlig Zelto-konto.',
  404: 'Fant ingen virksomhet med dette organisasjonsnummeret i Brønnøysundregistrene.',
}

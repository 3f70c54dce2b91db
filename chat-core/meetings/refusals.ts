import { errorText } from '../api/errorText.ts'
export const noSharedCompanyText = 'Fant ingen felles selskap å ringe i. Dere må ha tilgang til det samme selskapet.'
export const wrongCompanyText = 'Du er logget inn i et annet selskap enn dette anropet. Bytt selskap og prøv igjen.'

/** Two refusals come as bare words. */
const texts: Readonly<Record<string, string>> = {
  not_in_company: noSharedCompanyText,
  company_mismatch: wrongCompanyText,
}

/** What the person reads of a failure. */
export function refusalText(error: unknown, fallback: string): string {
  const message = error instanceof Error ? error.message : ''
  return Object.hasOwn(texts, message) ? texts[message]! : errorText(error, fallback)
}

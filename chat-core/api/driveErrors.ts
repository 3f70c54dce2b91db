/** What the person reads when the workspace's files refuse or don't answer. */
import { ZeltoHttpError } from './client.ts'
import { toldBy } from './errorText.ts'

export const sessionExpiredText = 'Innloggingen er utløpt. Logg inn på nytt.'

/** `fallback` says what couldn't be done, for failures that have no text of their own. */
export function driveErrorText(error: unknown, fallback: string): string {
  if (!(error instanceof ZeltoHttpError)) return fallback
  const detail = toldBy(error, 'detail')
  switch (error.status) {
    case 401:
      return sessionExpiredText
    case 403:
      return detail || 'Du har ikke tilgang til dette i Filer.'
    case 404:
      return 'Dokumentet er ikke tilgjengelig for deg.'
    case 409:
      return 'Dokumentet er endret av noen andre. Åpne det på nytt og prøv igjen.'
    case 413:
      return 'Filen er for stor til å lastes opp.'
    case 503:
      return 'Filer er ikke tilgjengelig akkurat nå. Prøv igjen om litt.'
    case 429:
      return 'For mange forespørsler akkurat nå. Vent litt og prøv igjen.'
  }
  if (error.isTransient) return 'Fikk ikke svar fra Zelto. Prøv igjen.'
  return detail || toldBy(error, 'error') || fallback
}

const hasStatus = (error: unknown, ...statuses: number[]) =>
  error instanceof ZeltoHttpError && statuses.includes(error.status)

/** The server lacks this part, or doesn't tell this person of it. */
export const isAbsentError = (error: unknown) => hasStatus(error, 404)

/** What a list shows may not be seen any more. */
export const isDeniedError = (error: unknown) => hasStatus(error, 401, 403, 404)

/** The open file is out of reach. */
export const isGoneError = (error: unknown) => hasStatus(error, 401, 404)

type ErrorFields = { actionError?: string | null; spacesError?: string | null; error?: string | null }

/** After a success, nobody needs to sign in again. Answers what to change in a store's state. */
export function clearSessionExpiredErrors({ actionError, spacesError, error }: ErrorFields): ErrorFields {
  return {
    ...(actionError === sessionExpiredText && { actionError: null }),
    ...(spacesError === sessionExpiredText && { spacesError: null }),
    ...(error === sessionExpiredText && { error: null }),
  }
}

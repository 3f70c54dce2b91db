/** What is said when something about a customer's credit didn't go. */
import { isUnanswered, ZeltoHttpError } from '../api/client.ts'
import { errorText, toldBy } from '../api/errorText.ts'

export type CreditLoadState = 'denied' | 'missing' | 'error'

export function creditLoadState(failure: unknown): CreditLoadState {
  const status = statusOf(failure)
  return status === 401 || status === 403 ? 'denied' : status === 404 ? 'missing' : 'error'
}

export function closureErrorText(failure: unknown): string {
  return toldBy(failure, 'error') || textFor(failure, {
    0: 'Ingen forbindelse. Prøv igjen.',
    403: 'Du har ikke rollen som kreves («approver») for å varsle stenging.',
    404: 'Kunden finnes ikke i dette selskapet.',
    409: 'Kunden er alt sperret, unntatt, eller har en varslet stenging.',
    502: 'Varselet nådde ikke kunden, så ingen stenging er planlagt.',
  }) || messageOf(failure) || 'Gikk ikke. Prøv igjen.'
}

export function creditLimitErrorText(failure: unknown): string {
  return toldBy(failure, 'detail') || toldBy(failure, 'error')
    || textFor(failure, { 403: 'Du har ikke tilgang til å endre kredittgrensen.' })
    || 'Kunne ikke lagre kredittgrensen. Prøv igjen.'
}

export function creditDecisionErrorText(failure: unknown): string {
  return textFor(failure, {
    0: 'Ingen forbindelse. Prøv igjen.',
    400: messageOf(failure) || 'Serveren avviste beslutningen.',
    403: 'Du har ikke rollen som kreves for å avgjøre kredittsaker.',
    404: 'Saken finnes ikke lenger.',
    409: 'Noen andre har allerede avgjort denne.',
    502: 'Beslutningen er lagret, men Visma svarte ikke — kunden er fortsatt åpen.',
  }) || messageOf(failure) || 'Gikk ikke. Prøv igjen.'
}

export const creditCaseErrorText = (failure: unknown) => textFor(failure, {
  403: 'Du har ikke tilgang til denne kredittsaken.',
  404: 'Saken finnes ikke lenger.',
}) || 'Kunne ikke hente saken. Prøv igjen.'

/** The server may have done it, or knows something that isn't on the screen. */
export const needsAnotherLook = (failure: unknown) => isUnanswered(failure) || isConflict(failure)

/** Somebody else was faster. */
export const isConflict = (failure: unknown) => statusOf(failure) === 409

const statusOf = (failure: unknown) => (failure instanceof ZeltoHttpError ? failure.status : undefined)
const textFor = (failure: unknown, texts: Readonly<Record<number, string>>) => texts[statusOf(failure) ?? -1]
const messageOf = (failure: unknown) => errorText(failure, '')

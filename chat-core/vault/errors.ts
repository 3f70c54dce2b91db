/*
 * Turns a failed vault call into the one sentence that the person reads, from the most specific
 * cause down to the caller's own fallback.
 */
import { ZeltoHttpError } from '../api/client.ts'
import { isRecord } from '../values.ts'

const NO_ANSWER = 'Fikk ikke svar fra Zelto. Prøv igjen.'

/** What the person reads when a call of the vault failed. `fallback` says what was tried. */
export function vaultErrorMessage(error: unknown, fallback: string, unanswered = NO_ANSWER): string {
  if (!(error instanceof ZeltoHttpError)) return fallback
  const body = isRecord(error.body) ? error.body : {}
  // A detail of nothing but spaces becomes '' and gives way to the fixed text.
  const detail = typeof body.detail === 'string' ? body.detail.trim() : ''
  // Has to come before the statuses: such an answer may be a 403, which would read as missing
  // access.
  if (body.error === 'step_up_required') {
    return 'Zelto vil at du bekrefter hvem du er før verdien vises. Gjør det i Zelto i nettleseren, og prøv igjen her.'
  }
  if (error.status === 429) return 'Du har vist for mange oppføringer akkurat nå. Vent litt og prøv igjen.'
  if (error.status === 401) return 'Innloggingen er utløpt. Logg inn på nytt.'
  if (error.status === 403) return detail || 'Du har ikke tilgang til dette i hvelvet.'
  if (error.status === 404) return 'Oppføringen finnes ikke, eller du kan ikke se den.'
  if (error.isTransient) return unanswered
  return detail || fallback
}

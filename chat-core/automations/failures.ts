import { ZeltoHttpError } from '../api/client.ts'
import { errorText } from '../api/errorText.ts'

export const statusOf = (error: unknown): number | null => (error instanceof ZeltoHttpError ? error.status : null)

/** Why a change of settings that several share was refused. `tooMany` names what there was too much of. */
export function changeFailureText(error: unknown, tooMany: string): string {
  const status = statusOf(error)
  if (status === 429) return `For mange ${tooMany} på ett minutt — vent litt.`
  if (status === 403) return 'Bare eieren av samtalen eller en selskapsadministrator kan endre dette.'
  return errorText(error, 'Det gikk ikke. Prøv igjen.')
}

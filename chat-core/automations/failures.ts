import { ZeltoHttpError } from '../api/client.ts'

export const statusOf = (error: unknown): number | null => (error instanceof ZeltoHttpError ? error.status : null)

/**
 * What the server said, else `fallback`: without an answer there are only the engine's own English words, and some
 * answers hold a mere code such as `rate_limited`.
 */
export function messageOf(error: unknown, fallback: string): string {
  const message = statusOf(error) !== 0 && error instanceof Error ? error.message : ''
  return /^[a-z_]*$/.test(message) ? fallback : message
}

/** Why a change of settings that several share was refused. `tooMany` names what there was too much of. */
export function changeFailureText(error: unknown, tooMany: string): string {
  const status = statusOf(error)
  if (status === 429) return `For mange ${tooMany} på ett minutt — vent litt.`
  if (status === 403) return 'Bare eieren av samtalen eller en selskapsadministrator kan endre dette.'
  return messageOf(error, 'Det gikk ikke. Prøv igjen.')
}

import { ZeltoHttpError } from '../api/client.ts'
import { driveErrorText } from '../api/driveErrors.ts'
import { isRecord } from '../values.ts'

/** What the person reads when work on a page or folder failed: what the server or a rule says, else `fallback`. */
export function failureText(error: unknown, fallback: string): string {
  if (!(error instanceof ZeltoHttpError)) return (error instanceof Error && error.message) || fallback
  const isTold = isRecord(error.body) && typeof error.body.error === 'string' && error.body.error !== ''
  return isTold ? error.message : driveErrorText(error, fallback)
}

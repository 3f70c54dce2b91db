import { driveErrorText } from '../api/driveErrors.ts'
import { errorText } from '../api/errorText.ts'

/** What the person reads when work on a page or folder failed: what the server or a rule says, else `fallback`. */
export function failureText(error: unknown, fallback: string): string {
  return errorText(error, '') || driveErrorText(error, fallback)
}

import { driveErrorText } from '../api/driveErrors.ts'
import { errorText } from '../api/errorText.ts'
import { BrokenRule } from './document/fields.ts'

/** What the server says or the rule that was broken, else `fallback`. */
export const toldText = (error: unknown, fallback: string): string =>
  (error instanceof BrokenRule && error.message) || errorText(error, fallback)

/** The same for work on the workspace's files, whose failures have words of their own. */
export function failureText(error: unknown, fallback: string): string {
  return toldText(error, '') || driveErrorText(error, fallback)
}

import { isRecord } from '../values.ts'
import { isKnownError, ZeltoHttpError } from './client.ts'

/**
 * What a person reads of a failure: the server's own words, or those of the rule that was broken, else `fallback`, which
 * says what was tried.
 */
export function errorText(error: unknown, fallback: string): string {
  if (error instanceof ZeltoHttpError) {
    if (isKnownError(error.code)) return error.message
    const told = isRecord(error.body) ? [error.body.message, error.body.error] : []
    return told.map(wordsIn).find(Boolean) ?? fallback
  }
  return error instanceof Error && !isOfEngine(error) ? wordsIn(error.message) || fallback : fallback
}

/** A gateway answers with the source of its page, and some refusals with a bare code. */
function wordsIn(text: unknown): string {
  const words = typeof text === 'string' ? text.trim() : ''
  return words.startsWith('<') || /^[a-z\d]+(_[a-z\d]+)+$/.test(words) ? '' : words
}

/** The engine complains in English, about things that only a developer knows. */
const isOfEngine = (error: Error) =>
  [TypeError, RangeError, ReferenceError, SyntaxError, DOMException].some(kind => error instanceof kind)

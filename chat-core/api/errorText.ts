import { isRecord } from '../values.ts'
import { isKnownError, ZeltoHttpError } from './client.ts'

/**
 * What a person reads of a failure: the server's own words, or those of the rule that was broken, else `fallback`, which
 * says what was tried.
 */
export function errorText(error: unknown, fallback: string): string {
  if (error instanceof ZeltoHttpError) {
    return (isKnownError(error.code) ? error.message : toldBy(error, 'message', 'error')) || fallback
  }
  return (error instanceof Error && !isForDevelopers(error) && wordsIn(error.message)) || fallback
}

type Told = 'message' | 'detail' | 'error'

/** The first words for people under one of these names in the server's answer, or ''. */
export function toldBy(failure: unknown, ...names: Told[]): string {
  const body = failure instanceof ZeltoHttpError && isRecord(failure.body) ? failure.body : {}
  return names.map(name => wordsIn(body[name])).find(Boolean) ?? ''
}

/** A gateway answers with the source of its page, and some refusals with a bare code. */
function wordsIn(text: unknown): string {
  const words = typeof text === 'string' ? text.trim() : ''
  return words.startsWith('<') || /^[a-z\d_]*$/.test(words) ? '' : words
}

/** The engine complains in English, and so do our own parts that name themselves: "secure: no keys for this account". */
const isForDevelopers = (error: Error) =>
  [TypeError, RangeError, ReferenceError, SyntaxError, DOMException].some(kind => error instanceof kind)
  || /^[a-z\d]+: /.test(error.message)

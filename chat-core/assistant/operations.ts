/** What became of an operation that the assistant wanted to run. */
import type { OperationAnswer } from '../api/assistant.ts'
import { oneOf } from '../cards/reading.ts'
import { recordOf } from '../values.ts'
import { readableText } from './content.ts'

export type OperationOutcome =
  | { state: 'rejected' | 'expired' }
  | { state: 'error'; text: string }
  | { state: 'done'; status: number; ok: boolean; text: string }

/** For a press whose outcome nobody knows. */
export const maybeDone = (what: string) => `${what} kan være gjort likevel, så sjekk det før du prøver igjen.`

export function operationOutcomeOf(answer: OperationAnswer, action: 'run' | 'reject'): OperationOutcome {
  if (action === 'reject') return { state: 'rejected' }
  const { note, ok, result, status } = answer
  // Half a server says 200 to anything.
  if (typeof status !== 'number') return { state: 'error', text: `Svaret var tomt. ${maybeDone('Operasjonen')}` }
  return { state: 'done', status, ok: ok === true, text: readableText(result ?? note) }
}

/** Whether it didn't do what the person wanted. */
export const hasFailed = (outcome: OperationOutcome) => !(outcome.state === 'rejected' || (outcome.state === 'done' && outcome.ok))

export function outcomeText(outcome: OperationOutcome): string {
  switch (outcome.state) {
    case 'rejected':
      return 'Avvist. Ingenting ble endret.'
    case 'expired':
      return 'Forslaget er utløpt eller allerede brukt. Be Nuvra om det på nytt.'
    case 'error':
      return `Kunne ikke kjøre operasjonen: ${outcome.text}`
    case 'done': {
      const { ok, status } = outcome
      if (ok) return `Utført (${status}).`
      return status === 401 || status === 403
        ? `Du har ikke tilgang til dette (${status}) — samme svar som i nettsiden.`
        : `Zelto svarte ${status}.`
    }
  }
}

/** Reads a stored outcome. One that can't be read still means that the operation was pressed. */
export function readOutcome(value: unknown): OperationOutcome | null {
  if (value === undefined) return null
  const { ok, state, status, text }: Readonly<Record<string, unknown>> = recordOf(value)
  const ended = oneOf(state, ['rejected', 'expired'] as const)
  if (ended) return { state: ended }
  if (state === 'done' && typeof status === 'number') {
    return { state, status, ok: ok === true, text: readableText(text) }
  }
  return { state: 'error', text: readableText(text) }
}

/** What is said in a call: lines of the transcript, a yes or a no to a draft, and why a call ended. */
import { ZeltoHttpError } from '../../api/client.ts'
import { errorText } from '../../api/errorText.ts'
import type { TranscriptLine } from '../state.ts'

const MOST_LINES = 60

/** Pieces of one speaker go on in the last line while `isOpen`; else a new one begins. */
export function appendTranscript(
  lines: readonly TranscriptLine[],
  role: TranscriptLine['role'],
  text: string,
  { isOpen, now }: { isOpen: boolean; now: number },
): readonly TranscriptLine[] {
  const last = lines.at(-1)
  if (isOpen && last?.role === role) return lines.with(-1, { ...last, text: last.text + text })
  return [...lines, { id: `${role}-${now}-${lines.length}`, role, text }].slice(-MOST_LINES)
}

const NO = ['ikke', 'ikkje', 'nei', 'vent', 'stopp', 'avbryt']
const YES = ['ja', 'jo', 'ok', 'okei', 'greit', 'yes']
const AFTER_SEND = ['den', 'det', 'de', 'meldingen', 'svaret', 'nå', 'na', 'takk', 'nuvra', 'gjerne']

/** "Ja, send den." Whatever isn't quite clear sends nothing. */
export function isConfirmUtterance(text: string): boolean {
  const words = wordsOf(text)
  if (!isShort(words) || words.some(word => NO.includes(word))) return false
  const [verb, ...rest] = words.slice(words.findIndex(word => !YES.includes(word)))
  return verb === 'send' && rest.every(word => AFTER_SEND.includes(word))
}

export function isDiscardUtterance(text: string): boolean {
  const words = wordsOf(text)
  return isShort(words)
    && (['nei', 'avbryt', 'slett'].includes(words[0]!) || (words.includes('ikke') && words.includes('send')))
}

const isShort = ({ length }: readonly string[]) => length > 0 && length <= 5
const wordsOf = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}\s]/gu, ' ').split(/\s+/).filter(Boolean)

const unavailable = 'Stemmen er ikke tilgjengelig akkurat nå. Du kan skrive i stedet.'

export function voiceErrorText(error: unknown): string {
  const { name, status } = (error ?? {}) as { name?: unknown; status?: unknown }
  if (name === 'NotAllowedError') {
    return 'Mikrofonen ble ikke tillatt. Du kan slå den på i Systeminnstillinger → Personvern.'
  }
  if (status === 429) return 'Du har en samtale allerede, eller har startet for mange. Prøv igjen om litt.'
  if (status === 503) return unavailable
  // The engine's own texts are English, and a broken connection has none for people.
  return error instanceof ZeltoHttpError ? errorText(error, unavailable) : unavailable
}

export const voiceTexts = {
  unavailable,
  noCompany: 'Velg et selskap før du snakker med Nuvra.',
  readOnly: 'Start en egen samtale for å snakke med Nuvra.',
  tooOld: 'Tale trenger en oppdatert Nuvra-tjeneste. Du kan skrive her i mellomtiden.',
  broken: 'Lydforbindelsen ble brutt. Start Snakk igjen.',
  audioFailed: 'Lyden kunne ikke sendes. Prøv igjen.',
  over: 'Talesesjonen er avsluttet. Samtalen er lagret; start Snakk for å fortsette.',
  timeLimit: 'Samtalen varte i tre minutter og er avsluttet. Start gjerne en ny.',
  offline: 'Frakoblet. Sjekk nettverket og prøv igjen.',
  stale: 'Utkastet er ikke gyldig lenger. Be Nuvra skrive det på nytt.',
  notSent: 'Meldingen ble ikke sendt. Prøv igjen, eller skriv den selv.',
  notSentTo: (recipient: string) => `Meldingen til ${recipient} ble ikke sendt.`,
  maybeSentTo: (recipient: string) =>
    `Fikk ikke svar. Meldingen til ${recipient} kan være sendt likevel, så se i samtalen før du prøver igjen.`,
} as const

/*
 * Holds the settings of a notices channel and reads short commands written there as changes to
 * them. readWish splits a message into a verb and a word, makes a patch for one setting and has
 * `change` check it and apply it to a copy. Storing the result is up to the caller.
 */
import { change, type Setting, type Values } from './settings.ts'

const ENVIRONMENTS = [
  { value: 'prod', label: 'Produksjon' },
  { value: 'stage', label: 'Stage' },
  { value: 'test', label: 'Test' },
]
const LEVELS = [
  { value: 'all', label: 'Alt' },
  { value: 'warnings', label: 'Advarsler og feil' },
  { value: 'errors', label: 'Bare feil' },
]

export const NOTICE_SETTINGS: readonly Setting[] = [
  {
    key: 'environments',
    kind: 'multi',
    label: 'Miljøer',
    options: ENVIRONMENTS,
    empty_label: 'Ingen miljøer, så kanalen er stille.',
    first: ['prod', 'stage', 'test'],
  },
  { key: 'level', kind: 'choice', label: 'Hvor viktig', options: LEVELS, first: 'warnings' },
  {
    key: 'muted_words',
    kind: 'tags',
    label: 'Ord som holdes ute',
    hint: 'Varsler med et av disse ordene kommer ikke hit.',
    empty_label: 'Ingen ord holdes ute.',
    first: ['sikkerhetskopi'],
  },
  { key: 'recoveries', kind: 'toggle', label: 'Si fra når noe er i orden igjen', first: true },
  { key: 'quiet_hours', kind: 'hours', label: 'Stille timer', hint: 'Feil kommer likevel.', first: '22:00–06:00' },
]

/** "Produksjon og Test". */
export function environmentNames({ environments }: Values): string {
  // Goes through ENVIRONMENTS, so the names come in that order whatever the stored one is. Three
  // give «Produksjon, Stage og Test».
  const names = ENVIRONMENTS.filter(({ value }) => (environments as string[]).includes(value)).map(({ label }) => label)
  return names.length > 1 ? `${names.slice(0, -1).join(', ')} og ${names.at(-1)}` : (names[0] ?? 'ingen miljøer')
}

/** What somebody wants who writes "ikke vis test" or "bare prod" in the channel. Null for whatever else people write. */
export function readWish(text: string, values: Values): ReturnType<typeof change> | null {
  // The command has to be the whole message, with at most 40 characters after the verb. Trailing
  // dots, exclamation marks and spaces fall off, so «Bare prod!» gives «Bare» and «prod».
  const [, verb, rest = ''] = /^\s*(ikke vis|bare|vis)\s+([^\n]{1,40}?)[\s.!]*$/i.exec(text) ?? []
  if (!verb) return null
  const word = rest.toLowerCase()
  const named = ENVIRONMENTS.find(({ value, label }) => value === word || label.toLowerCase() === word)?.value
  const environments = values.environments as string[]
  const words = values.muted_words as string[]
  const patch = () => {
    switch (verb.toLowerCase()) {
      case 'bare':
        return named ? { environments: [named] } : word === 'feil' ? { level: 'errors' } : null
      case 'vis':
        if (named) return { environments: [...environments.filter(one => one !== named), named] }
        // Only a word that is muted can be shown again; anything else after «vis» is taken for
        // ordinary talk.
        return words.some(one => one.toLowerCase() === word)
          ? { muted_words: words.filter(one => one.toLowerCase() !== word) }
          : null
      // This is «ikke vis». A word that is no environment gets muted as it was typed, and replaces
      // an entry that differs only in case.
      default:
        return named
          ? { environments: environments.filter(one => one !== named) }
          : { muted_words: [...words.filter(one => one.toLowerCase() !== word), rest] }
    }
  }
  const wanted = patch()
  return wanted && change(NOTICE_SETTINGS, values, wanted)
}

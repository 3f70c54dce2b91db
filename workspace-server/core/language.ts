/**
 * No translator runs here: a text comes back marked with the language that was asked for,
 * so that everything around a translation can be seen and tested.
 */
export const LANGUAGES = [
  { code: 'nb', name: 'Norsk bokmål' },
  { code: 'nn', name: 'Norsk nynorsk' },
  { code: 'en', name: 'Engelsk' },
  { code: 'sv', name: 'Svensk' },
  { code: 'da', name: 'Dansk' },
  { code: 'de', name: 'Tysk' },
  { code: 'pl', name: 'Polsk' },
  { code: 'lt', name: 'Litauisk' },
  { code: 'uk', name: 'Ukrainsk' },
]

export function translate(text: string, to: string) {
  return { body: `[${to}] ${text}`, source_language: /[ąćęłńśźż]/i.test(text) ? 'pl' : 'nb', target_language: to }
}

import type { PlatformSession } from '../platform.ts'

/** Norwegian and English, each under the first of its names that the platform offers. */
const WANTED = [
  ['nb', 'nb-NO', 'no'],
  ['en-US', 'en-GB', 'en'],
]

/** Empty where the system checks in languages of its own choice. */
export function chooseSpellCheckerLanguages(available: unknown, os: NodeJS.Platform = process.platform): string[] {
  if (os === 'darwin' || !Array.isArray(available)) return []
  return WANTED.flatMap(names => names.find(name => available.includes(name)) ?? [])
}

/** Answers the languages that it set. */
export function installSpellCheck(session: PlatformSession, os: NodeJS.Platform): string[] {
  const languages = chooseSpellCheckerLanguages(session.availableSpellCheckerLanguages, os)
  if (languages.length > 0) session.setSpellCheckerLanguages(languages)
  return languages
}

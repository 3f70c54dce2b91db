import { withoutDirectionMarks } from '../../common/fileNames.ts'

/** `kari.nordmann@firma.no` is shown as "Kari Nordmann" where no name is known. */
export function displayNameFromEmail(email: string): string {
  return localPart(email)
    .split(/[._-]+/)
    .filter(Boolean)
    .map(word => word[0]!.toUpperCase() + word.slice(1))
    .join(' ')
}

export function initialsFor(nameOrEmail: string): string {
  const name = nameOrEmail.includes('@') ? displayNameFromEmail(nameOrEmail) : nameOrEmail
  const words = name.trim().split(/\s+/).filter(Boolean).map(word => [...word])
  const [first, last] = [words[0], words.at(-1)]
  if (!first || !last) return '?'
  return (words.length === 1 ? first.slice(0, 2).join('') : `${first[0]}${last[0]}`).toUpperCase()
}

export function typingLine(names: readonly string[]): string {
  const [first, second, ...more] = names.filter(Boolean)
  if (!first) return ''
  if (!second) return `${first} skriver…`
  return more.length === 0 ? `${first} og ${second} skriver…` : `${more.length + 2} skriver…`
}

/** The name of a mail's sender; mail programs like to put it in quotes. */
export function senderDisplayName(displayName: string | null | undefined, email: string): string {
  const name = (displayName ?? '').replace(/^"/, '').replace(/"$/, '').trim()
  return withoutDirectionMarks(name || localPart(email) || email)
}

/** Sorts names the way Norwegians do, with æ, ø and å last. */
export const inNorwegianOrder = new Intl.Collator('nb').compare

const localPart = (email: string) => email.split('@')[0] ?? ''

/** The first three, and how many more there are. */
export function namesText(names: readonly string[]): string {
  const rest = names.length - 3
  return names.slice(0, 3).join(', ') + (rest > 0 ? ` og ${rest} til` : '')
}

/** Mentions in a text that is being written. On the wire a mention is "@" with the whole address. */
import { foldCase } from '../../chat-core/text/fold.ts'

export type MentionablePerson = { email: string; name: string }

const AT_END = /(?:^|\s)@([^\s@]*)$/
const MOST = 5

/** Whom the text may be about to mention: those who match what stands behind an "@" at its end. */
export function mentionMatches(text: string, people: readonly MentionablePerson[]): MentionablePerson[] {
  const written = AT_END.exec(text)?.[1]
  if (written === undefined) return []
  const query = foldCase(written)
  const matches: MentionablePerson[] = []
  for (const person of people) {
    if (foldCase(`${person.name} ${person.email}`).includes(query)) matches.push(person)
    if (matches.length === MOST) break
  }
  return matches
}

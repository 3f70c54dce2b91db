import { useState } from 'react'
import { classes, Pressable } from '../kit/index.ts'
import { mentionMatches, type MentionablePerson } from './mentions.ts'
import styles from './MentionList.module.css'

/** Whom the text may be about to mention, and whom of them the arrow keys have marked. */
export function useMentions(text: string, people: readonly MentionablePerson[]) {
  const [email, setEmail] = useState<string | null>(null)
  const matches = mentionMatches(text, people)
  const at = matches.findIndex(person => person.email === email)
  return {
    matches,
    marked: matches[at] ?? null,
    /** At first the last row is marked, which is the nearest to the field, or going down the first one. */
    mark(step: 1 | -1) {
      const next = step > 0 ? at + 1 : Math.max(at, 0) - 1
      setEmail(matches.at(next % matches.length)?.email ?? null)
    },
  }
}

/** The field beside it keeps the focus. */
export function MentionList({ people, marked, markedId, onPick }: {
  people: readonly MentionablePerson[]
  marked: MentionablePerson | null
  /** The marked row's id, by which the field names it to screen readers. */
  markedId: string
  onPick: (person: MentionablePerson) => void
}) {
  return (
    <div className={styles.list}>
      {people.map(person => (
        <Pressable
          key={person.email}
          id={person === marked ? markedId : undefined}
          className={classes(styles.person, person === marked && styles.marked)}
          aria-label={`Nevn ${person.name}`}
          onMouseDown={event => event.preventDefault()}
          onPress={() => onPick(person)}
        >
          {person.name} <span className={styles.email}>· @{person.email}</span>
        </Pressable>
      ))}
    </div>
  )
}

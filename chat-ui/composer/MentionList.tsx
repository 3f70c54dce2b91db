import { classes, Pressable } from '../kit/index.ts'
import type { MentionablePerson } from './mentions.ts'
import styles from './MentionList.module.css'

/** Whom an "@" may mean. The field keeps the focus and marks a row with its arrow keys. */
export function MentionList({ people, marked, markedId, onPick }: {
  people: readonly MentionablePerson[]
  /** The address in the marked row. */
  marked: string | null
  /** The marked row's id, by which the field names it to screen readers. */
  markedId: string
  onPick: (person: MentionablePerson) => void
}) {
  return (
    <div className={styles.list}>
      {people.map(person => (
        <Pressable
          key={person.email}
          id={person.email === marked ? markedId : undefined}
          className={classes(styles.person, person.email === marked && styles.marked)}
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

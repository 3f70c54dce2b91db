import { classes, Pressable } from '../kit/index.ts'
import type { MentionablePerson } from './mentions.ts'
import styles from './MentionList.module.css'

/** Whom an "@" may mean. The field keeps the focus and marks a row with its arrow keys. */
export function MentionList({ people, marked, onPick }: {
  people: readonly MentionablePerson[]
  /** The address in the marked row. */
  marked: string | null
  onPick: (person: MentionablePerson) => void
}) {
  return (
    <div className={styles.list}>
      {people.map(person => (
        <Pressable
          key={person.email}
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

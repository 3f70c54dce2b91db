/*
 * Searches for colleagues by the text of a field that the caller owns and draws the matches as
 * rows. The same list feeds both the rows and the keyboard cursor, and a click or Enter ends in
 * `onPick`.
 */
import type { RefObject } from 'react'
import type { DirectoryMember } from '../../../chat-core/api/types.ts'
import { PillButton, Text, useListCursor } from '../../kit/index.ts'
import { PersonRow } from '../../people/PersonRow.tsx'
import { usePeopleSearch } from '../../people/usePeopleSearch.ts'
import styles from './sharing.module.css'

/**
 * Upper limit handed to the people search, not a cut made here afterwards.
 */
const MOST = 8

/** The colleagues that the text in `field` finds. Arrows and Enter choose among them. */
export function FoundPeople({ field, query, company, picked, hint, showsAll, nobody = 'Ingen kollegaer funnet.', onPick }: {
  field: RefObject<HTMLInputElement | null>
  query: string
  company?: string
  picked?: readonly DirectoryMember[]
  hint: string
  /** Also shows people while nobody searches. */
  showsAll?: boolean
  /** Stands in for people when the search finds none. */
  nobody?: string
  onPick: (member: DirectoryMember) => void
}) {
  const { failed, loading, people, retry } = usePeopleSearch(query, { companySlug: company, limit: MOST })
  // Without `showsAll`, a blank text hides people even if the search hook returns some. Spaces
  // alone count as blank.
  const shown = showsAll || query.trim() ? people : []
  // The cursor runs over `shown`, not `people`, so Enter cannot choose someone who is not drawn.
  const cursor = useListCursor(field, shown, onPick)
  // The status line needs a text, no rows and no failure. After a failure the retry button stands
  // in its place, and rows that are still there remain.
  return (
    <>
      {shown.length > 0 && (
        <div className={styles.people}>
          {shown.map((member, index) => (
            <PersonRow
              key={member.email}
              compact
              member={member}
              query={query}
              hint={hint}
              chosen={picked?.some(({ email }) => email === member.email)}
              active={index === cursor}
              onPress={onPick}
            />
          ))}
        </div>
      )}
      {query.trim() && shown.length === 0 && !failed && (
        <Text as="p" size="secondary" tone="muted" role="status">{loading ? 'Søker …' : nobody}</Text>
      )}
      {failed && <PillButton icon="refresh" label="Prøv kollegasøk igjen" className={styles.start} onPress={retry} />}
    </>
  )
}

/*
 * Shows a searchable list of people in which several can be ticked. The search text lives here,
 * while the chosen emails belong to the parent: each toggle hands it a whole new array through
 * `onPick`. Since the search narrows just what is shown, people picked under an earlier query stay
 * picked and counted.
 */
import { useRef, useState } from 'react'
import type { DirectoryMember } from '../../chat-core/api/types.ts'
import { Column, ScrollArea, SearchField, Text, useListCursor } from '../kit/index.ts'
import styles from './dialogs.module.css'
import { PersonRow } from './PersonRow.tsx'
import { usePeopleSearch } from './usePeopleSearch.ts'

/**
 * Caps the rows drawn, not the search: with 57 hits the first 40 are shown, and the line below
 * them says 40 of 57.
 */
const mostShown = 40

/** Picks colleagues of one company. */
export function MemberPicker({ label, company, exclude, picked, onPick, disabled }: {
  label: string
  company: string
  exclude?: readonly string[]
  /** E-mails. */
  picked: readonly string[]
  onPick: (picked: string[]) => void
  disabled: boolean
}) {
  const [query, setQuery] = useState('')
  const field = useRef<HTMLInputElement>(null)
  const { people, loading } = usePeopleSearch(query, { companySlug: company, exclude })
  const shown = people.slice(0, mostShown)
  function toggle({ email }: DirectoryMember) {
    if (disabled) return
    // Builds a new array and leaves `picked` as it was, because that one is the parent's state.
    onPick(picked.includes(email) ? picked.filter(one => one !== email) : [...picked, email])
  }
  // The cursor counts within `shown`, so it can't land on a hit beyond the cap.
  const cursor = useListCursor(field, shown, member => {
    toggle(member)
    // The next name can be typed right away.
    field.current?.select()
  }, { needsCursor: !query.trim() })
  return (
    <Column gap="sm">
      <Text as="h3" weight="600">{label}{picked.length > 0 && ` · ${picked.length} valgt`}</Text>
      <SearchField
        ref={field}
        aria-label="Søk etter en kollega"
        placeholder="Navn, e-post eller selskap"
        value={query}
        onChange={setQuery}
      />
      <ScrollArea className={styles.people} shows={query}>
        {shown.map((member, index) => (
          <PersonRow
            key={member.email}
            member={member}
            query={query}
            compact
            chosen={picked.includes(member.email)}
            active={index === cursor}
            onPress={toggle}
          />
        ))}
        {shown.length === 0 && <Text as="p" tone="muted" className={styles.note}>{nobody(loading, query.trim())}</Text>}
        {people.length > mostShown && (
          <Text as="p" size="secondary" tone="muted" className={styles.note}>
            Viser {mostShown} av {people.length}. Søk for å finne resten.
          </Text>
        )}
      </ScrollArea>
    </Column>
  )
}

function nobody(loading: boolean, query: string): string {
  // Loading is asked first: an empty list means nothing until the answer is here.
  if (loading) return 'Henter kollegaer…'
  return query ? `Ingen treff for «${query}».` : 'Alle med tilgang er allerede med.'
}

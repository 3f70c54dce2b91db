import { useState } from 'react'
import type { Company } from '../../chat-core/api/types.ts'
import { filterCompanies } from '../../chat-core/text/companies.ts'
import { Column, ScrollArea, SearchField, SheetItem, Text } from '../kit/index.ts'
import styles from './agents.module.css'

export function CompanyChoiceList({ companies, selected, disabled, onPick }: {
  companies: readonly Company[]
  selected: string
  disabled: boolean
  onPick: (slug: string) => void
}) {
  const [query, setQuery] = useState('')
  const found = filterCompanies(companies, query)
  const chosen = companies.find(({ slug }) => slug === selected)?.name ?? 'ingen'
  return (
    <Column gap={6} role="group" aria-label="Selskap">
      <Text as="div" weight="500" size="secondary" aria-hidden>Selskap</Text>
      <Text as="p" size="secondary" tone="muted" role="status">Valgt: {chosen}</Text>
      <SearchField
        placeholder="Søk etter selskap"
        aria-label="Søk etter selskap"
        disabled={disabled}
        value={query}
        onChange={setQuery}
        // Nothing is to be made yet.
        onKeyDown={event => event.key === 'Enter' && event.preventDefault()}
      />
      <ScrollArea className={styles.companyList} shows={query}>
        {found.map(({ name, slug }) => (
          <SheetItem key={slug} label={name} chosen={slug === selected} disabled={disabled} onPress={() => onPick(slug)} />
        ))}
        {found.length === 0 && <Text as="p" size="secondary" tone="muted">Ingen selskap passer søket.</Text>}
      </ScrollArea>
    </Column>
  )
}

/*
 * Edits which pages one person may open in the company chosen in the admin store. The store holds
 * the rules and the catalog; resolvePageAccess combines them into the pill of each row and the
 * count beside the switch. Pressing a row opens a sheet, the choice there goes to the store, and
 * the rows change when the store's rules do. Only the page being asked about is kept here. For a
 * super admin the same list is shown without the switch and without anything to press.
 */
import { Fragment, memo, useState } from 'react'
import type { PageCatalogEntry, PageEffect } from '../../chat-core/api/admin.ts'
import { accessPlace } from '../../chat-core/admin/adminStore.ts'
import { pageAccessPill, pageSectionLabel, resolvePageAccess, type AccessPill } from '../../chat-core/admin/pageAccess.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import {
  BackHeader, EmptyText, ErrorLine, Over, Pressable, ScrollArea, SectionLabel, Sheet, SheetItem, Spinner, StatusPill, Switch,
  Text, walkRows,
} from '../kit/index.ts'
import { Avatar } from '../people/Avatar.tsx'
import { renderProbe } from '../renderProbe.ts'
import { useAdmin, useChat, useStores } from '../stores.tsx'
import { useToldHere } from '../useToldHere.ts'
import styles from './admin.module.css'

/** Which pages one person may open in one company. */
export function PageAccessEditor({ email }: { email: string }) {
  const { admin } = useStores()
  const { clearAccessUser } = admin.getState()
  // Undefined as long as the list lacks this person; the name then comes from the e-mail, and
  // nobody is taken for exempt.
  const user = useAdmin(state => state.accessUsers.find(one => one.email === email))
  // Both loads count: the people tell whether this person is exempt, the rules tell what the pills
  // shall say.
  const isLoading = useAdmin(state => state.loadingAccess || state.loadingRules)
  const isSaving = useAdmin(state => state.saving)
  // One line for two failures, and the one about the rules goes first.
  const error = useAdmin(state => state.rulesError ?? state.accessError)
  const slug = useAdmin(state => state.accessCompany)
  useToldHere(accessPlace(slug, email))
  // The same person may have other rules in another company.
  const company = useChat(({ companies }) => companies.length > 1 && companies.find(one => one.slug === slug)?.name)
  const isExempt = user?.isSuperAdmin === true
  const name = user?.display_name || displayNameFromEmail(email)
  return (
    <Over onClose={clearAccessUser}>
      <BackHeader
        title={name}
        subtitle={company ? `${email} · ${company}` : email}
        badge={<Avatar email={email} name={name} size={36} />}
        onBack={clearAccessUser}
        right={isSaving && <Spinner label="Lagrer" />}
      />
      <ScrollArea className={styles.scroller} onKeyDown={event => walkRows(event, '[data-admin-row]')}>
        <div className={styles.header}>
          {isExempt ? (
            <Text as="p" tone="muted">Super admin åpner alle sider. Regler her gjelder ikke før rollen tas bort.</Text>
          ) : <RestrictedSwitch />}
        </div>
        <ErrorLine inset text={error} />
        {isLoading ? <EmptyText text="" loading /> : <Pages isExempt={isExempt} />}
      </ScrollArea>
    </Over>
  )
}

function RestrictedSwitch() {
  const { admin } = useStores()
  const rules = useAdmin(state => state.rules)
  const catalog = useAdmin(state => state.catalog)
  const isSaving = useAdmin(state => state.saving)
  // Rules that aren't there yet count as unrestricted for the text, while the switch stays
  // disabled until they come.
  const isRestricted = rules?.restricted === true
  // Shown only in the unrestricted text: three closed pages add ' (3)', none adds nothing.
  const closed = catalog.filter(({ href }) => !resolvePageAccess(rules, href).allowed).length
  return (
    <Switch
      label="Kun tillatte sider"
      description={
        isRestricted
          ? 'Alt som ikke er tillatt under, er stengt.'
          : `Alt er åpent unntatt det som er blokkert${closed > 0 ? ` (${closed})` : ''}.`
      }
      checked={isRestricted}
      disabled={!rules}
      // It keeps the focus while it is being saved.
      aria-disabled={isSaving}
      onChange={on => {
        // aria-disabled only announces the state and stops no press, so a second change during a
        // save is held back here.
        if (!isSaving) void admin.getState().setRestricted(on)
      }}
    />
  )
}

function Pages({ isExempt }: { isExempt: boolean }) {
  const { admin } = useStores()
  const catalog = useAdmin(state => state.catalog)
  // Personal rules have no effect on a super admin, so the pills are resolved without them.
  const rules = useAdmin(state => (isExempt ? null : state.rules))
  // The href of the page whose sheet is open, or null when none is.
  const [asked, setAsked] = useState<string | null>(null)
  if (catalog.length === 0) return <EmptyText text="Ingen sider i katalogen." />
  // Builds the handler for one choice: decide('deny') stores a block for the asked page, and
  // decide(null) removes the person's rule. The sheet closes at once without waiting for the save,
  // whose course shows in the header's spinner and the error line.
  const decide = (effect: PageEffect | null) => () => {
    if (asked) void admin.getState().setPage(asked, effect)
    setAsked(null)
  }
  // setAsked is handed over as it is, and the pill is spread into separate props, because memo
  // compares props one by one: a new arrow function or pill object on each render would redraw
  // every row. Removing a rule is offered only where the outcome comes from the person's own rule,
  // since an inherited one can't be removed here.
  return (
    <>
      {catalog.map((page, index) => {
        const section = pageSectionLabel(page)
        // Compares with the previous page only, so pages of a section must stand together in the
        // catalog: sections A, A, B, A would give three headings. The index check comes first
        // because the first page has none before it.
        const isNew = index === 0 || section !== pageSectionLabel(catalog[index - 1]!)
        return (
          <Fragment key={page.href}>
            {isNew && <div className={styles.section}><SectionLabel label={section} /></div>}
            <PageAccessRow
              page={page}
              {...pageAccessPill(resolvePageAccess(rules, page.href))}
              onPress={isExempt ? undefined : setAsked}
            />
          </Fragment>
        )
      })}
      {asked && (
        <Sheet dialog role="menu" title={asked} onClose={() => setAsked(null)}>
          <SheetItem icon="⛔" label="Blokker siden" danger onPress={decide('deny')} />
          <SheetItem icon="✅" label="Gi tilgang" onPress={decide('allow')} />
          {resolvePageAccess(rules, asked).source === 'user' && (
            <SheetItem icon="↺" label="Fjern regelen (arv fra gruppe og rolle)" onPress={decide(null)} />
          )}
        </Sheet>
      )}
    </>
  )
}

type PageAccessRowProps = AccessPill & { page: PageCatalogEntry; onPress?: (href: string) => void }

/** Draws again only when something about its page changes: there are hundreds of them. */
const PageAccessRow = memo(function PageAccessRow({ page, label, tone, onPress }: PageAccessRowProps) {
  renderProbe('PageAccessRow')
  const { adminOnly, hidden, href } = page
  // Both flags give 'kun admin · skjult i menyen'; with neither the string is empty and the second
  // line is left out.
  const about = [adminOnly && 'kun admin', hidden && 'skjult i menyen'].filter(Boolean).join(' · ')
  const content = (
    <>
      <span className={styles.texts}>
        <Text lines={1} tone={tone === 'bad' ? 'muted' : undefined}>{href}</Text>
        {about && <Text size="secondary" tone="muted">{about}</Text>}
      </span>
      <StatusPill label={label} tone={tone} />
    </>
  )
  // Without a handler the row is no button and lacks data-admin-row, so the arrow walk passes it
  // by.
  if (!onPress) return <div className={styles.page}>{content}</div>
  return (
    <Pressable className={styles.page} onPress={() => onPress(href)} data-admin-row>{content}</Pressable>
  )
})

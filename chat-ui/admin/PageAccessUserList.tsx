/*
 * Lists the people of the chosen company and lets the administrator search among them. Companies,
 * people, loading and errors come from the stores, while the search text lives here and filters
 * what is already loaded, without asking the server. Choosing a company or a person only tells the
 * admin store; SuperAdminScreen then draws the editor for the chosen person.
 */
import { memo, useRef, useState } from 'react'
import type { AdminUser } from '../../chat-core/api/admin.ts'
import { adminRoleLabel } from '../../chat-core/admin/texts.ts'
import { foldCase } from '../../chat-core/text/fold.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import {
  EmptyText, OptionChips, Pressable, ScrollArea, SearchField, StatusPill, Text, usePlaceKept, walkRows,
} from '../kit/index.ts'
import { Avatar } from '../people/Avatar.tsx'
import { useAdmin, useChat, useStores } from '../stores.tsx'
import styles from './admin.module.css'

/** The people of a company, whose pages can be opened and closed. */
export function PageAccessUserList() {
  const { admin } = useStores()
  const companies = useChat(state => state.companies)
  const company = useAdmin(state => state.accessCompany)
  const users = useAdmin(state => state.accessUsers)
  const isLoading = useAdmin(state => state.loadingAccess)
  const error = useAdmin(state => state.accessError)
  const [query, setQuery] = useState('')
  const scroller = useRef<HTMLDivElement>(null)
  const adoption = useChat(state => state.adoption)
  usePlaceKept(scroller, 'access', `${adoption} ${company}`)
  // Both sides are folded the same way before they are compared. An empty search matches
  // everybody, because every string includes ''.
  const wanted = foldCase(query.trim())
  // The line break keeps a match from running from the name into the address: 'riola' doesn't find
  // a Kari whose address begins with 'ola'.
  const shown = users.filter(({ display_name: name, email }) =>
    foldCase(`${name ?? ''}\n${email}`).includes(wanted))
  // Puts the chosen company first and, as the sort is stable, leaves the others in their order: A,
  // B, C with C chosen becomes C, A, B. toSorted returns a new array.
  const options = companies
    .map(({ name, slug }) => ({ key: slug, label: name }))
    .toSorted((a, b) => Number(b.key === company) - Number(a.key === company))
  // When nobody is shown, the text is the first that fits: the error, no hits among loaded people,
  // a company without people, or no company chosen.
  return (
    <>
      <div className={styles.header}>
        {companies.length > 1 && (
          <OptionChips options={options} value={company} onChange={slug => void admin.getState().selectAccessCompany(slug)} />
        )}
        <SearchField aria-label="Finn en person" placeholder="Finn en person" value={query} onChange={setQuery} />
      </div>
      <ScrollArea
        ref={scroller}
        className={styles.scroller}
        shows={`${company} ${wanted}`}
        onKeyDown={event => walkRows(event, '[data-admin-row]')}
      >
        {shown.map(user => <AdminUserRow key={user.email} user={user} />)}
        {shown.length === 0 && (
          <EmptyText
            loading={isLoading}
            text={error ?? (users.length > 0 ? 'Ingen treff.' : company ? 'Ingen personer i dette selskapet.' : 'Velg et selskap.')}
          />
        )}
      </ScrollArea>
    </>
  )
}

const AdminUserRow = memo(function AdminUserRow({ user }: { user: AdminUser }) {
  const { admin } = useStores()
  const { active, display_name: given, email, isSuperAdmin } = user
  const name = given || displayNameFromEmail(email)
  const role = adminRoleLabel(user)
  // Only an explicit false counts as inactive; a missing value leaves the person drawn as active.
  const isInactive = active === false
  return (
    <Pressable className={styles.row} onPress={() => void admin.getState().selectAccessUser(email)} data-admin-row>
      <Avatar email={email} name={name} size={40} />
      <span className={styles.texts}>
        <Text lines={1} tone={isInactive ? 'muted' : undefined}>{name}</Text>
        <Text size="secondary" tone="muted" lines={1}>{email}</Text>
      </span>
      {role && <StatusPill label={role} tone={isSuperAdmin ? 'accent' : 'muted'} />}
      {isInactive && <StatusPill label="inaktiv" tone="bad" />}
    </Pressable>
  )
})

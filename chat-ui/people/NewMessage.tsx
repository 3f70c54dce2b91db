/*
 * Draws the screen for starting a conversation, with one search field over two tabs. The field,
 * its query and the `write` callback belong to the outer component, so a query stays when the tab
 * changes. The colleagues tab turns search results into a flat list of actions, headings and
 * people, which is drawn virtually and walked with the keyboard from the search field. Choosing a
 * person starts a direct conversation, and choosing an action closes this screen and opens another
 * overlay.
 */
import { useCallback, useMemo, useRef, useState } from 'react'
import { Virtualizer } from 'virtua'
import type { Conversation, DirectoryMember } from '../../chat-core/api/types.ts'
import type { Overlay, OverlayProps } from '../../chat-core/shell/shell.ts'
import type { IconName } from '../icons/index.ts'
import {
  BackHeader, ErrorLine, moveFocus, ScrollArea, SearchField, TabStrip, Text, useFocusInside, useListCursor,
} from '../kit/index.ts'
import { useChat, useShell, useStores } from '../stores.tsx'
import { LinkedContacts } from './LinkedContacts.tsx'
import styles from './NewMessage.module.css'
import { PeopleStatus } from './PeopleStatus.tsx'
import { ActionRow, PersonRow } from './PersonRow.tsx'
import { usePeopleSearch } from './usePeopleSearch.ts'

/** Where a conversation begins: with a colleague, with several, or with an invitation. */
export function NewMessage({ onClose }: OverlayProps<'newMessage'>) {
  const { chat } = useStores()
  const [tab, setTab] = useState<'colleagues' | 'contacts'>('colleagues')
  const [query, setQuery] = useState('')
  const field = useRef<HTMLInputElement>(null)
  const layer = useRef<HTMLDivElement>(null)
  useFocusInside(layer)
  // The bar that tells what went wrong lies under this screen.
  const error = useChat(state => state.error)
  // React empties `layer` when the screen is unmounted, so `isWanted` answers false from then on,
  // however late the conversation is ready.
  const isContacts = tab === 'contacts'
  // The conversation takes this screen away as it opens. Whoever has left before is writing somewhere else by then.
  const write = useCallback<Write>(
    (email, company) => chat.getState().startDirect(email, company, { isWanted: () => layer.current !== null }),
    [chat],
  )
  return (
    <div
      ref={layer}
      className={styles.layer}
      role="dialog"
      aria-modal
      aria-label="Ny melding"
      tabIndex={-1}
      onKeyDown={event => layer.current && moveFocus(event, layer.current)}
    >
      <div className={styles.page}>
        <BackHeader title="Ny melding" backLabel="Lukk" onBack={onClose} />
        <SearchField
          ref={field}
          className={styles.search}
          placeholder={isContacts ? 'Søk i kontaktene dine' : 'Navn, e-post eller selskap'}
          aria-label={isContacts ? 'Søk i kontaktene dine' : 'Søk etter en kollega'}
          autoFocus
          value={query}
          onChange={setQuery}
        />
        <TabStrip
          align="stretch"
          tabs={[{ key: 'colleagues', label: 'Kolleger' }, { key: 'contacts', label: 'Kontakter' }]}
          value={tab}
          onChange={setTab}
        />
        <ErrorLine inset text={error} />
        {isContacts
          ? <LinkedContacts query={query} onWrite={write} />
          : <Colleagues query={query} field={field} onWrite={write} onClose={onClose} />}
      </div>
    </div>
  )
}

/** Rejects when there is no way to write to them. */
export type Write = (email: string, company?: string) => Promise<void>

/**
 * One line of the virtual list. Headings are rows too, so that they scroll with the rest, but the
 * keyboard's cursor must skip them.
 */
type Row =
  | { kind: 'action'; icon: IconName; title: string; subtitle: string; overlay: Overlay }
  | { kind: 'label'; title: string; aside?: string }
  | { kind: 'person'; member: DirectoryMember }
/**
 * What Enter can act on: a row that is an action or a person.
 */
type Choice = Exclude<Row, { kind: 'label' }>

const actions: Row[] = [
  {
    kind: 'action',
    icon: 'group',
    title: 'Ny gruppe eller kanal',
    subtitle: 'Flere personer i én samtale',
    overlay: { kind: 'group' },
  },
  {
    kind: 'action',
    icon: 'invite',
    title: 'Inviter venner',
    subtitle: 'Del en lenke, eller åpne en du har fått',
    overlay: { kind: 'invite' },
  },
  {
    kind: 'action',
    icon: 'nuvra',
    title: 'Ny agent',
    subtitle: 'Noe som følger med og sier fra',
    overlay: { kind: 'agents' },
  },
]

function Colleagues({ query, field, onWrite, onClose }: {
  query: string
  field: { current: HTMLInputElement | null }
  onWrite: Write
  onClose: () => void
}) {
  const { shell } = useStores()
  // The search keeps to the company the shell is filtered by.
  const company = useShell(state => state.companyFilter)
  const conversations = useChat(state => state.conversations)
  const search = usePeopleSearch(query, { companySlug: company })
  const { people } = search
  const isSearching = query.trim() !== ''
  // The email of the person whose conversation is being opened, or null. While it is set, the
  // other people's rows are dimmed.
  const [opening, setOpening] = useState<string | null>(null)
  const scroller = useRef<HTMLDivElement>(null)
  // A search has no section of recent people, so nothing is counted then.
  const recent = useMemo(
    () => (isSearching ? 0 : countRecent(people, conversations)),
    [isSearching, people, conversations],
  )
  const rows = useMemo(() => rowsOf(people, recent, isSearching), [people, recent, isSearching])
  // Filtering keeps the row objects themselves, which the comparison with `current` depends on.
  const choices = useMemo(() => rows.filter((row): row is Choice => row.kind !== 'label'), [rows])
  // `cursor` is an index into `choices`, not into `rows`. `choose` can be passed before its place
  // in the text because it is a function declaration.
  const cursor = useListCursor(field, choices, choose, { needsCursor: !isSearching })
  // Rows are compared with this object rather than by index, since headings shift the positions.
  // With nothing to choose it is undefined and matches no row.
  const current = choices[cursor]

  const open = (overlay: Overlay) => {
    // Closes first, so that the new overlay is the last thing the shell is told to show.
    onClose()
    shell.getState().show(overlay)
  }
  // Kept the same between drawings, because the memoised `PersonRow` would otherwise be drawn
  // again each time.
  const write = useCallback(({ email, company_slug }: DirectoryMember) => {
    setOpening(email)
    // Only a failure lifts the dimming; on success the screen goes away with it.
    onWrite(email, company_slug).catch(() => setOpening(null))
  }, [onWrite])
  function choose(row: Choice) {
    if (row.kind === 'action') open(row.overlay)
    else write(row.member)
  }

  return (
    <ScrollArea ref={scroller} className={styles.rows} shows={query}>
      <Virtualizer scrollRef={scroller} data={rows} itemSize={56}>
        {row => {
          switch (row.kind) {
            case 'action':
              return <ActionRow key={row.title} {...row} active={row === current} onPress={() => open(row.overlay)} />
            case 'label':
              return <ListLabel key={row.title} title={row.title} aside={row.aside} />
            case 'person':
              return (
                <PersonRow
                  key={row.member.email}
                  member={row.member}
                  query={query}
                  active={row === current}
                  dimmed={opening !== null && opening !== row.member.email}
                  onPress={write}
                />
              )
          }
        }}
      </Virtualizer>
      {people.length === 0 && <PeopleStatus {...search} query={query} onInvite={() => open({ kind: 'invite' })} />}
    </ScrollArea>
  )
}

function ListLabel({ title, aside }: { title: string; aside?: string }) {
  return (
    <Text as="h2" size="label" tone="faint" className={styles.label}>
      {title}{aside && <span className={styles.aside}>{aside}</span>}
    </Text>
  )
}

/**
 * Puts the list together. With five people of whom two are recent, it gives the three actions,
 * 'NYLIGE', two people, 'ALLE KOLLEGAER' and three people. If none or all are recent there is just
 * one heading. A search gives people alone, and an empty list without a search gives the actions
 * alone, with the status drawn beneath.
 */
function rowsOf(people: readonly DirectoryMember[], recent: number, isSearching: boolean): Row[] {
  const rows: Row[] = people.map(member => ({ kind: 'person', member }))
  if (isSearching) return rows
  if (people.length === 0) return actions
  if (recent > 0 && recent < people.length) rows.splice(recent, 0, { kind: 'label', title: 'ALLE KOLLEGAER' })
  const title = recent > 0 ? 'NYLIGE' : 'KOLLEGAER'
  return [...actions, { kind: 'label', title, aside: '↑ ↓ velger · Enter åpner' }, ...rows]
}

/** How many at the top of the list are people whom I already write with. */
function countRecent(people: readonly DirectoryMember[], conversations: readonly Conversation[]): number {
  // Addresses are lowercased here and in the comparison below, so that a difference in case
  // doesn't make a known person a stranger.
  const known = new Set(conversations
    .filter(row => row.kind === 'direct')
    .flatMap(({ participants = [] }) => participants.map(member => member.member_email.toLowerCase())))
  // Counts only the unbroken run at the top: known, known, unknown, known gives 2. That is what
  // lets `rowsOf` split the list at one place. When no unknown is found, everyone counts, which is
  // 0 for an empty list.
  const end = people.findIndex(({ email }) => !known.has(email.toLowerCase()))
  return end < 0 ? people.length : end
}

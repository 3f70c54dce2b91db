/*
 * Runs one query against colleagues, messages and documents and draws what fits in three sections
 * with a single cursor across them. The flat array of rows gives the cursor its order, and each
 * section finds its rows' places by adding the lengths of those before it, so the array and the
 * sections must keep the same order. A row chosen through the cursor and one that is pressed end
 * in the same handler. Messages close the search before they open, while a colleague closes it
 * only after the conversation has been started.
 */
import type { ReactNode, RefObject } from 'react'
import type { DriveFile } from '../../chat-core/api/driveRecords.ts'
import type { DirectoryMember } from '../../chat-core/api/types.ts'
import { DIRECT } from '../../chat-core/chat/rows.ts'
import { openDriveFile } from '../../chat-core/drive/opening.ts'
import { searchStatusLine } from '../../chat-core/search/hits.ts'
import { SHORTEST_QUERY, type SearchHit } from '../../chat-core/search/messageSearch.ts'
import { isSecureConversation } from '../../chat-core/secure/conversations.ts'
import { PillButton, Spinner, Text, useListCursor } from '../kit/index.ts'
import { PersonRow } from '../people/PersonRow.tsx'
import { usePeopleSearch } from '../people/usePeopleSearch.ts'
import { useChat, useShell, useStores } from '../stores.tsx'
import { FileHitRow } from './FileHitRow.tsx'
import { MessageHitRow } from './MessageHitRow.tsx'
import styles from './search.module.css'
import { useFileSearch } from './useFileSearch.ts'
import { useMessageSearch } from './useMessageSearch.ts'

/**
 * The tag lets the cursor's handler tell the three apart in the one list it works on.
 */
type Row =
  | { kind: 'person'; member: DirectoryMember }
  | { kind: 'hit'; hit: SearchHit }
  | { kind: 'file'; file: DriveFile }

/** Colleagues, messages and documents that fit what stands in the list's search field. */
export function GlobalSearchResults({ field }: { field: RefObject<HTMLInputElement | null> }) {
  const stores = useStores()
  const { chat, messageActions, shell } = stores
  // Trimmed here, so a query of spaces counts as empty for all three searches.
  const query = useShell(state => state.query).trim()
  const company = useShell(state => state.companyFilter)
  const { people, loading } = usePeopleSearch(query, { companySlug: company, limit: 6 })
  const messages = useMessageSearch(query)
  const { files, searching: searchingFiles } = useFileSearch(query)
  // The section of colleagues isn't drawn without a query, so the cursor mustn't count its people
  // either.
  const shownPeople = query ? people : []
  // The company filter is applied to the hits after the search. Those with the slug DIRECT stay
  // under any company.
  const hits = company
    ? messages.hits.filter(({ company_slug: slug }) => slug === company || slug === DIRECT)
    : messages.hits
  // The order here decides the cursor's numbers: with 2 people and 3 messages, the messages have 2
  // to 4 and the first document has 5.
  const rows: Row[] = [
    ...shownPeople.map(member => ({ kind: 'person', member }) as const),
    ...hits.map(hit => ({ kind: 'hit', hit }) as const),
    ...files.map(file => ({ kind: 'file', file }) as const),
  ]
  const cursor = useListCursor(field, rows, row => {
    switch (row.kind) {
      case 'person':
        return openPerson(row.member)
      case 'hit':
        return openHit(row.hit)
      case 'file':
        return openFile(row.file)
    }
  })

  // The check reads the store when it is called, not when the row is pressed, and so notices a
  // search that was closed while the request was under way.
  function openPerson({ email, company_slug }: DirectoryMember) {
    // Whoever has closed the search by then is writing somewhere else.
    const isWanted = () => shell.getState().searchOpen
    // The second handler also keeps a failed start from becoming an unhandled rejection.
    chat.getState().startDirect(email, company_slug, { isWanted }).then(
      () => shell.getState().closeSearch(),
      // The bar above the list tells what went wrong, and the search stays for another try.
      () => undefined,
    )
  }
  // The search is closed first, and the jump then runs on without being awaited.
  function openHit({ conversation_id: ref, message_seq: seq }: SearchHit) {
    shell.getState().closeSearch()
    void messageActions.jumpToMessage(ref, seq)
  }
  function openFile({ file_id: fileId }: DriveFile) {
    openDriveFile(stores, fileId)
  }

  // The section for messages stays without hits, because its status line has to say so. The
  // filtered hits are passed after the spread and replace the unfiltered ones, so that line speaks
  // of the rows in view. Colleagues and documents have no such line, and their sections vanish
  // when nothing is found and nothing is loading. Messages are keyed by conversation and number
  // together, as a number alone could occur in two conversations.
  return (
    <>
      {query && (loading || people.length > 0) && (
        <ResultSection label="KOLLEGAER" busy={loading}>
          {people.map((member, index) => (
            <PersonRow
              key={member.email}
              member={member}
              query={query}
              compact
              active={index === cursor}
              onPress={openPerson}
            />
          ))}
        </ResultSection>
      )}
      {query.length >= SHORTEST_QUERY && (
        <ResultSection label="MELDINGER" busy={messages.searching}>
          <SearchStatus query={query} {...messages} hits={hits} />
          {hits.map((hit, index) => (
            <MessageHitRow
              key={`${hit.conversation_id}/${hit.message_seq}`}
              hit={hit}
              query={query}
              active={shownPeople.length + index === cursor}
              onPress={openHit}
            />
          ))}
          <SecureNote />
        </ResultSection>
      )}
      {(files.length > 0 || searchingFiles) && (
        <ResultSection label="FILER" busy={searchingFiles}>
          {files.length === 0 && (
            <Text as="p" size="secondary" tone="muted" className={styles.status}>Søker i Filer …</Text>
          )}
          {files.map((file, index) => (
            <FileHitRow
              key={file.file_id}
              file={file}
              active={shownPeople.length + hits.length + index === cursor}
              onPress={openFile}
            />
          ))}
        </ResultSection>
      )}
    </>
  )
}

/**
 * The label is both the visible heading and the name of the region for screen readers.
 */
function ResultSection({ label, busy, children }: { label: string; busy: boolean; children: ReactNode }) {
  return (
    <section className={styles.section} aria-label={label}>
      <Text as="h2" size="label" tone="faint" className={styles.label}>{label}{busy && <Spinner size={12} />}</Text>
      {children}
    </section>
  )
}

/** What there is to say about a search besides its hits. */
export function SearchStatus({ query, hits, searching, error, retry }: {
  query: string
  hits: readonly SearchHit[]
  searching: boolean
  error: string | null
  retry: () => void
}) {
  // Only the number of hits counts here, not what is in them.
  const status = searchStatusLine({ query, hits: hits.length, searching, error })
  // Without a text nothing is drawn, not even the button for another try. An error is announced as
  // an alert, anything else as a status.
  if (!status.text) return null
  return (
    <div className={styles.status}>
      <Text
        size="secondary"
        tone={status.kind === 'error' ? 'danger' : 'muted'}
        role={status.kind === 'error' ? 'alert' : 'status'}
      >
        {status.text}
      </Text>
      {status.retry && <PillButton label="Prøv igjen" accessibilityLabel="Prøv søket igjen" onPress={retry} />}
    </div>
  )
}

function SecureNote() {
  // The note is only for people who have at least one secure conversation; otherwise false is
  // returned, which React draws as nothing.
  const hasSecure = useChat(state => state.conversations.some(isSecureConversation))
  return hasSecure && (
    <Text as="p" size="meta" tone="muted" className={styles.note}>
      🔒 Sikre samtaler søkes bare i det denne enheten har mottatt.
    </Text>
  )
}

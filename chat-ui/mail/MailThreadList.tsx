/*
 * Shows the threads the mail store holds for the current folder, account and search, drawing only
 * the rows near the visible part. Scrolling towards the end asks the store for more, and the new
 * threads come back through the same subscription. The bar on top is a search field until a thread
 * is selected, then a toolbar acting on the selection. Search text is kept locally while someone
 * types and reaches the store after a pause; the store's query flows back into the field when it
 * changes elsewhere.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { Virtualizer, type VirtualizerHandle } from 'virtua'
import { isUnreadThread } from '../../chat-core/mail/actions.ts'
import { folderLabel } from '../../chat-core/mail/folders.ts'
import { searchOf } from '../../chat-core/mail/list.ts'
import type { IconName } from '../icons/index.ts'
import {
  classes, FloatingButton, IconButton, PillButton, Pressable, ScrollArea, SearchField, Spinner, Text, useStill,
  walkRows,
} from '../kit/index.ts'
import { useMail, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import styles from './list.module.css'
import { mailRowHeight, MailThreadRow } from './MailThreadRow.tsx'
import { folderAction, MailAccountAvatar, MailEmptyState } from './widgets.tsx'

/** The threads of a folder, with search, selection and what can be done to the selected ones. */
export function MailThreadList({ hasMenu, isWide, hasCompose }: {
  /** The folders are behind a button here. */
  hasMenu: boolean
  isWide: boolean
  hasCompose: boolean
}) {
  const { mail } = useStores()
  const threads = useStill(useMail(state => state.threads))
  const selected = useMail(state => state.selected)
  const activeId = useMail(state => state.activeThread?.thread_id)
  const isLoading = useMail(state => state.loading)
  const isLoadingMore = useMail(state => state.loadingMore)
  const hasMore = useMail(state => state.hasMore)
  // One string that changes whenever account, folder or query does, so that the scroll area can
  // tell a different list from the same list grown longer.
  const shown = useMail(({ account, folder, query }) => `${account} ${folder} ${query}`)
  const today = useToday()
  const scroller = useRef<HTMLDivElement>(null)
  const list = useRef<VirtualizerHandle>(null)
  const [isScrolled, setIsScrolled] = useState(false)
  // One row at a time takes the Tab key: the open thread, or the first row when none is open or it
  // isn't in this list (findIndex gives -1, raised to 0). The virtualizer keeps that row mounted,
  // since otherwise scrolling it away would leave the list with no tab stop.
  const tabStop = Math.max(0, threads.findIndex(thread => thread.thread_id === activeId))

  // Asking the page itself for its heights would lay it out anew in every frame.
  const scroll = (offset: number) => {
    const height = list.current?.viewportSize ?? 0
    setIsScrolled(offset > 40)
    // The distance to the end is reckoned from the fixed row height. With 50 threads of 88 px and
    // a viewport of 800 px, 4400 - offset falls below 1280 once the offset passes 3120, while 480
    // px are still hidden below. Rows of another height would shift that point.
    if (threads.length * mailRowHeight - offset < 1.6 * height) void mail.getState().loadMore()
  }
  return (
    <section className={styles.pane} aria-label="E-poster">
      {selected.length > 0 ? <SelectionBar /> : <SearchBar hasMenu={hasMenu} />}
      <SectionLine />
      <ScrollArea
        ref={scroller}
        className={classes(styles.scroller, threads.length === 0 && styles.empty)}
        shows={shown}
        onKeyDown={event => walkRows(event, '[data-mail-row]')}
      >
        {threads.length === 0 && (isLoading ? <Skeleton /> : <EmptyList />)}
        <div role="list">
          <Virtualizer
            ref={list}
            scrollRef={scroller}
            data={threads}
            itemSize={mailRowHeight}
            bufferSize={400}
            keepMounted={[tabStop]}
            onScroll={scroll}
          >
            {(thread, index) => (
              <div key={thread.thread_id} role="listitem">
                <MailThreadRow
                  thread={thread}
                  isSelected={selected.includes(thread.thread_id)}
                  isOpen={isWide && thread.thread_id === activeId}
                  isSelecting={selected.length > 0}
                  isTabStop={index === tabStop}
                  today={today}
                />
              </div>
            )}
          </Virtualizer>
        </div>
        {(isLoadingMore || hasMore) && (
          <div className={styles.footer}>
            {isLoadingMore
              ? <Spinner size={22} />
              : <PillButton label="Vis flere" onPress={() => void mail.getState().loadMore()} />}
          </div>
        )}
      </ScrollArea>
      {hasCompose && (
        <FloatingButton
          icon="compose"
          label="Skriv ny e-post"
          words={!isScrolled && 'Skriv'}
          data-testid="mail-compose-fab"
          onPress={() => mail.getState().startCompose()}
        />
      )}
    </section>
  )
}

/**
 * Each keystroke clears the running timer and starts another: three letters typed 100 ms apart
 * cause one search, 350 ms after the last.
 */
const SEARCH_DELAY_MS = 350

function SearchBar({ hasMenu }: { hasMenu: boolean }) {
  const { mail } = useStores()
  const query = useMail(state => state.query)
  const accounts = useMail(state => state.accounts)
  const chosen = useMail(state => state.account)
  const [text, setText] = useState(query)
  const [lastQuery, setLastQuery] = useState(query)
  // The store's query can change without the field, and then the field has to follow. Setting
  // state during render lets React render again before anything is painted, so the old text isn't
  // seen; lastQuery makes this happen once per change and leaves typed text alone in between.
  if (query !== lastQuery) {
    setLastQuery(query)
    setText(query)
  }
  const search = useEffectEvent(() => void mail.getState().search(text))
  useEffect(() => {
    // Nothing to ask for, either because the text was just taken from the store or because the
    // person typed their way back to the current query. In the latter case the cleanup has already
    // dropped the pending search.
    if (text === query) return
    const timer = setTimeout(() => search(), SEARCH_DELAY_MS)
    return () => clearTimeout(timer)
  }, [text, query])
  const shown = accounts.find(account => String(account.connection_id) === chosen) ?? accounts[0]
  const openDrawer = () => mail.getState().setDrawer(true)
  return (
    <div className={styles.search}>
      {hasMenu && <IconButton icon="menu" label="Mapper og kontoer" size={40} onPress={openDrawer} />}
      <SearchField
        className={styles.field}
        size={44}
        aria-label="Søk i e-post"
        placeholder="Søk i e-post"
        enterKeyHint="search"
        value={text}
        onChange={setText}
      />
      {hasMenu && !text && shown && accounts.length > 1 && (
        <Pressable className={styles.account} aria-label="Kontoer" onPress={openDrawer}>
          <MailAccountAvatar account={shown} size={32} />
        </Pressable>
      )}
    </div>
  )
}

function SelectionBar() {
  const { mail } = useStores()
  const folder = useMail(state => state.folder)
  const threads = useMail(state => state.threads)
  const selected = useMail(state => state.selected)
  const chosen = threads.filter(thread => selected.includes(thread.thread_id))
  const leave = folderAction(folder)
  // For a mixed selection the buttons offer what still changes something: one unread thread among
  // three gives "Merk som lest", and one without a star among three gives "Stjernemerk". Only when
  // all are starred is removing the stars offered.
  const isUnread = chosen.some(isUnreadThread)
  const isStarred = chosen.every(thread => thread.starred)
  const { actOnSelected, clearSelection } = mail.getState()
  return (
    <div className={styles.selection} role="toolbar" aria-label="Valgte e-poster">
      <IconButton icon="close" label="Avbryt valget" size={40} onPress={clearSelection} />
      <Text weight="600" className={styles.selected}>{selected.length}</Text>
      <IconButton icon={leave.icon} label={leave.label} size={40} onPress={() => void actOnSelected(leave.action)} />
      {folder !== 'trash' && <IconButton icon="delete" label="Slett" size={40} onPress={() => void actOnSelected('trash')} />}
      {isUnread
        ? <IconButton icon="mail-open" label="Merk som lest" size={40} onPress={() => void actOnSelected('read')} />
        : <IconButton icon="mail-unread" label="Merk som ulest" size={40} onPress={() => void actOnSelected('unread')} />}
      {isStarred
        ? <IconButton icon="star-filled" label="Fjern stjerne" size={40} onPress={() => void actOnSelected('unstar')} />
        : <IconButton icon="star" label="Stjernemerk" size={40} onPress={() => void actOnSelected('star')} />}
    </div>
  )
}

function SectionLine() {
  const isSearch = useMail(state => searchOf(state) !== '')
  const folder = useMail(state => state.folder)
  const mailbox = useMail(state => state.accounts.find(one => String(one.connection_id) === state.account)?.connected_email)
  // A load with no rows yet doesn't count by itself, since the skeleton stands for it.
  const isUpdating = useMail(state => state.fromCache || (state.loading && state.threads.length > 0))
  return (
    <div className={styles.line}>
      <h2>
        {isSearch ? 'SØKERESULTATER' : folderLabel(folder).toUpperCase()}
        {mailbox && <span className={styles.mailbox}>{`  ·  ${mailbox}`}</span>}
      </h2>
      {isUpdating && <span>Oppdaterer…</span>}
    </div>
  )
}

/**
 * Looked up by folder key with no fallback, so a folder added to mailFolders needs an entry here,
 * or its empty list throws when the entry is taken apart.
 */
const EMPTY: Readonly<Record<string, readonly [icon: IconName, title: string, text?: string]>> = {
  inbox: ['inbox', 'Ingenting i innboksen', 'Du er à jour.'],
  unread: ['mail-open', 'Ingen uleste e-poster', 'Alt er lest.'],
  starred: ['star', 'Ingen stjernemerkede e-poster', 'Trykk på stjernen ved en e-post for å finne den igjen her.'],
  sent: ['send', 'Ingenting sendt ennå'],
  archived: ['archive', 'Arkivet er tomt'],
  trash: ['delete', 'Papirkurven er tom'],
}

function EmptyList() {
  const { mail } = useStores()
  const error = useMail(state => state.error)
  const isSearch = useMail(state => searchOf(state) !== '')
  const folder = useMail(state => state.folder)
  // The error goes first: after a failed load an empty list says nothing about the folder or the
  // search, so claiming that there are no hits would mislead.
  if (error) {
    return (
      <MailEmptyState icon="refresh" title={error}>
        <PillButton label="Prøv igjen" onPress={() => void mail.getState().refresh()} />
      </MailEmptyState>
    )
  }
  const [icon, title, text] = isSearch
    ? ['search' as const, 'Ingen treff', 'Prøv et annet ord, eller søk i en annen mappe.']
    : EMPTY[folder]!
  return <MailEmptyState icon={icon} title={title} text={text} />
}

function Skeleton() {
  return (
    <div role="status" aria-label="Henter e-post">
      {Array.from({ length: 6 }, (_, index) => (
        <div key={index} className={styles.skeleton} aria-hidden>
          <span className={styles.circle} />
          <span className={styles.bars}>
            <span style={{ width: index % 2 ? '55%' : '40%' }} />
            <span style={{ width: '80%' }} />
            <span style={{ width: '65%', height: 8 }} />
          </span>
        </div>
      ))}
    </div>
  )
}

/*
 * Draws one of three lists out of a single activity summary in the admin store: who is present,
 * who has signed in, or a feed of events. The parent picks the section, and rowsOf turns the
 * matching part of the summary into rows that share AdminPersonRow as their frame. Changing the
 * window, retrying after an error and pressing a row all go back to the store, whose new state
 * then redraws the list. The rows hold no state of their own.
 */
import { memo, useRef, type ReactNode } from 'react'
import type { ActivitySummary, AdminFeedItem, AdminLogin, PresentPerson } from '../../chat-core/api/admin.ts'
import { adminFeedVerb, adminWindows, type AdminSection } from '../../chat-core/admin/texts.ts'
import { formatListTime } from '../../chat-core/text/dates.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import {
  EmptyText, ErrorLine, OptionChips, Pressable, ScrollArea, StatTile, StatusPill, Text, usePlaceKept, walkRows,
} from '../kit/index.ts'
import { Avatar } from '../people/Avatar.tsx'
import { useAdmin, useChat, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import styles from './admin.module.css'

/**
 * A section added to AdminSection lands here too: emptyTexts then doesn't compile until it has a
 * text, while rowsOf would draw the new section as the feed.
 */
type ListSection = Exclude<AdminSection, 'access'>

/**
 * The order is the order on screen. The keys stay literal types through `as const`, so looking
 * them up in the totals is checked by the compiler.
 */
const tiles = [
  ['online_now', 'på nå'], ['logins_ok', 'innlogginger'], ['logins_failed', 'avvist'], ['page_views', 'sidevisninger'],
  ['users', 'personer'],
] as const

const emptyTexts: Record<ListSection, string> = {
  presence: 'Ingen har vært inne i dette vinduet.',
  logins: 'Ingen innlogginger i dette vinduet.',
  log: 'Ingen aktivitet i dette vinduet.',
}

/** Who is on, who has signed in, or what everybody does. */
export function ActivityLists({ section }: { section: ListSection }) {
  const { admin } = useStores()
  // Hides the browser's global `window` for the rest of this component.
  const window = useAdmin(state => state.window)
  const summary = useAdmin(state => state.summary)
  const isLoading = useAdmin(state => state.loading)
  const error = useAdmin(state => state.error)
  const rows = summary ? rowsOf(section, summary) : []
  const scroller = useRef<HTMLDivElement>(null)
  const adoption = useChat(state => state.adoption)
  // Adoption, section and window together name the place, so a position kept for one list isn't
  // used for another.
  usePlaceKept(scroller, 'activity', `${adoption} ${section} ${window}`)
  // Only an explicit false means that the tables are missing. Before the first summary the
  // section's ordinary text is chosen, with the loading state beside it.
  const missing = summary?.schema_ready === false ? noTablesText : emptyTexts[section]
  // Before a summary the tiles show a dash, and afterwards a missing total counts as 0. An error
  // leaves rows that were already read standing below it, but takes the place of the empty text. A
  // refresh over an empty list keeps its text, since loading is passed on only while there is no
  // summary.
  return (
    <ScrollArea
      ref={scroller}
      className={styles.scroller}
      shows={section}
      onKeyDown={event => walkRows(event, '[data-admin-row]')}
    >
      <div className={styles.header}>
        <OptionChips options={adminWindows} value={window} onChange={admin.getState().setWindow} />
        <div className={styles.tiles}>
          {tiles.map(([key, label]) => (
            <StatTile key={key} label={label} value={summary ? (summary.totals[key] ?? 0) : '—'} />
          ))}
        </div>
      </div>
      {error && <ErrorLine inset text={error} busy={isLoading} onRetry={() => void admin.getState().refresh()} />}
      {rows.length > 0 ? rows : !error && <EmptyText loading={isLoading && !summary} text={missing} />}
    </ScrollArea>
  )
}

export const noTablesText = 'Aktivitetstabellene finnes ikke i denne databasen ennå.'

function rowsOf(section: ListSection, { active_now: present, feed, logins }: ActivitySummary): ReactNode[] {
  // Keyed by person, so a row follows its person when the order changes. This needs each user at
  // most once in the list.
  if (section === 'presence') return present.map(person => <PresenceRow key={person.user} person={person} />)
  // Nothing in these rows is theirs alone.
  if (section === 'logins') return logins.map((login, index) => <LoginRow key={index} login={login} />)
  return feed.map((item, index) => <FeedRow key={index} item={item} />)
}

/**
 * The day is read inside the row: a new day from the hook redraws it even though memo sees the
 * same person.
 */
const PresenceRow = memo(function PresenceRow({ person }: { person: PresentPerson }) {
  const today = useToday()
  // Whoever is online gets the pill instead of a time. For others `when` goes first, and
  // last_seen_at is formatted only if that is empty.
  const { company, company_no: companyNo, last_seen_at: seen, online, path, place, since, user, when } = person
  return (
    <AdminPersonRow
      email={user}
      companyNo={companyNo}
      online={online}
      side={online ? <StatusPill tone="ok" label="på nå" /> : <StatusPill label={when || formatListTime(seen, today)} />}
    >
      <Text size="secondary" lines={1}>{path || '(ingen side)'}</Text>
      <Text size="secondary" tone="muted" lines={1}>{joined(company, place, since && `siden ${since}`)}</Text>
    </AdminPersonRow>
  )
})

const LoginRow = memo(function LoginRow({ login }: { login: AdminLogin }) {
  const today = useToday()
  const { at, company, company_no: companyNo, device, method, outcome, place, revoked, system, user, when } = login
  // Anything but exactly 'ok' is drawn as refused, and an empty outcome reads 'ukjent'. Whether
  // the session was revoked is told only for a sign-in that succeeded.
  const isOk = outcome === 'ok'
  return (
    <AdminPersonRow email={user} companyNo={companyNo} side={<Time text={when || formatListTime(at, today)} />}>
      <span className={styles.line}>
        <Text size="secondary" tone="muted" lines={1}>{joined(company, system, method, device, place)}</Text>
        {isOk ? revoked && <StatusPill label="avsluttet" /> : <StatusPill tone="bad" label={outcome || 'ukjent'} />}
      </span>
    </AdminPersonRow>
  )
})

/**
 * The feed row passes on no company number, so openUser gets undefined for it, unlike from the
 * other two lists.
 */
const FeedRow = memo(function FeedRow({ item: { at, company, event, path, user, when } }: { item: AdminFeedItem }) {
  const today = useToday()
  return (
    <AdminPersonRow email={user} side={<Time text={when || formatListTime(at, today)} />}>
      <Text size="secondary" tone="muted" lines={1}>
        {adminFeedVerb(event)} <strong className={styles.path}>{path}</strong>{company && ` · ${company}`}
      </Text>
    </AdminPersonRow>
  )
})

const Time = ({ text }: { text: string }) => <Text size="meta" tone="muted">{text}</Text>

/**
 * Empty parts leave no stray separator: joined('Nord', null, 'Oslo') gives 'Nord · Oslo', and
 * nothing but empty parts gives ''.
 */
const joined = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(' · ')

/**
 * The data-admin-row attribute is what the list's walkRows selector looks for, so a row without it
 * drops out of the keyboard walk. The aria-label replaces the row's content as its spoken name,
 * which is why being online is said there as well.
 */
function AdminPersonRow({ email, companyNo, online, side, children }: {
  email: string
  companyNo?: number | null
  online?: boolean
  side: ReactNode
  children: ReactNode
}) {
  const { admin } = useStores()
  const name = displayNameFromEmail(email)
  return (
    <Pressable
      className={styles.row}
      aria-label={online ? `${name}, pålogget` : name}
      hint="Åpner personens egen logg"
      onPress={() => void admin.getState().openUser(email, companyNo)}
      data-admin-row
    >
      <Avatar email={email} name={name} size={44} online={online} />
      <span className={styles.texts}>
        <span className={styles.line}>
          <Text lines={1} className={styles.grow}>{name}</Text>
          {side}
        </span>
        {children}
      </span>
    </Pressable>
  )
}

import type { UserActivityItem, UserActivityLog } from '../../chat-core/api/admin.ts'
import { adminEventLabel, formatDwell } from '../../chat-core/admin/texts.ts'
import { formatListTime } from '../../chat-core/text/dates.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { BackHeader, EmptyText, Over, PillButton, ScrollArea, StatTile, Text } from '../kit/index.ts'
import { useAdmin, useChat, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import { noTablesText } from './ActivityLists.tsx'
import styles from './admin.module.css'

/** What one person has done lately. */
export function UserActivityView({ email }: { email: string }) {
  const { admin } = useStores()
  const log = useAdmin(state => state.userLog)
  const isLoading = useAdmin(state => state.loadingUser)
  const error = useAdmin(state => state.userError)
  const { closeUser, openAccess } = admin.getState()
  return (
    <Over onClose={closeUser}>
      <BackHeader
        title={displayNameFromEmail(email)}
        subtitle={email}
        onBack={closeUser}
        right={
          <PillButton
            label="Sidetilgang"
            onPress={() => openAccess({ companyNo: admin.getState().activeUserCompanyNo, email })}
          />
        }
      />
      <ScrollArea className={styles.scroller}>
        {log?.summary && <Summary summary={log.summary} truncated={log.truncated} />}
        {log && log.items.length > 0 ? (
          <ul className={styles.events}>
            {/* They have no ids, and the list is only ever replaced as a whole. */}
            {log.items.map((item, index) => <ActivityEventRow key={index} item={item} />)}
          </ul>
        ) : <EmptyText loading={isLoading} text={error ?? emptyText(log)} />}
      </ScrollArea>
    </Over>
  )
}

function emptyText(log: UserActivityLog | null): string {
  if (!log || log.ok === false) return 'Kunne ikke hente loggen.'
  return log.schema_ready === false ? noTablesText : 'Ingen aktivitet de siste 30 dagene.'
}

function Summary({ summary, truncated }: { summary: NonNullable<UserActivityLog['summary']>; truncated?: boolean }) {
  const today = useToday()
  const { companies = 0, distinct_paths: pages = 0, first_seen_at: first, last_seen_at: last, page_views: views = 0, sessions = 0 } = summary
  const seen = last ? `Sist sett ${formatListTime(last, today)}` : 'Ikke sett i vinduet'
  return (
    <div className={styles.header}>
      <div className={styles.tiles}>
        <StatTile value={views} label="sidevisninger" />
        <StatTile value={sessions} label="økter" />
        <StatTile value={pages} label="sider" />
        <StatTile value={companies} label="selskaper" />
      </div>
      <Text as="p" size="secondary" tone="muted">
        {seen}{first && ` · første ${formatListTime(first, today)}`}{truncated && ' · viser de nyeste 200'}
      </Text>
    </div>
  )
}

function ActivityEventRow({ item }: { item: UserActivityItem }) {
  const today = useToday()
  const { company_no: companyNo, dwell_ms: dwell, event_type: event, occurred_at: at, path } = item
  const company = useChat(({ companies }) => companies.find(one => one.company_no === companyNo)?.name) ?? companyNo
  const stay = formatDwell(dwell)
  const about = [company, stay && `${stay} på siden`].filter(Boolean).join(' · ')
  return (
    <li className={styles.event}>
      <span className={styles.line}>
        <Text lines={1} className={styles.grow}>{adminEventLabel(event)} <span className={styles.path}>{path}</span></Text>
        <Text size="meta" tone="muted">{formatListTime(at, today)}</Text>
      </span>
      {about && <Text size="secondary" tone="muted" lines={1}>{about}</Text>}
    </li>
  )
}

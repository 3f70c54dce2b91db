import { useEffect, useRef, type ReactNode } from 'react'
import type { WorkItem } from '../../chat-core/api/cases.ts'
import type { HubSpotTimelineEntry } from '../../chat-core/api/tickets.ts'
import { caseTimeText } from '../../chat-core/text/dates.ts'
import { replyTexts } from '../../chat-core/workQueues/replies.ts'
import {
  classes, ErrorLine, LiveText, Middle, Over, PillButton, Spinner, Text, VirtualList, type VirtualListHandle,
} from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { renderProbe } from '../renderProbe.ts'
import { useAppActive } from '../shell/activity.ts'
import { useStores, useTickets } from '../stores.tsx'
import { CaseTitle } from './CaseView.tsx'
import styles from './workQueues.module.css'

type HubSpotTicketViewProps = {
  company: string
  item: WorkItem
  composer: ReactNode
  onBack: () => void
  onPortal: () => void
}

/** A customer's ticket, read and answered like a conversation. */
export function HubSpotTicketView({ company, item, composer, onBack, onPortal }: HubSpotTicketViewProps) {
  const { tickets } = useStores()
  const isLoading = useTickets(state => state.loading)
  const error = useTickets(state => state.error)
  const isPartial = useTickets(state => state.history?.partial === true)
  useEffect(() => tickets.getState().open(company, item.id, item.title), [tickets, company, item.id, item.title])
  return (
    <Over className={styles.over} aria-label={item.title}>
      <div className={styles.buttons}>
        <PillButton icon="back" label="Tilbake til oversikten" onPress={onBack} />
        <PillButton label="Oppdater" disabled={isLoading} onPress={() => void tickets.getState().load()} />
        <PillButton label="Åpne i kundeservice ↗" onPress={onPortal} />
      </div>
      <CaseTitle item={item} time={caseTimeText(item.updated)} />
      <ErrorLine text={error} />
      {isPartial && (
        <Text as="p" className={styles.notice}>
          Historikken er delvis — noen tråder kunne ikke hentes fra HubSpot.
        </Text>
      )}
      <Timeline />
      <footer className={styles.foot}>
        <ReplyStatus />
        {composer}
      </footer>
    </Over>
  )
}

const noEntries: readonly HubSpotTimelineEntry[] = []
const idOf = ({ id }: HubSpotTimelineEntry) => id
const drawEntry = (entry: HubSpotTimelineEntry) => <Entry entry={entry} />

function Timeline() {
  const entries = useTickets(state => state.history?.events ?? noEntries)
  const isLoaded = useTickets(state => state.history !== null)
  const isLoading = useTickets(state => state.loading)
  const hasError = useTickets(state => state.error !== null)
  const list = useRef<VirtualListHandle>(null)
  useEffect(() => list.current?.scrollToEnd(), [entries.length])
  if (entries.length > 0) {
    return (
      <VirtualList ref={list} rows={entries} rowKey={idOf} label="Historikk" className={styles.timeline}>
        {drawEntry}
      </VirtualList>
    )
  }
  return (
    <Middle>
      {isLoading && !isLoaded ? <Spinner size={24} /> : !hasError && <Text tone="muted">Ingen meldinger i saken ennå.</Text>}
    </Middle>
  )
}

function Entry({ entry }: { entry: HubSpotTimelineEntry }) {
  renderProbe('TicketEntry')
  const { tickets } = useStores()
  const openLink = useOpenLink()
  const { at, attachments, author, body, direction, kind, subject } = entry
  const time = caseTimeText(at)
  if (kind === 'change' || kind === 'event') {
    return <p className={styles.change}>{[body, time].filter(Boolean).join(' · ')}</p>
  }
  const failed = 'Kunne ikke åpne vedlegget.'
  const open = async (url: string) => {
    if (!(await openLink(url, { failed }))) tickets.getState().tell(failed)
  }
  return (
    <div className={styles.entry}>
      <div
        role="group"
        aria-label={`${author}, ${time}`}
        className={classes(styles.bubble, direction === 'outgoing' && styles.ours, kind === 'note' && styles.note)}
      >
        <Text size="meta" weight="600" tone="muted">{kind === 'note' ? `Internt notat · ${author}` : author}</Text>
        {subject && <Text weight="700">{subject}</Text>}
        {body && <span className={styles.body}>{body}</span>}
        {attachments.map(({ name, url }, index) => (
          <PillButton
            key={index}
            label={`📎 ${name}`}
            accessibilityLabel={`Åpne ${name}`}
            disabled={!url}
            onPress={() => url && void open(url)}
          />
        ))}
        <Text size="meta" tone="muted">{time}</Text>
      </div>
    </div>
  )
}

/** Tells what becomes of the answer, and asks after it while somebody looks. */
function ReplyStatus() {
  const { tickets } = useStores()
  const context = useTickets(state => state.context)
  const status = useTickets(state => state.reply.status)
  const commandId = useTickets(state => state.reply.commandId)
  const isActive = useAppActive()
  useEffect(
    () => (commandId && isActive ? tickets.getState().follow() : undefined),
    [tickets, commandId, isActive],
  )
  return (
    <div className={styles.status}>
      {context && !context.enabled && (
        <Text as="p" tone="muted">Kan ikke svare herfra: {context.reason || 'ingen sendekanal.'}</Text>
      )}
      <Text as="p" tone={status === replyTexts.sent ? 'accent' : undefined}><LiveText text={status} /></Text>
    </div>
  )
}

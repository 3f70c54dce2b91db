import { useEffect } from 'react'
import type { VaultAuditEvent } from '../../chat-core/api/vault.ts'
import { formatListTimeAndYear } from '../../chat-core/text/dates.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { vaultActionLabel } from '../../chat-core/vault/labels.ts'
import { EmptyText, ErrorLine, Text } from '../kit/index.ts'
import { useStores, useVault } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import styles from './vault.module.css'

/** Who did what with the entry. */
export function VaultLog() {
  const { vault } = useStores()
  const events = useVault(state => state.events)
  const isLoading = useVault(state => state.loadingEvents)
  const error = useVault(state => state.eventsError)
  useEffect(() => void vault.getState().loadAudit(), [vault])
  if (events.length === 0 && !error) return <EmptyText loading={isLoading} text="Ingen hendelser er logget ennå." />
  return (
    <>
      <ErrorLine text={error} />
      {events.map((event, index) => <LoggedEvent key={event.audit_id ?? `${event.created_at} ${index}`} event={event} />)}
    </>
  )
}

function LoggedEvent({ event }: { event: VaultAuditEvent }) {
  const today = useToday()
  return (
    <div className={styles.person}>
      <span className={styles.texts}>
        <Text lines={1} weight="600" className={event.action.endsWith('_denied') ? styles.denied : undefined}>
          {vaultActionLabel(event.action)}
        </Text>
        <Text lines={1} size="secondary" tone="muted">{actorOf(event)}</Text>
      </span>
      <Text size="meta" tone="muted">{formatListTimeAndYear(event.created_at, today)}</Text>
    </div>
  )
}

function actorOf({ actor_email: email, actor_kind: kind }: VaultAuditEvent): string {
  const name = email ? displayNameFromEmail(email) : kind || 'Ukjent'
  return email && kind && kind !== 'human' ? `${name} · ${kind}` : name
}

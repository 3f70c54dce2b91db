import { memo, useEffect, useState } from 'react'
import type { AutomationEntry, AutomationState } from '../../chat-core/api/aiWatch.ts'
import type { Id } from '../../chat-core/api/answers.ts'
import { secondsUntilSend } from '../../chat-core/workQueues/aiWatchStore.ts'
import { ErrorLine, FilterChip, PillButton, Spinner, Text } from '../kit/index.ts'
import { renderProbe } from '../renderProbe.ts'
import { useAppActive } from '../shell/activity.ts'
import { useAiWatch, useStores } from '../stores.tsx'
import styles from './workQueues.module.css'

/** Steers the answers to notices about parcels that nobody has fetched. */
export function PickupNoticeAutomationPanel() {
  renderProbe('PickupNoticeAutomationPanel')
  const { aiWatch } = useStores()
  const automation = useAiWatch(state => state.automation)
  const error = useAiWatch(state => state.automationError)
  const controlError = useAiWatch(state => state.controlError)
  return (
    <section className={styles.panel} aria-label="UPS · ikke hentet">
      <Text as="h3" size="sectionTitle">UPS · ikke hentet</Text>
      <Text as="p" size="secondary" tone="muted">
        Svar til avsenderen, med sendingsdata og fristen fra UPS. Agent: UPS-varsel v1 · fast mal, uten generativ AI.
      </Text>
      <ErrorLine text={controlError} />
      <ErrorLine text={error} />
      {!automation && !error && <div className={styles.end}><Spinner size={24} /></div>}
      <PillButton label="Oppdater" onPress={() => void aiWatch.getState().refreshAutomation()} />
      {automation && <Controls automation={automation} />}
    </section>
  )
}

const modes = [
  { mode: 'manual', label: 'Manuell' },
  { mode: 'shadow', label: 'Skyggemodus' },
  { mode: 'full_auto', label: 'Full auto' },
]

function Controls({ automation: { counts, entries, policy, total } }: { automation: AutomationState }) {
  const { aiWatch } = useStores()
  const isBusy = useAiWatch(state => state.controlling)
  const { control } = aiWatch.getState()
  const { delay_seconds: delay, mode, revision } = policy
  const count = (...states: string[]) => states.reduce((sum, state) => sum + (counts[state] ?? 0), 0)
  return (
    <>
      <div className={styles.tools} role="group" aria-label="Modus">
        {modes.map(one => (
          <FilterChip
            key={one.mode}
            size="sm"
            label={one.label}
            selected={one.mode === mode}
            data-costly
            disabled={isBusy}
            onPress={() => void control({ mode: one.mode, delay_seconds: delay, expected_revision: revision })}
          />
        ))}
      </div>
      <Text as="p" size="secondary">
        Stoppvindu: {Math.ceil(delay / 60)} minutter. Regelversjon {revision}. Endring av modus tar ventende svar ut av
        automatisk utsending.
      </Text>
      <div className={styles.tools} role="group" aria-label="Stoppvindu">
        {[5, 10, 15].map(minutes => (
          <FilterChip
            key={minutes}
            size="sm"
            label={`${minutes} min`}
            selected={minutes * 60 === delay}
            data-costly
            disabled={isBusy}
            onPress={() => void control({ mode, delay_seconds: minutes * 60, expected_revision: revision })}
          />
        ))}
      </div>
      <Text as="p" size="secondary">
        I kø: {count('pending')} · Trenger operatør: {count('manual', 'needs_review', 'delivery_unknown')} · Sendt:{' '}
        {count('sent')} · Stoppet: {count('cancelled')}
      </Text>
      {entries.length === 0 && <Text as="p" tone="muted">Ingen UPS-varsler registrert i køen.</Text>}
      {entries.map(entry => <Entry key={entry.id} entry={entry} isBusy={isBusy} />)}
      {total > entries.length && (
        <Text as="p" size="secondary" tone="muted">Viser de siste {entries.length} av {total} registreringer.</Text>
      )}
    </>
  )
}

const stateLabels: Readonly<Record<string, string>> = {
  pending: 'Venter på utsending',
  shadow: 'Skyggemodus · ikke sendt',
  manual: 'Manuell behandling',
  cancelled: 'Stoppet',
  dispatching: 'Utsending startet · avventer bekreftelse',
  sent: 'Sendt i HubSpot',
  delivery_unknown: 'Ukjent leveringsutfall · må kontrolleres',
  needs_review: 'Trenger operatør',
}

const Entry = memo(function Entry({ entry, isBusy }: { entry: AutomationEntry; isBusy: boolean }) {
  renderProbe('AutomationEntry')
  const { aiWatch } = useStores()
  const { hubspot_message_id: messageId, id, response_by: deadline, state, ticket_id: ticket, ticket_status_sync } = entry
  const { control, showDraft } = aiWatch.getState()
  return (
    <div className={styles.card}>
      <Text as="h4" weight="600">
        Sak {ticket} · {Object.hasOwn(stateLabels, state) ? stateLabels[state] : 'Ukjent status'}
      </Text>
      {state === 'pending' && <Countdown entry={entry} />}
      {deadline && <Text size="secondary" tone="muted">UPS-frist: {deadline}</Text>}
      {messageId && (
        <Text size="secondary" tone="muted">
          HubSpot-melding: {messageId} · Saksstatus:{' '}
          {ticket_status_sync === 'updated' ? 'venter på kontakt' : 'må kontrolleres'}
        </Text>
      )}
      {['pending', 'shadow', 'manual'].includes(state) && (
        <div className={styles.tools}>
          <PillButton
            label="Stopp svar"
            accessibilityLabel={`Stopp svar i sak ${ticket}`}
            data-costly
            disabled={isBusy}
            onPress={() => void control({ entry_id: id })}
          />
          <PillButton
            label="Se svarutkast"
            accessibilityLabel={`Se svarutkast i sak ${ticket}`}
            disabled={isBusy}
            onPress={() => void showDraft(id)}
          />
        </div>
      )}
      <Draft entryId={id} />
    </div>
  )
})

/** Counts by itself, so that nothing else is drawn each second. */
function Countdown({ entry }: { entry: AutomationEntry }) {
  renderProbe('Countdown')
  const isActive = useAppActive()
  const [now, setNow] = useState(() => Date.now())
  const seconds = secondsUntilSend(entry, now)
  const isRunning = isActive && seconds > 0
  useEffect(() => {
    if (!isRunning) return
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [isRunning])
  return (
    <Text size="secondary" className={styles.countdown}>
      {seconds > 0 ? `${seconds} sekunder til tidligste utsending` : 'Kan sendes ved neste jobbkjøring'}
    </Text>
  )
}

function Draft({ entryId }: { entryId: Id }) {
  const draft = useAiWatch(({ draft: open }) => (open && String(open.entryId) === String(entryId) ? open : null))
  if (!draft) return null
  if (!draft.shown) return <Spinner size={20} />
  const { available, recipients, subject, text, truncated } = draft.shown
  if (!available) return <Text as="p">Utkastet er ikke lenger i køen. Oppdater status.</Text>
  return (
    <div className={styles.draft} role="group" aria-label="Svarutkast">
      <Text weight="700">{subject}</Text>
      <Text size="secondary" tone="muted">Til: {recipients.join(', ')}</Text>
      <span className={styles.body}>{text}</span>
      {truncated && <Text size="secondary" tone="muted">Forhåndsvisningen er forkortet.</Text>}
    </div>
  )
}

import { memo, useEffect } from 'react'
import type { CsAiEvent } from '../../chat-core/api/aiWatch.ts'
import { formatDateAndClock } from '../../chat-core/text/dates.ts'
import { ErrorLine, LiveText, PillButton, ScrollArea, Spinner, Text } from '../kit/index.ts'
import { renderProbe } from '../renderProbe.ts'
import { useAppActive } from '../shell/activity.ts'
import { useReload } from '../shell/reload.ts'
import { useAiWatch, useStores } from '../stores.tsx'
import { PickupNoticeAutomationPanel } from './PickupNoticeAutomationPanel.tsx'
import styles from './workQueues.module.css'

/** What the pilot judged last, and the automation that answers by itself. */
export function AiWatchScreen({ company }: { company: string }) {
  const { aiWatch } = useStores()
  const isActive = useAppActive()
  useEffect(() => aiWatch.getState().show(company), [aiWatch, company])
  useEffect(() => (isActive ? aiWatch.getState().watch() : undefined), [aiWatch, company, isActive])
  useReload(() => Promise.all([aiWatch.getState().refresh(), aiWatch.getState().refreshAutomation()]))
  return (
    <div className={styles.screen}>
      <ScrollArea className={styles.scroller}>
        <div className={styles.column}>
          <Text as="h2" size="sectionTitle">AI-vakt</Text>
          <PickupNoticeAutomationPanel />
          <Assessments />
        </div>
      </ScrollArea>
    </div>
  )
}

function Assessments() {
  renderProbe('Assessments')
  const { aiWatch } = useStores()
  const events = useAiWatch(state => state.events)
  const hasFailed = useAiWatch(state => state.eventsFailed)
  const isChanging = useAiWatch(state => state.changing)
  const changed = useAiWatch(state => state.changed)
  const changeError = useAiWatch(state => state.changeError)
  return (
    <>
      <Text as="p" size="secondary" tone="muted">
        Siste 100 vurderinger fra kundeservice. Skyggemodus sender ingen kundemeldinger. Kundetekst og fakturaer deles ikke
        her.
      </Text>
      <div className={styles.tools}>
        <PillButton label="Sett pilot på pause" data-costly disabled={isChanging} onPress={() => void aiWatch.getState().pause()} />
        <PillButton label="Oppdater" onPress={() => void aiWatch.getState().refresh()} />
      </div>
      <ErrorLine text={changeError} />
      {hasFailed && (
        <ErrorLine text="Kunne ikke hente AI-vurderingene. Kontroller tilgangen din og prøv igjen." />
      )}
      <Text as="p" tone="accent"><LiveText text={changed ?? ''} /></Text>
      {!events && !hasFailed && <div className={styles.end}><Spinner size={24} /></div>}
      {events?.length === 0 && <Text as="p" tone="muted">Ingen AI-vurderinger registrert ennå.</Text>}
      {events?.map(event => <Assessment key={event.id} event={event} isChanging={isChanging} />)}
    </>
  )
}

const decisionLabels: Readonly<Record<string, string>> = {
  prepared: 'Klargjort',
  manual: 'Til menneske',
  shadow: 'Skyggevurdering',
  failed: 'Feilet',
  awaiting_delivery: 'Venter på leveringskobling · ikke sendt',
}

const Assessment = memo(function Assessment({ event, isChanging }: { event: CsAiEvent; isChanging: boolean }) {
  renderProbe('Assessment')
  const { aiWatch } = useStores()
  const { case_id: caseId, category, created_at, manual_override: isTakenOver, policy_revision: revision, state } = event
  const about = [formatDateAndClock(created_at), typeof revision === 'number' && `Regelversjon ${revision}`]
  return (
    <div className={styles.card}>
      <Text as="h3" weight="700">
        {Object.hasOwn(decisionLabels, state) ? decisionLabels[state] : 'Ukjent utfall · må kontrolleres'}
      </Text>
      <Text size="meta" tone="muted">{about.filter(Boolean).join(' · ')}</Text>
      {category && <Text size="secondary">{category}</Text>}
      {isTakenOver && <Text size="secondary" tone="accent">Overtatt manuelt</Text>}
      {caseId && !isTakenOver && (
        <PillButton
          label="Ta over manuelt"
          data-costly
          disabled={isChanging}
          onPress={() => void aiWatch.getState().takeOver(caseId)}
        />
      )}
    </div>
  )
})

import type { WorkItem } from '../../chat-core/api/cases.ts'
import { ErrorLine, Over, PillButton, ScrollArea, Spinner, Text } from '../kit/index.ts'
import { useCases, useStores } from '../stores.tsx'
import styles from './workQueues.module.css'

type CaseViewProps = { item: WorkItem; onBack: () => void; onPortal: () => void }

/** A case to be read. It is answered in the browser. */
export function CaseView({ item, onBack, onPortal }: CaseViewProps) {
  const { cases } = useStores()
  const text = useCases(state => state.text)
  const hasFailed = useCases(state => state.textFailed)
  return (
    <Over className={styles.over} aria-label={item.title}>
      <div className={styles.buttons}>
        <PillButton icon="back" label="Tilbake til oversikten" onPress={onBack} />
      </div>
      <CaseTitle item={item} />
      {hasFailed
        ? <ErrorLine text="Kunne ikke hente historikken." onRetry={() => void cases.getState().loadText()} />
        : text === null
          ? <div className={styles.end}><Spinner size={24} /></div>
          : <ScrollArea label="Historikk" className={styles.text}>{text}</ScrollArea>}
      <footer className={styles.buttons}>
        <PillButton label="Behandle og svar i kundeservice ↗" onPress={onPortal} />
      </footer>
    </Over>
  )
}

export function CaseTitle({ item, time }: { item: WorkItem; time?: string }) {
  return (
    <header className={styles.title}>
      <Text as="h2" size="sectionTitle">{item.title}</Text>
      <Text size="secondary" tone="muted">{[item.sender, item.status, time].filter(Boolean).join(' · ')}</Text>
    </header>
  )
}

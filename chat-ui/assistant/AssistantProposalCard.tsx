import { useRef, useState } from 'react'
import type { FieldChange } from '../../chat-core/assistant/content.ts'
import { CardButton } from '../cards/controls.tsx'
import { CardEyebrow } from '../cards/pieces.tsx'
import { toneInk } from '../cards/tones.ts'
import { LiveText, Row, useFocusKept } from '../kit/index.ts'
import styles from './cards.module.css'
import { DataTable } from './DataTable.tsx'

/** A change that the assistant proposes. It is made after a press and a yes. */
export function AssistantProposalCard({ proposal, diff, applied, applying, onApply, onDismiss }: {
  proposal: Readonly<Record<string, unknown>>
  diff: readonly FieldChange[]
  applied: boolean
  applying: boolean
  onApply: () => void
  onDismiss: () => void
}) {
  const box = useRef<HTMLElement>(null)
  useFocusKept(box)
  const [isAsked, setIsAsked] = useState(false)
  const isAsking = !applied && (applying || isAsked)
  const ask = () => {
    // Not to the button that comes in its place: a second Enter would answer.
    box.current?.focus({ preventScroll: true })
    setIsAsked(true)
  }
  return (
    <section ref={box} className={styles.frame} aria-label="Foreslått endring" tabIndex={-1}>
      <CardEyebrow text={applied ? 'Endring · utført' : 'Foreslått endring'} />
      {typeof proposal.table === 'string' && <h2 className={styles.title}>{proposal.table}</h2>}
      {diff.length > 0 && (
        <DataTable
          label="Endringer"
          titles={['Felt', 'Før', 'Etter']}
          rows={diff.map(({ after, before, field }) => [field, String(before ?? ''), String(after ?? '')])}
        />
      )}
      <div className={styles.outcome} style={{ color: applied ? toneInk('ok') : undefined }}>
        <LiveText text={applied ? 'Utført' : isAsking ? 'Endringen skrives til Zelto i ditt navn. Fortsette?' : ''} />
      </div>
      {isAsking && (
        <Row key="asking" wrap gap="sm">
          <CardButton
            title={applying ? 'Utfører…' : 'Ja, bruk endringen'}
            kind="primary"
            grow
            disabled={applying}
            onPress={onApply}
          />
          <CardButton title="Avbryt" disabled={applying} onPress={() => setIsAsked(false)} />
        </Row>
      )}
      {!applied && !isAsking && (
        <Row key="offered" wrap gap="sm">
          <CardButton title="Bruk" kind="primary" grow onPress={ask} />
          <CardButton title="Avvis" onPress={onDismiss} />
        </Row>
      )}
    </section>
  )
}

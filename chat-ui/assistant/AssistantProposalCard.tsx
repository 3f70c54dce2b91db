import { useRef, useState } from 'react'
import type { FieldChange } from '../../chat-core/assistant/content.ts'
import { CardButton } from '../cards/controls.tsx'
import { CardEyebrow } from '../cards/pieces.tsx'
import { toneInk } from '../cards/tones.ts'
import { LiveText, Row, useFocusKept } from '../kit/index.ts'
import styles from './cards.module.css'
import { DataTable } from './DataTable.tsx'

/** The second press of a double click is no answer to the question that the first one brought. */
const doubleClickMs = 500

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
  const [askedAt, setAskedAt] = useState<number | null>(null)
  const isAsking = !applied && (applying || askedAt !== null)
  const ask = () => {
    // Not to the button that comes in its place: a key that is held down would answer.
    box.current?.focus({ preventScroll: true })
    setAskedAt(Date.now())
  }
  const confirm = () => {
    if (askedAt !== null && Date.now() - askedAt > doubleClickMs) onApply()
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
            onPress={confirm}
          />
          <CardButton title="Avbryt" disabled={applying} onPress={() => setAskedAt(null)} />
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

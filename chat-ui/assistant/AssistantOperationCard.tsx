import { useMemo, useRef, useState } from 'react'
import { readableText, type OperationProposal } from '../../chat-core/assistant/content.ts'
import { hasFailed, outcomeText, type OperationOutcome } from '../../chat-core/assistant/operations.ts'
import { CardButton } from '../cards/controls.tsx'
import { CardEyebrow } from '../cards/pieces.tsx'
import { toneInk } from '../cards/tones.ts'
import { classes, LiveText, Row, TextButton, useFocusKept } from '../kit/index.ts'
import styles from './cards.module.css'

/** A call that the assistant wants to make, and what came of it. Nothing happens before a press. */
export function AssistantOperationCard({ operation, outcome, isPressing, isBlocked, onPress }: {
  operation: OperationProposal
  outcome: OperationOutcome | null
  isPressing: boolean
  /** Another one of the conversation is under way. */
  isBlocked: boolean
  onPress: (action: 'run' | 'reject') => void
}) {
  const { body, cli, method, path, reason } = operation
  const box = useRef<HTMLElement>(null)
  useFocusKept(box)
  const text = useMemo(() => readableText(body), [body])
  return (
    <section ref={box} className={styles.frame} aria-label={operation.operation} tabIndex={-1}>
      <CardEyebrow text={outcome ? 'Operasjon' : 'Nuvra vil kjøre en operasjon'} />
      <div className={styles.call}>{method} {path}</div>
      {reason && <p>{reason}</p>}
      {text && <LongCode text={text} />}
      {cli && <div className={classes(styles.call, styles.muted)}>{cli}</div>}
      <div className={styles.outcome} style={{ color: outcome ? inkOf(outcome) : undefined }}>
        <LiveText text={outcome ? outcomeText(outcome) : ''} />
      </div>
      {outcome?.state === 'done' && outcome.text && <pre className={styles.code}>{outcome.text.slice(0, mostCode)}</pre>}
      {!outcome && (
        <>
          <p className={styles.muted}>Ingenting er gjort ennå. Den kjøres med din tilgang når du trykker «Kjør».</p>
          <Row wrap gap="sm">
            <CardButton
              title={isPressing ? 'Kjører…' : 'Kjør'}
              kind="primary"
              grow
              data-costly
              disabled={isBlocked}
              onPress={() => onPress('run')}
            />
            <CardButton title="Avvis" disabled={isBlocked} onPress={() => onPress('reject')} />
          </Row>
        </>
      )}
    </section>
  )
}

const mostCode = 2000

/** Nobody shall run what they haven't seen, so what is cut says so. */
function LongCode({ text }: { text: string }) {
  const [isWhole, setIsWhole] = useState(false)
  return (
    <>
      <pre className={styles.code}>{isWhole ? text : text.slice(0, mostCode)}</pre>
      {text.length > mostCode && (
        <TextButton aria-expanded={isWhole} onPress={() => setIsWhole(!isWhole)}>
          {isWhole ? 'Vis mindre' : `Viser ${mostCode} av ${text.length} tegn. Vis alt`}
        </TextButton>
      )}
    </>
  )
}

const inkOf = (outcome: OperationOutcome) =>
  hasFailed(outcome) ? toneInk('bad') : outcome.state === 'rejected' ? 'var(--mut)' : toneInk('ok')

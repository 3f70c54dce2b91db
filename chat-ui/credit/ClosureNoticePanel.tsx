/*
 * Warns a customer that the credit will be closed, or calls a scheduled closure off. The closure
 * passed in picks which: a scheduled one can be cancelled, anything else leads to a new warning.
 * Both begin as a single button and turn into a form with a reason once a draft exists. The draft
 * lives apart from the step, which holds the busy state and the error.
 */
import { useRef } from 'react'
import type { CreditClosure } from '../../chat-core/api/credit.ts'
import {
  closureCancelReasons, closureChannelsText, closureDeadlineDays, closureNoticeReasons, closureStatusText, isClosureScheduled,
} from '../../chat-core/credit/customers.ts'
import { CardButton, ChoiceChip } from '../cards/controls.tsx'
import { CardEyebrow, CardNote } from '../cards/pieces.tsx'
import { firstOf, reasonText, type Reason } from '../cards/ReasonField.tsx'
import { useBegun } from '../cards/useBegun.ts'
import { Row, Text, useFocusKept } from '../kit/index.ts'
import styles from './credit.module.css'
import { ReasonStep } from './ReasonStep.tsx'
import { useStep } from './useStep.ts'

export type ClosureNoticePanelProps = {
  company: string
  customerNo: string
  closure: CreditClosure | null | undefined
  /** The case that led here. */
  caseId?: string
  /**
   * Called after a warning or a cancellation is over, not when the form is merely closed.
   */
  onDone?: () => void
}

/** Warns a customer that the credit will be closed, or takes the warning back. */
export function ClosureNoticePanel({ closure, ...props }: ClosureNoticePanelProps) {
  // The pressed button disappears when the form takes its place. This box outlives that swap, and
  // its tabIndex of -1 lets it hold the focus meanwhile.
  const box = useRef<HTMLDivElement>(null)
  useFocusKept(box)
  return (
    <div ref={box} className={styles.place} tabIndex={-1}>
      {closure && isClosureScheduled(closure)
        ? <CancelClosure closure={closure} {...props} />
        : <NoticeClosure before={closure?.deadline ?? ''} {...props} />}
    </div>
  )
}

/**
 * The closure is left out because each step takes it in a narrower form: one needs only the old
 * deadline as text, the other a closure that is surely there.
 */
type StepProps = Omit<ClosureNoticePanelProps, 'closure'>

/** `before`: the deadline of the last warning. What was begun before that one is over. */
function NoticeClosure({ company, customerNo, caseId, onDone, before }: StepProps & { before: string }) {
  // The step and the draft go by the same name, so they begin anew together. With no earlier
  // deadline `before` is '' and the name ends after the space; a later deadline gives another
  // name, under which the old draft isn't found.
  const step = useStep(`notice ${before}`, company, customerNo)
  const [draft, setDraft] = useBegun<{ days: number; hasSms: boolean; reason: Reason } | null>(`notice ${before}`, null)
  if (!draft) {
    // Opens with the first deadline, no SMS and the first reason. The `!` relies on the list of
    // deadlines having at least one entry; an empty one would put undefined in the draft and in
    // the title of the send button.
    const open = () => setDraft({ days: closureDeadlineDays[0]!, hasSms: false, reason: firstOf(closureNoticeReasons) })
    return <CardButton title="Varsle om stenging" onPress={open} />
  }
  const { days, hasSms, reason } = draft
  // Merges a new deadline or channel into the draft and drops the error, which was about the
  // choice before.
  const change = (fields: Partial<typeof draft>) => {
    setDraft({ ...draft, ...fields })
    step.clearError()
  }
  const close = () => setDraft(null)
  return (
    <ReasonStep
      step={step}
      title="Varsle om stenging"
      note="Kunden får «Varsel om stenging» nå, med fristen under. Er beløpet fortsatt forfalt morgenen etter fristen, sperres kreditten i Visma automatisk og kunden får beskjed."
      error={step.error}
      submit={{ title: `Send varsel · steng om ${days} dager` }}
      busyTitle="Sender varselet …"
      cancelTitle="Lukk"
      reasons={closureNoticeReasons}
      reason={reason}
      onReason={changed => setDraft({ ...draft, reason: changed })}
      action={{ kind: 'notice', days, hasSms, reason: reasonText(reason), caseId }}
      onOver={() => {
        // Dropping the draft brings the first button back; only then is the parent told, if it
        // asked to be.
        close()
        onDone?.()
      }}
      onClose={close}
    >
      <CardEyebrow text="Frist" />
      <Row wrap gap="sm">
        {closureDeadlineDays.map(count => (
          <ChoiceChip
            key={count}
            title={`${count} dager`}
            selected={count === days}
            disabled={step.isBusy}
            onPress={() => change({ days: count })}
          />
        ))}
      </Row>
      <CardEyebrow text="Kanal" />
      <Row wrap gap="sm">
        <ChoiceChip title="E-post" selected disabled />
        <ChoiceChip title="SMS" selected={hasSms} disabled={step.isBusy} onPress={() => change({ hasSms: !hasSms })} />
      </Row>
      {hasSms && (
        <CardNote text="SMS sendes bare når selskapet har en SMS-leverandør; ellers logges den som hoppet over." />
      )}
    </ReasonStep>
  )
}

function CancelClosure({ company, customerNo, caseId, closure, onDone }: StepProps & { closure: CreditClosure }) {
  const step = useStep('cancel', company, customerNo)
  // The reason is also what says whether the form is open: null means closed, so opening has to
  // set a reason at once.
  const [reason, setReason] = useBegun<Reason | null>('cancel', null)
  if (!reason) {
    return (
      <>
        <ScheduledClosure closure={closure} />
        <CardButton title="Avbryt varslet stenging" onPress={() => setReason(firstOf(closureCancelReasons))} />
      </>
    )
  }
  const close = () => setReason(null)
  return (
    <ReasonStep
      step={step}
      title="Avbryt varslet stenging"
      note="Stengingen planlagt etter fristen avlyses. Kunden får ikke noe nytt brev; begrunnelsen logges."
      error={step.error}
      submit={{ title: 'Avbryt varslet stenging', kind: 'secondary' }}
      busyTitle="Avbryter …"
      cancelTitle="Lukk"
      reasons={closureCancelReasons}
      reason={reason}
      onReason={setReason}
      action={{ kind: 'cancel', reason: reasonText(reason), caseId }}
      onOver={() => {
        close()
        onDone?.()
      }}
      onClose={close}
    >
      <ScheduledClosure closure={closure} />
    </ReasonStep>
  )
}

function ScheduledClosure({ closure }: { closure: CreditClosure }) {
  // Empty parts take their separators with them. If the channels are 'SMS' and the reason is
  // 'Purret', the line begins 'Varslet på SMS · Purret.'; with neither it is just 'Varslet.'.
  const channels = closureChannelsText(closure)
  return (
    <Text as="div" size="secondary">
      <p>⏳ {closureStatusText(closure)}</p>
      <Text as="p" size="meta" tone="muted">
        Varslet{channels && ` på ${channels}`}{closure.reason && ` · ${closure.reason}`}. Betaler kunden innen fristen, stenges ingenting.
      </Text>
    </Text>
  )
}

import { use, useId, useRef, useState } from 'react'
import { useStore } from 'zustand'
import type { ActionBody, PostAction } from '../../chat-core/cards/actions.ts'
import { runKey, type PostRun } from '../../chat-core/cards/postActions.ts'
import { LiveText, useFocusKept } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { useToldHere } from '../useToldHere.ts'
import { CardStep } from './CardStep.tsx'
import { CardButton } from './controls.tsx'
import styles from './PostActionButton.module.css'
import { firstOf, ReasonField, reasonText, type Reason } from './ReasonField.tsx'
import { cardScopeContext, useBegun } from './useBegun.ts'

export type PostActionButtonProps = {
  action: PostAction
  /** Gets the text that stands in the button's place. */
  onActed?: (receipt: string) => void
  /** No answer came: what is shown around the button may not be true any more. */
  onUnanswered?: () => void
  /** Whom the call is about, unless it is the selected company. */
  company?: string
  /** The heading of the card around it. */
  about?: string
  grow?: boolean
}

/** Calls the server, after a question and a reason where the card asks for them, and says what came of it. */
export function PostActionButton({ action, onActed, onUnanswered, company, about, grow }: PostActionButtonProps) {
  const { postActions } = useStores()
  const own = useId()
  const key = runKey(use(cardScopeContext) ?? own, action)
  const run = useStore(postActions, state => state.runs[key])
  /** Null until the question is open. */
  const [reason, setReason] = useBegun<Reason | null>(JSON.stringify(action), null)
  const box = useRef<HTMLDivElement>(null)
  useFocusKept(box)
  useToldHere(key)

  const submit = (why: string, extra?: ActionBody) =>
    void postActions.getState().submit(key, action, { about, company, reason: why, extra, onDone: onActed, onUnanswered })
  const isOpen = run ? run.phase !== 'done' : reason !== null
  const usual = firstOf(action.confirm?.reasons ?? [])
  return (
    <div ref={box} className={isOpen ? styles.open : grow ? styles.grow : undefined} tabIndex={-1}>
      <LiveText hidden text={run?.phase === 'done' ? run.receipt : ''} />
      {run?.phase === 'done' && <p className={styles.done} aria-hidden>✓ {run.receipt}</p>}
      {isOpen && (
        <Panel
          action={action}
          run={run}
          reason={reason ?? usual}
          onReason={setReason}
          onSubmit={submit}
          onCancel={() => {
            postActions.getState().forget(key)
            setReason(null)
          }}
        />
      )}
      {!run && reason === null && (
        <CardButton
          title={action.title}
          kind={kindOf(action)}
          data-costly={!action.confirm || undefined}
          onPress={() => (action.confirm ? setReason(usual) : submit(''))}
        />
      )}
    </div>
  )
}

type PanelProps = {
  action: PostAction
  run: PostRun | undefined
  reason: Reason
  onReason: (reason: Reason) => void
  onSubmit: (reason: string, extra?: ActionBody) => void
  onCancel: () => void
}

function Panel({ action, run, reason, onReason, onSubmit, onCancel }: PanelProps) {
  const { title, confirm, onConflict } = action
  const [isMissing, setIsMissing] = useState(false)
  /** What the call had come to when the person last chose or wrote: that text has been read. */
  const [answered, setAnswered] = useState<{ run?: PostRun } | null>(null)
  const isBusy = run?.phase === 'busy'
  const conflict = run?.phase === 'failed' && run.isConflict && onConflict
  const failure = run?.phase === 'failed' && run !== answered?.run ? run.error : null
  const error = isMissing ? 'Begrunnelsen kan ikke være tom.' : failure

  function submit() {
    const why = reasonText(reason)
    const lacksReason = Boolean(confirm?.reasonField) && !why
    setIsMissing(lacksReason)
    if (!lacksReason) onSubmit(why, conflict ? conflict.body : undefined)
  }
  return (
    <CardStep
      title={title}
      note={confirm?.title}
      error={error}
      submit={{
        title: isBusy ? 'Sender …' : conflict ? conflict.title : (confirm?.confirmTitle ?? title),
        kind: conflict ? 'destructive' : kindOf(action),
      }}
      isBusy={isBusy}
      onSubmit={submit}
      onCancel={onCancel}
    >
      {confirm?.reasonField && (
        <ReasonField
          reasons={confirm.reasons ?? []}
          value={reason}
          disabled={isBusy}
          onChange={changed => {
            onReason(changed)
            setIsMissing(false)
            setAnswered({ run })
          }}
        />
      )}
    </CardStep>
  )
}

const kindOf = ({ style }: PostAction) =>
  style === 'danger' ? 'destructive' : style === 'secondary' ? 'secondary' : 'primary'

import { createContext, use, useId, useRef, useState } from 'react'
import { useStore } from 'zustand'
import type { ActionBody, PostAction } from '../../chat-core/cards/actions.ts'
import { runKey, type PostRun } from '../../chat-core/cards/postActions.ts'
import { LiveText, TextField, useFocusKept } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { CardButton, ChoiceChip } from './controls.tsx'
import { CardEyebrow } from './pieces.tsx'
import styles from './PostActionButton.module.css'

/**
 * Names the card around a button, so that a call under way is known again when the card was out of sight. Messages give
 * theirs. Without a name the button forgets when it goes.
 */
export const cardScopeContext = createContext<string | null>(null)

export type PostActionButtonProps = {
  action: PostAction
  /** Gets the text that stands in the button's place. */
  onActed?: (receipt: string) => void
  /** Whom the call is about, unless it is the selected company. */
  company?: string
  grow?: boolean
}

/** Calls the server, after a question and a reason where the card asks for them, and says what came of it. */
export function PostActionButton({ action, onActed, company, grow }: PostActionButtonProps) {
  const { postActions } = useStores()
  const own = useId()
  const key = runKey(use(cardScopeContext) ?? own, action)
  const run = useStore(postActions, state => state.runs[key])
  const [isAsking, setIsAsking] = useState(false)
  const box = useRef<HTMLDivElement>(null)
  useFocusKept(box)

  const submit = (reason: string, extra?: ActionBody) =>
    void postActions.getState().submit(key, action, { company, reason, extra, onDone: onActed })
  const isOpen = run ? run.phase !== 'done' : isAsking
  return (
    <div ref={box} className={isOpen ? styles.open : grow ? styles.grow : undefined} tabIndex={-1}>
      <LiveText hidden text={run?.phase === 'done' ? run.receipt : ''} />
      {run?.phase === 'done' && <p className={styles.done} aria-hidden>✓ {run.receipt}</p>}
      {isOpen && (
        <Panel
          action={action}
          run={run}
          onSubmit={submit}
          onCancel={() => {
            postActions.getState().forget(key)
            setIsAsking(false)
          }}
        />
      )}
      {!run && !isAsking && (
        <CardButton
          title={action.title}
          kind={kindOf(action)}
          onPress={() => (action.confirm ? setIsAsking(true) : submit(''))}
        />
      )}
    </div>
  )
}

type PanelProps = {
  action: PostAction
  run: PostRun | undefined
  onSubmit: (reason: string, extra?: ActionBody) => void
  onCancel: () => void
}

function Panel({ action, run, onSubmit, onCancel }: PanelProps) {
  const { title, confirm, onConflict } = action
  const reasons = confirm?.reasons ?? []
  /** Null: the person writes a reason of their own. */
  const [picked, setPicked] = useState(reasons[0] ?? null)
  const [written, setWritten] = useState('')
  const [isMissing, setIsMissing] = useState(false)
  /** What the call had come to when the person last chose or wrote: that text has been read. */
  const [answered, setAnswered] = useState<{ run?: PostRun } | null>(null)
  const isBusy = run?.phase === 'busy'
  const conflict = run?.phase === 'failed' && run.isConflict && onConflict
  const failure = run?.phase === 'failed' && run !== answered?.run ? run.error : null
  const error = isMissing ? 'Begrunnelsen kan ikke være tom.' : failure

  function submit() {
    const reason = (picked ?? written).trim()
    const lacksReason = Boolean(confirm?.reasonField) && !reason
    setIsMissing(lacksReason)
    if (!lacksReason) onSubmit(reason, conflict ? conflict.body : undefined)
  }
  const answer = (reason: string | null, text = '') => {
    setPicked(reason)
    setWritten(text)
    setIsMissing(false)
    setAnswered({ run })
  }
  return (
    <form
      className={styles.panel}
      aria-label={title}
      onSubmit={event => {
        event.preventDefault()
        submit()
      }}
    >
      <div className={styles.title}>{title}</div>
      {confirm && <p className={styles.question}>{confirm.title}</p>}
      {confirm?.reasonField && (
        <>
          <CardEyebrow text="Begrunnelse — påkrevd" />
          <div className={styles.chips}>
            {reasons.map(reason => (
              <ChoiceChip
                key={reason}
                title={reason}
                selected={picked === reason}
                disabled={isBusy}
                onPress={() => answer(reason)}
              />
            ))}
            <ChoiceChip title="Annet" selected={picked === null} disabled={isBusy} onPress={() => answer(null)} />
          </div>
          {picked === null && (
            <TextField
              aria-label="Begrunnelse"
              placeholder="Skriv begrunnelsen …"
              value={written}
              readOnly={isBusy}
              // Once somebody has chosen to write. A card that only comes into sight takes no focus.
              autoFocus={answered !== null}
              onChange={text => answer(null, text)}
            />
          )}
        </>
      )}
      {error && <p role="alert" className={styles.error}>{error}</p>}
      <div className={styles.buttons}>
        <CardButton
          type="submit"
          title={isBusy ? 'Sender …' : conflict ? conflict.title : (confirm?.confirmTitle ?? title)}
          kind={conflict ? 'destructive' : kindOf(action)}
          disabled={isBusy}
          grow
        />
        <CardButton title="Avbryt" disabled={isBusy} onPress={onCancel} />
      </div>
    </form>
  )
}

const kindOf = ({ style }: PostAction) =>
  style === 'danger' ? 'destructive' : style === 'secondary' ? 'secondary' : 'primary'

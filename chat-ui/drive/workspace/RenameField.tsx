import { useLayoutEffect, useRef, useState } from 'react'
import type { Renaming } from '../../../chat-core/drive/selection.ts'
import { useKeys } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import styles from './rows.module.css'

/** Takes the place of a name while somebody gives a new one. Leaving the field keeps what was written. */
export function RenameField({ row: { kind, id, text: before }, name }: { row: Renaming; name: string }) {
  const { driveSelection, driveWorkspace } = useStores()
  const [text, setText] = useState(before ?? name)
  /** Somebody else may give it another name meanwhile, which must not be taken back unasked. */
  const [begun] = useState(name)
  const stop = () => driveSelection.getState().stopRename()
  const commit = () => {
    // The focus leaves the field once more when it is taken away.
    if (driveSelection.getState().renaming?.id !== id) return
    stop()
    if (text.trim() && text.trim() !== begun) void driveWorkspace.getState().rename({ kind, id, text })
  }
  useKeys({ Escape: stop, Enter: commit })
  const field = useRef<HTMLInputElement>(null)
  useLayoutEffect(() => {
    const row = field.current?.closest('[role=listitem]')
    // Once the field is out of the page, unless the person has gone elsewhere.
    return () => queueMicrotask(() => {
      if (document.activeElement === document.body) row?.querySelector('button')?.focus()
    })
  }, [])
  return (
    <input
      ref={field}
      className={styles.rename}
      aria-label="Nytt navn"
      autoFocus
      autoComplete="off"
      spellCheck={false}
      value={text}
      onChange={event => setText(event.target.value)}
      onFocus={({ target }) => target.setSelectionRange(0, nameLength(target.value))}
      onBlur={commit}
    />
  )
}

/** The ending usually stays. */
function nameLength(name: string): number {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? dot : name.length
}

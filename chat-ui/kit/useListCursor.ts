import { useEffect, useId, useLayoutEffect, useRef, useState, type RefObject } from 'react'

/**
 * Lets somebody who types in a search field choose among the rows under it: arrows move a cursor, and Enter takes its
 * row, or the first one while there is no cursor. Answers the cursor's place, -1 for none.
 */
export function useListCursor<Row>(
  field: RefObject<HTMLInputElement | null>,
  rows: readonly Row[],
  onChoose: (row: Row) => void,
  { needsCursor = false }: {
    /** Enter alone does nothing. */
    needsCursor?: boolean
  } = {},
): number {
  const [cursor, setCursor] = useState(-1)
  const [count, setCount] = useState(rows.length)
  if (count !== rows.length) {
    setCount(rows.length)
    setCursor(-1)
  }

  function press(event: KeyboardEvent) {
    const { key, altKey, ctrlKey, metaKey, isComposing } = event
    if (isComposing || altKey || ctrlKey || metaKey || rows.length === 0) return
    if (key === 'ArrowDown') setCursor(Math.min(cursor + 1, rows.length - 1))
    else if (key === 'ArrowUp') setCursor(Math.max(cursor - 1, 0))
    else if (key === 'Enter' && !(needsCursor && cursor < 0)) onChoose(rows[Math.max(cursor, 0)]!)
    else return
    event.preventDefault()
  }
  const latest = useRef(press)
  // Whoever sees a row can choose it, also on a machine that is busy.
  useLayoutEffect(() => {
    latest.current = press
  })
  useEffect(() => {
    const element = field.current
    const listen = (event: KeyboardEvent) => latest.current(event)
    const startAnew = () => setCursor(-1)
    element?.addEventListener('keydown', listen)
    element?.addEventListener('input', startAnew)
    return () => {
      element?.removeEventListener('keydown', listen)
      element?.removeEventListener('input', startAnew)
    }
  }, [field])
  return cursor
}

/** For the row under the cursor: brings it into view, and names it to people who hear the page. */
export function useCursorRow(isActive: boolean): RefObject<HTMLButtonElement | null> {
  const row = useRowInView(isActive)
  const id = useId()
  useEffect(() => {
    // The cursor moves by the keys of the search field, which keeps the focus.
    const field = document.activeElement
    if (!isActive || !row.current || !field) return
    row.current.setAttribute('id', id)
    field.setAttribute('aria-activedescendant', id)
    return () => field.removeAttribute('aria-activedescendant')
  }, [isActive, id, row])
  return row
}

/** Brings a chosen row into view. */
export function useRowInView(isActive: boolean): RefObject<HTMLButtonElement | null> {
  const row = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (isActive) row.current?.scrollIntoView({ block: 'nearest' })
  }, [isActive])
  return row
}

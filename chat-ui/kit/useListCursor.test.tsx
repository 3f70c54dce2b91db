// @vitest-environment happy-dom
import { act, useRef } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { useCursorRow, useListCursor } from './useListCursor.ts'

// React reads this flag before it takes `act` as meant; without it each update is reported with a
// warning.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

const Row = ({ name, active }: { name: string; active: boolean }) => <button ref={useCursorRow(active)}>{name}</button>

function List({ rows }: { rows: readonly string[] }) {
  const field = useRef<HTMLInputElement>(null)
  const cursor = useListCursor(field, rows, () => {})
  return <><input ref={field} />{rows.map((name, index) => <Row key={name} name={name} active={index === cursor} />)}</>
}

test('the field names the row under the cursor to people who hear the page', async () => {
  await act(() => createRoot(document.body).render(<List rows={['Ola', 'Kari']} />))
  const field = document.querySelector('input')!
  // The focus has to come first, as `useCursorRow` writes the attribute on whatever element has
  // it.
  field.focus()
  const press = (key: string) => act(() => void field.dispatchEvent(new KeyboardEvent('keydown', { key })))
  const named = () => document.getElementById(field.getAttribute('aria-activedescendant') ?? '')?.textContent
  await press('ArrowDown')
  expect(named()).toBe('Ola')
  // The cursor goes from 0 to 1. React runs the cleanup of Ola's effect before Kari's effect, so
  // the old name is gone before the new one is set.
  await press('ArrowDown')
  expect(named()).toBe('Kari')
  // Typing puts the cursor back to -1, and the cleanup of the last row takes the attribute away.
  await act(() => void field.dispatchEvent(new Event('input')))
  expect(field.hasAttribute('aria-activedescendant')).toBe(false)
})

// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useStill } from './useStill.ts'

beforeEach(() => vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true))
afterEach(() => vi.unstubAllGlobals())

test('a list that changes while somebody presses a row waits for the click', async () => {
  const pressed: string[] = []
  const List = ({ rows }: { rows: readonly string[] }) =>
    useStill(rows).map(name => <button key={name} onClick={() => pressed.push(name)}>{name}</button>)
  const box = document.body.appendChild(document.createElement('div'))
  const root = createRoot(box)
  const draw = (...rows: string[]) => act(() => root.render(<List rows={rows} />))
  // The hook listens on the window, so an event sent to the box gets there too.
  const pointer = (type: string) => act(() => void box.dispatchEvent(new Event(type, { bubbles: true })))

  await draw('Ola', 'Kari')
  await pointer('pointerdown')
  // The press is still on, so the hook answers the order it last showed.
  await draw('Kari', 'Ola')
  expect(box.textContent).toBe('OlaKari')
  await act(async () => {
    box.dispatchEvent(new Event('pointerup', { bubbles: true }))
    // Lets microtasks run between release and click, as a browser may. The rows must still stand,
    // since only a timer ends the press.
    await Promise.resolve()
    box.querySelector('button')!.click()
  })
  expect(pressed).toEqual(['Ola'])
  await vi.waitFor(() => expect(box.textContent).toBe('KariOla'))

  // What is dragged away never comes to a click.
  await pointer('pointerdown')
  await draw('Per')
  // A cancel ends the press at once, without the timer, so the next line needs no waiting.
  await pointer('pointercancel')
  expect(box.textContent).toBe('Per')

  // The click leads to another list, which is filled before the press is over.
  void pointer('pointerdown')
  void pointer('pointerup')
  // Nothing is awaited since the press, so its timer can't run before both draws. The new key
  // mounts a fresh list that starts out empty.
  for (const rows of [[], ['Kari']]) act(() => root.render(<List key="other" rows={rows} />))
  await vi.waitFor(() => expect(box.textContent).toBe('Kari'))
  await act(() => root.unmount())
})

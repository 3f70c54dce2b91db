// @vitest-environment happy-dom
import { act } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ErrorBoundary } from '../kit/index.ts'
import { later } from './later.tsx'

let place: HTMLElement
let root: Root
// React's `act` expects this flag to be set. `console.error` is muted because React reports caught
// render errors there.
beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  place = document.createElement('div')
  root = createRoot(place)
})
afterEach(async () => {
  await act(() => root.unmount())
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const code = { Card: ({ name }: { name: string }) => <p>{name}</p> }

test('code that has come once is there in the same moment', async () => {
  const load = vi.fn(async () => code)
  const Card = later(load, 'Card')
  await act(() => root.render(<Card key="1" name="Kari" />))
  expect(place.textContent).toBe('Kari')
  // The new key mounts a fresh instance, and `flushSync` draws it without waiting for a promise.
  // 'Ola' can therefore only be there if the instance starts with the view that the first load
  // stored.
  flushSync(() => root.render(<Card key="2" name="Ola" />))
  expect([place.textContent, load.mock.calls.length]).toEqual(['Ola', 1])
})

test('code that does not come is a crash of its place, and comes when somebody tries again', async () => {
  // Only the first call rejects. Later ones fall back to the implementation that gives `code`, so
  // the try after the click succeeds.
  const load = vi.fn(async () => code).mockRejectedValueOnce(new Error('gone'))
  const Card = later(load, 'Card')
  await act(() => root.render(<ErrorBoundary><Card name="Kari" /></ErrorBoundary>))
  expect(place.textContent).toContain('Noe gikk galt')
  await act(() => place.querySelector('button')!.click())
  expect(place.textContent).toBe('Kari')
})

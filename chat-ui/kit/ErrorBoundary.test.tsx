// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ErrorBoundary } from './ErrorBoundary.tsx'

beforeEach(() => {
  // React expects this flag wherever act is used, and warns without it.
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  // Both React and the boundary log here, the latter because the report throws too. The crashes
  // are intended, so the output is kept quiet.
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('the crash screen reports each crash, outlives a failing report, and tries again, the second time without copies', async () => {
  let broken = true
  const Screen = () => {
    if (broken) throw new Error('no such conversation')
    return <p>Samtalen</p>
  }
  const report = vi.fn(() => {
    throw new Error('the report failed too')
  })
  const place = document.createElement('div')
  const root = createRoot(place)
  const tryAgain = () => act(async () => place.querySelector('button')!.click())
  // Only this mends Screen, so the text at the end shows that the copies were forgotten before the
  // children were drawn again.
  const forgetCopies = vi.fn(async () => void (broken = false))
  await act(() => root.render(<ErrorBoundary onError={report} forgetCopies={forgetCopies}><Screen /></ErrorBoundary>))
  expect(place.textContent).toContain('Noe gikk galt')
  await tryAgain()
  // One report for the first crash and one for the crash after the first new try.
  expect(report).toHaveBeenCalledTimes(2)
  expect(forgetCopies).not.toHaveBeenCalled()
  await tryAgain()
  expect(place.textContent).toBe('Samtalen')
  await act(() => root.unmount())
})

// @vitest-environment happy-dom
import { memo } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, test, vi } from 'vitest'
import { formatDayLabel } from '../chat-core/text/dates.ts'
import { useToday } from './useToday.ts'

afterEach(() => void vi.useRealTimers())

const Row = memo(function Row({ at }: { at: Date }) {
  return <li>{formatDayLabel(at, useToday())}</li>
})

test('rows that stay open overnight tell yesterday what was today, and leave no timer behind', () => {
  vi.useFakeTimers({ now: new Date(2027, 0, 3, 23, 58) })
  const page = document.createElement('ul')
  const root = createRoot(page)
  const at = new Date(2027, 0, 3, 7, 15)
  flushSync(() => root.render([1, 2].map(key => <Row key={key} at={at} />)))
  const [today] = [page.textContent]
  expect(vi.getTimerCount()).toBe(1)
  flushSync(() => vi.advanceTimersByTime(60_000))
  expect(page.textContent).toBe(today)
  flushSync(() => vi.advanceTimersByTime(120_000))
  expect(page.textContent).toBe(formatDayLabel(at).repeat(2))
  expect(page.textContent).not.toBe(today)
  flushSync(() => root.unmount())
  expect(vi.getTimerCount()).toBe(0)
})

// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, test, vi } from 'vitest'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { useRecovery } from './reload.ts'

afterEach(() => void vi.useRealTimers())

test('what could not be fetched is fetched again by itself, and nothing else is', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  // The hook asks only while the app counts as active, so the document has to say that it has the
  // focus.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  vi.useFakeTimers()
  const chat = createChatStore()
  // `isAway` is the server's state, `hasFailed` what the section remembers of its last fetch.
  const server = { isAway: false, hasFailed: false, questions: 0 }
  const Section = () => {
    useRecovery(() => server.hasFailed, async () => {
      server.questions += 1
      server.hasFailed = server.isAway
    })
    return null
  }
  const root = createRoot(document.createElement('div'))
  await act(() => root.render(<StoresProvider stores={{ chat } as Partial<Stores> as Stores}><Section /></StoresProvider>))
  // Counts the questions of this span alone, as a difference, so that earlier ones don't disturb
  // the next expectation.
  const asked = async (seconds: number) => {
    const before = server.questions
    await act(() => vi.advanceTimersByTimeAsync(seconds * 1000))
    return server.questions - before
  }
  expect(await asked(600)).toBe(0)

  // An outage that the chat didn't notice.
  Object.assign(server, { isAway: true, hasFailed: true })
  // The first attempt comes within 15 seconds. As it fails, the hook answers `later`, and the next
  // ten minutes hold six attempts at most.
  expect(await asked(15)).toBe(1)
  expect(await asked(600)).toBeLessThan(7)
  // One that it did.
  await act(() => chat.setState({ offline: true }))
  // While the chat knows that it is offline, the effect returns before it starts asking.
  expect(await asked(600)).toBe(0)
  server.isAway = false
  await act(() => chat.setState({ offline: false }))
  // Coming back online fetches inside the `act` above, so nothing new is counted here and the
  // failure is already gone. The array is evaluated in order, and the last ten minutes stay quiet.
  expect([await asked(0), server.hasFailed, await asked(600)]).toEqual([0, false, 0])
  await act(() => root.unmount())
})

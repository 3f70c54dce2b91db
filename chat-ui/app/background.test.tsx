// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { Headers, Request, Response } from 'undici'
import { afterEach, expect, test, vi } from 'vitest'
import { INGRID } from '../../chat-core/chat/testing/client.ts'
import { withWorkspace } from '../../chat-core/chat/testing/office.ts'
import { memoryKeyStorage } from '../../chat-core/secure/keyFile.ts'
import { createSecureStore } from '../../chat-core/secure/store.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { useSecureKeys } from './background.ts'

const office = withWorkspace()
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('keys of which the server could not be told are told of soon', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  // Those of the page's stand-in send no cookies.
  for (const [name, real] of Object.entries({ Headers, Request, Response })) vi.stubGlobal(name, real)
  const chat = await office.signIn(INGRID)
  const secure = createSecureStore()
  const storage = memoryKeyStorage()
  const Keys = () => {
    useSecureKeys(storage, 'Mac', 'macos')
    return null
  }
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  office.workspace.faults.add({ path: '/keys/devices', method: 'POST', status: 503, times: 1 })
  const root = createRoot(document.createElement('div'))
  const stores = { chat, secure } as Partial<Stores> as Stores
  await act(() => root.render(<StoresProvider stores={stores}><Keys /></StoresProvider>))
  const isTold = () => secure.getState().identity!.publishedAt !== null
  // The log is checked once the first try is over.
  await vi.waitFor(() => expect(secure.getState().logStatus).not.toBe('unknown'))
  expect(isTold()).toBe(false)
  await act(() => vi.advanceTimersByTime(15_000))
  await vi.waitFor(() => expect(isTold()).toBe(true))
  await act(() => root.unmount())
})

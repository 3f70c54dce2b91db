// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { Headers, Request, Response } from 'undici'
import { afterEach, expect, test, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import { INGRID } from '../../chat-core/chat/testing/client.ts'
import { withWorkspace } from '../../chat-core/chat/testing/office.ts'
import { memoryKeyStorage } from '../../chat-core/secure/keyFile.ts'
import { createSecureStore } from '../../chat-core/secure/store.ts'
import { StoresProvider, type Stores } from '../stores.tsx'
import { useNewsPolling, useSecureKeys } from './background.ts'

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

test('news are counted for whoever comes back or leaves them, and not for whoever leaves the window', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  const refresh = vi.fn()
  const stores = {
    chat: createStore(() => ({ adoption: 1, companies: [{ slug: 'solbakken' }] })),
    newsSelection: createStore(() => ({ selection: null, loaded: true, load: async () => {} })),
    feedUnread: createStore(() => ({ refresh, reset() {} })),
  } as object as Stores
  const News = ({ active, reading }: { active: boolean; reading: boolean }) => {
    useNewsPolling(active, reading)
    return null
  }
  const root = createRoot(document.createElement('div'))
  const countsAfter = async (active: boolean, reading: boolean) => {
    refresh.mockClear()
    await act(() => root.render(<StoresProvider stores={stores}><News active={active} reading={reading} /></StoresProvider>))
    return refresh.mock.calls.length > 0
  }
  expect(await countsAfter(true, false)).toBe(true)
  expect(await countsAfter(false, false)).toBe(false)
  expect(await countsAfter(true, false)).toBe(true)
  expect(await countsAfter(true, true)).toBe(false)
  expect(await countsAfter(true, false)).toBe(true)
  await act(() => root.unmount())
})

// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import type { Appearance } from '../../common/records.ts'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { HostProvider, type Host } from '../host.tsx'
import { StoresProvider, type Stores } from '../stores.tsx'
import { AppearanceSettings } from './DeviceSettings.tsx'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test('what is chosen in a menu shows in the rows', async () => {
  const desktop = { appearance: 'system' as Appearance, zoom: 0, delay: 0 }
  const notices = createNoticeStore()
  const stores = { chat: createChatStore({ notices }), notices } as Partial<Stores> as Stores
  let asked = 0
  const host: Host = {
    openLink: async () => {},
    appearance: async (choice?: Appearance) => (desktop.appearance = choice ?? desktop.appearance),
    async shellSettings() {
      asked++
      await new Promise(done => setTimeout(done, desktop.delay))
      return { zoom: desktop.zoom, openAtLogin: null, showInMenuBar: null, screenshotToClipboard: true }
    },
  }
  const page = document.createElement('div')
  const root = createRoot(page)
  await act(async () => root.render(
    <HostProvider host={host}><StoresProvider stores={stores}><AppearanceSettings /></StoresProvider></HostProvider>,
  ))
  const shown = () =>
    [page.querySelector('input:checked')?.getAttribute('aria-label'), page.querySelector('output')?.textContent]
  expect(shown()).toEqual(['Utseende: Følg systemet', '100 %'])
  Object.assign(desktop, { appearance: 'light', zoom: 1 })
  await act(() => new Promise(done => setTimeout(done, 500)))
  expect(shown()).toEqual(['Utseende: Lys', '120 %'])
  await act(async () => page.querySelectorAll('input')[2]!.click())
  expect([desktop.appearance, shown()[0]]).toEqual(['dark', 'Utseende: Mørk'])

  // A busy desktop process takes longer than the page waits between two looks.
  Object.assign(desktop, { zoom: 0, delay: 600 })
  await act(() => new Promise(done => setTimeout(done, 1500)))
  expect(shown()[1]).toBe('100 %')

  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  await act(async () => window.dispatchEvent(new Event('blur')))
  const before = asked
  await act(() => new Promise(done => setTimeout(done, 1200)))
  expect(asked - before).toBeLessThanOrEqual(1)
  await act(async () => root.unmount())
})

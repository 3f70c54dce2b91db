// @vitest-environment happy-dom
import { createRoot } from 'react-dom/client'
import { Headers, Request, Response } from 'undici'
import { afterEach, expect, test, vi } from 'vitest'
import { INGRID } from '../../chat-core/chat/testing/client.ts'
import { withWorkspace } from '../../chat-core/chat/testing/office.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { createNotificationSettingsStore } from '../../chat-core/notifications/settings.ts'
import { createProfile } from '../../chat-core/profile/profile.ts'
import { HostProvider } from '../host.tsx'
import { StoresProvider, type Stores } from '../stores.tsx'
import { NotificationSettingsPanel } from './NotificationSettings.tsx'

/**
 * One workspace serves both devices below, so what the phone saves there can be read by the
 * panel's stores.
 */
const office = withWorkspace()
afterEach(() => vi.unstubAllGlobals())

// Two devices of one person take part: the page draws the stores of the first, while the second
// saves behind its back.
test('a panel that stands open follows the phone when somebody comes back to it', async () => {
  // Those of the page's stand-in send no cookies.
  for (const [name, real] of Object.entries({ Headers, Request, Response })) vi.stubGlobal(name, real)
  const device = async () => {
    const chat = await office.signIn(INGRID)
    return { chat, notificationSettings: createNotificationSettingsStore(chat, { profile: createProfile() }) }
  }
  const stores = { ...await device(), notices: createNoticeStore() } as Partial<Stores> as Stores
  const phone = (await device()).notificationSettings.getState()
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  const page = document.createElement('div')
  const root = createRoot(page)
  root.render(
    <HostProvider host={{ openLink: async () => {} }}>
      <StoresProvider stores={stores}><NotificationSettingsPanel /></StoresProvider>
    </HostProvider>,
  )
  const isAllowed = () => page.querySelector<HTMLInputElement>('[aria-label="Tillat varsler"]:not([disabled])')?.checked
  // The selector passes over a disabled switch, so this gives undefined until the first load is
  // done and only then true.
  await expect.poll(isAllowed).toBe(true)

  // The focus is gone before the phone saves, so the panel still holds the old choice when the
  // window wakes.
  hasFocus.mockReturnValue(false)
  window.dispatchEvent(new Event('blur'))
  await phone.save(prefs => ({ ...prefs, enabled: false }))
  hasFocus.mockReturnValue(true)
  // The answer is held back for 200 ms, and the look after 50 ms falls inside that wait.
  office.workspace.faults.add({ path: '/api/profile', delay: 200, times: 1 })
  window.dispatchEvent(new Event('focus'))
  await new Promise(done => setTimeout(done, 50))
  // True means more than the old value: had the reload disabled the switch, the result would be
  // undefined.
  expect(isAllowed()).toBe(true)
  await expect.poll(isAllowed).toBe(false)
  root.unmount()
})

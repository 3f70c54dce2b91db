import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { CaptureRequest, CaptureStreams } from '../platform.ts'
import { createFakePlatform } from '../testing/fakePlatform.ts'
import type { FakeSession } from '../testing/fakeSessions.ts'
import { installScreenShare, servePicker } from './screenShare.ts'

function install(os: NodeJS.Platform = 'linux') {
  const fake = createFakePlatform({ os })
  const owner = new fake.platform.Window({})
  fake.windows.length = 0
  let dismiss: () => unknown = () => {}
  installScreenShare({
    platform: fake.platform,
    preload: '/preload.cjs',
    parent: () => owner,
    handle: (_channel, handler) => void (dismiss = handler),
    log: () => '',
  })
  const { capture } = fake.platform.session.defaultSession as FakeSession
  const request = {
    frame: { parent: null },
    securityOrigin: 'zelto://app/',
    videoRequested: true,
    audioRequested: true,
    userGesture: true,
  }
  const share = (changes: Partial<CaptureRequest> = {}) =>
    new Promise<CaptureStreams | null>(answer => capture!({ ...request, ...changes }, answer))
  /** Once the picker for a request is open. */
  const opened = (count = 1) => vi.waitFor(() => expect(fake.windows).toHaveLength(count))
  return { ...fake, owner, share, opened, dismiss }
}

test('the person chooses what a page gets, one page at a time', async () => {
  const { ask, share, opened, system } = install()
  const first = share()
  // Comes while the sources are still being listed.
  expect(await share()).toBeNull()
  await opened()
  expect(await share()).toBeNull()
  expect(await ask('zelto:screen-picker:sources')).toMatchObject([
    { id: 'screen:1:0', kind: 'screen', icon: null },
    { id: 'window:2:0', kind: 'window' },
  ])
  expect(await ask('zelto:screen-picker:pick', 'window:2:0')).toBe(true)
  expect(await first).toMatchObject({ video: { id: 'window:2:0' } })
  expect([await ask('zelto:screen-picker:sources'), await ask('zelto:screen-picker:pick', 'screen:1:0')]).toEqual([[], false])

  system.sources = []
  expect(await share()).toBeNull()
})

test('no question comes when its meeting ends while the sources are being listed', async () => {
  const { dismiss, share, windows } = install()
  const answer = share()
  dismiss()
  expect(await answer).toBeNull()
  await new Promise(done => setTimeout(done, 20))
  expect(windows).toHaveLength(0)
})

test.each([
  ['the window is closed', (fake: ReturnType<typeof install>) => fake.windows[0]!.close()],
  ['the window that asked is closed', (fake: ReturnType<typeof install>) => fake.owner.close()],
  ['its meeting is over', (fake: ReturnType<typeof install>) => fake.dismiss()],
  ['the person cancels', (fake: ReturnType<typeof install>) => fake.ask('zelto:screen-picker:cancel')],
  ['the source is gone', (fake: ReturnType<typeof install>) => fake.ask('zelto:screen-picker:pick', 'window:9:0')],
])('nothing is shared when %s, and the next request opens a picker again', async (_when, end) => {
  const fake = install()
  const answer = fake.share()
  await fake.opened()
  void end(fake)
  expect(await answer).toBeNull()
  void fake.share()
  await fake.opened(2)
})

test.each([
  ['opens the settings', 0, ['open x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture']],
  ['leaves it', 1, []],
])('whoever has refused the Mac to share hears of it, and %s', async (_what, button, opened) => {
  const { did, platform, share, system } = install('darwin')
  system.pressedButton = button
  platform.desktopCapturer.getSources = () => Promise.reject(new Error('Failed to get sources.'))
  expect(await share()).toBeNull()
  await vi.waitFor(() => expect(did).toEqual(['say Zelto har ikke tilgang til å dele skjermen.', ...opened]))
})

test('only the app itself may ask, and only Windows gives sound', async () => {
  const { ask, share, opened, windows } = install('win32')
  expect(await share({ securityOrigin: 'https://stage.zelto.localhost/' })).toBeNull()
  expect(await share({ frame: { parent: {} } })).toBeNull()
  expect(await share({ videoRequested: false })).toBeNull()
  expect(windows).toHaveLength(0)
  const answer = share()
  await opened()
  await ask('zelto:screen-picker:pick', 'screen:1:0')
  expect(await answer).toMatchObject({ audio: 'loopback' })
})

test('only the files of the picker are served', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zelto-picker-'))
  mkdirSync(join(folder, 'picker'))
  writeFileSync(join(folder, 'secret'), 'x')
  writeFileSync(join(folder, 'picker', 'index.html'), '<p>')
  const serve = (path: string) => servePicker(join(folder, 'picker'), `/screen-picker/${path}`)
  const page = await serve('')
  expect([await page.text(), page.headers.get('content-type')]).toEqual(['<p>', 'text/html; charset=utf-8'])
  for (const path of ['..%2fsecret', '%00', 'x%5cy', '%', 'none']) {
    expect([path, (await serve(path)).status]).toEqual([path, 404])
  }
  rmSync(folder, { recursive: true })
})

import { expect, test, vi } from 'vitest'
import type { SavedAccount } from '../../common/records.ts'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { createCookieJars } from '../accounts/cookieJars.ts'
import type { CaptureRequest, CaptureStreams } from '../platform.ts'
import { createFakePlatform } from '../testing/fakePlatform.ts'
import type { FakeSession } from '../testing/fakeSessions.ts'
import { moteNavigationAllowed, motePermissionAllowed, moteTarget } from './mote.ts'
import { createMoteWindow } from './moteWindow.ts'

const { stage, dev } = ENVIRONMENTS
const page = `${stage}/s/mote`

test.each([
  [`${page}?code=abcd&client=fjord&svar=lyd`, true],
  [page, true],
  [`${page}#x`, false],
  [`${page}/`, false],
  [`${page}?code=abcd&code=efgh`, false],
  [`${page}?token=1`, false],
  [`${page}?svar=audio`, false],
  [`${page}?code=abc`, false],
  [page.replace('https:', 'http:'), false],
  [page.replace('https://', 'https://kari@'), false],
  [`${dev}/s/mote`, false],
  [undefined, false],
])('the window opens on %s: %s', (raw, opens) => expect(moteTarget(raw, stage) !== null).toBe(opens))

test.each([
  [`${page}?anything`, true],
  [`${stage}/mote/abcd`, true],
  [`${stage}/mote/abcd/room`, false],
  [`${stage}/app-login`, false],
  ['https://example.com/s/mote', false],
])('it may go to %s: %s', (raw, may) => expect(moteNavigationAllowed(raw, stage)).toBe(may))

test.each<[string, string, boolean, string[], boolean]>([
  ['media', page, true, ['audio', 'video'], true],
  ['media', page, true, ['unknown'], false],
  ['media', page, false, ['audio'], false],
  ['media', dev, true, ['audio'], false],
  ['fullscreen', page, true, [], true],
  ['geolocation', page, true, [], false],
])('%s for %s, in its window: %s, as %j: %s', (permission, url, sameWindow, types, may) =>
  expect(motePermissionAllowed(permission, url, stage, sameWindow, types)).toBe(may))

function start() {
  const identity = { actorType: 'staff_user', user: { email: 'kari@fjord.no' } }
  const fake = createFakePlatform({ serve: () => Response.json(identity) })
  const saved = (me: string): SavedAccount => ({ baseUrl: stage, me, company: '', createdAt: '', cookie: '', apiOrigin: '' })
  const world = { account: saved('Kari@fjord.no') as SavedAccount | null, closed: 0 }
  const jars = createCookieJars(fake.platform.session)
  const mote = createMoteWindow({
    platform: fake.platform,
    icon: '',
    jars: () => jars,
    account: () => world.account,
    onClosed: () => void (world.closed += 1),
    openExternal: url => void fake.did.push(`outside ${url}`),
    log: () => '',
  })
  return { ...fake, identity, jars, mote, saved, world }
}

test('a page that wants to stay keeps neither its window nor the app open', async () => {
  const { mote, windows } = start()
  await mote.open(page)
  const event = { preventDefault: vi.fn() }
  windows[0]!.webContents.emit('will-prevent-unload', event)
  expect(event.preventDefault).toHaveBeenCalled()
})

test('one window for one person, whoever asks how often', async () => {
  const { identity, mote, saved, windows, world } = start()
  expect(await Promise.all([mote.open(page), mote.open(`${page}?code=abcd`)])).toEqual([true, true])
  expect(windows).toHaveLength(1)

  identity.user.email = 'ola@fjord.no'
  expect(await mote.open(page)).toBe(false)
  world.account = saved('ola@fjord.no')
  expect(await mote.open(page)).toBe(true)
  expect([windows.length, world.closed]).toEqual([2, 1])

  mote.keepOnlyFor([saved('ola@fjord.no')])
  expect(world.closed).toBe(1)
  mote.keepOnlyFor([saved('kari@fjord.no')])
  expect(world.closed).toBe(2)
})

test('no window for a guest, nor for somebody who signs out meanwhile', async () => {
  const { identity, mote, windows, world } = start()
  identity.actorType = 'guest'
  expect(await mote.open(page)).toBe(false)
  identity.actorType = 'staff_user'
  const opening = mote.open(page)
  await Promise.resolve()
  world.account = null
  expect([await opening, windows.length]).toEqual([false, 0])
})

test('a link opens outside, and the server\'s login ends the window', async () => {
  const { did, mote, windows, world } = start()
  await mote.open(page)
  const go = (url: string) => windows[0]!.webContents.emit('will-redirect', { url, preventDefault() {} })
  go('https://example.com/')
  expect([did.includes('outside https://example.com/'), world.closed]).toEqual([true, 0])
  go(`${stage}/app-login`)
  expect(world.closed).toBe(1)
})

test('the person chooses from a menu what the page may show', async () => {
  const { jars, menus, mote, world } = start()
  await mote.open(page)
  const { capture } = jars.account(world.account!) as FakeSession
  const request: CaptureRequest = {
    frame: { parent: null }, securityOrigin: `${stage}/`, videoRequested: true, audioRequested: false, userGesture: true,
  }
  const share = (changes: Partial<CaptureRequest> = {}) =>
    new Promise<CaptureStreams | null>(answer => capture!({ ...request, ...changes }, answer))
  expect(await share({ userGesture: false })).toBeNull()
  expect(await share({ frame: { parent: {} } })).toBeNull()

  const choose = async (label: string) => {
    await new Promise(done => setTimeout(done))
    menus.context.find(entry => entry.label === label)!.click!()
  }
  const [shared] = await Promise.all([share(), choose('Kilde window:2:0')])
  expect(shared).toMatchObject({ video: { id: 'window:2:0' } })
  expect((await Promise.all([share(), choose('Avbryt skjermdeling')]))[0]).toBeNull()
})

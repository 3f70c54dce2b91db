import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { createFakePlatform } from '../testing/fakePlatform.ts'
import { PageQueue } from '../window/pageQueue.ts'
import { createBadge } from './badge.ts'
import { createNotifications, type NotificationNews } from './notifications.ts'
import { shareLink } from './share.ts'
import { createTrayItem, trayMenu, trayTooltip, unreadTitle } from './tray.ts'
import { createVault } from './vault.ts'
import { createWallScreen } from './wallScreen.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const { stage } = ENVIRONMENTS
const log = () => ''
const data = { server_url: stage, conversation_id: 'direct:1', message_seq: 3 }

function openNotifications(os?: NodeJS.Platform) {
  const fake = createFakePlatform({ os })
  const news = new PageQueue<NotificationNews>()
  const showWindow = vi.fn()
  return {
    ...fake,
    news,
    showWindow,
    center: createNotifications({ platform: fake.platform, news, showWindow, log }),
  }
}

test('a reply that comes while no page listens waits for the next one', async () => {
  const { center, notifications, news, showWindow } = openNotifications()
  const shown = center.show({ id: 'a|1', title: 'Kari', body: 'Hei', sound: 'chime', data })
  const [notification] = notifications
  expect(notification!.options).toEqual({
    id: 'a|1',
    groupId: `${stage}:direct:1`,
    title: 'Kari',
    body: 'Hei',
    // The page plays it.
    silent: true,
    hasReply: true,
    replyPlaceholder: 'Skriv et svar',
    actions: [{ type: 'button', text: 'Merk som lest' }],
  })
  notification!.emit('show')
  expect(await shown).toBe(true)
  notification!.emit('reply', {}, 'Hei selv')
  const page = vi.fn()
  expect([news.attach(page), showWindow.mock.calls.length]).toEqual([1, 1])
  const value = { id: 'a|1', data, action: 'reply', text: 'Hei selv' }
  expect(page).toHaveBeenCalledWith({ event: 'zelto:notification:action', value })
})

test('a late failure of a replaced notification leaves the new one alone', async () => {
  const { center, notifications, did } = openNotifications()
  void center.show({ id: 'a' })
  void center.show({ id: 'a' })
  notifications[0]!.emit('failed', {}, 'too late')
  center.dismiss('a')
  expect(did).toEqual(['notify a', 'close a', 'notify a', 'close a'])
})

test('Windows takes short names alone, and a notification is still replaced, dismissed and answered by its own', async () => {
  const { center, did, news, notifications } = openNotifications('win32')
  const id = `${stage}|kari.nordmann@fjordfrakt.no:0f8fad5b-d9cb-469f-a165-70867728950e`
  const shown = center.show({ id, data })
  void center.show({ id, data })
  notifications[0]!.emit('show')
  expect(await shown).toBe(true)
  notifications[1]!.emit('click')
  const page = vi.fn()
  news.attach(page)
  expect(page).toHaveBeenCalledWith({ event: 'zelto:notification:action', value: { id, data, action: 'open', text: '' } })
  center.dismiss(id)
  const [first, second] = notifications.map(({ options }) => options)
  expect([first!.id, first!.groupId]).toEqual([second!.id, second!.groupId])
  expect(did.filter(what => what.startsWith('close'))).toHaveLength(2)
})

test('a notification that the system neither shows nor refuses counts as not shown', async () => {
  const { center } = openNotifications()
  const shown = center.show({})
  await vi.advanceTimersByTimeAsync(5000)
  expect(await shown).toBe(false)
})

test.each<[unknown, object]>([
  [null, { title: 'Zelto Chat', body: '' }],
  ['text', { title: 'Zelto Chat', body: '' }],
  [{ id: 7, title: 5, body: {}, data: 'x' }, { id: '7', title: '5', body: '[object Object]' }],
  [{ title: 'x'.repeat(300), body: 'y'.repeat(3000) }, { title: 'x'.repeat(200), body: 'y'.repeat(2000) }],
  [{ sound: 'none' }, { silent: true }],
  [{ sound: '../../etc/passwd' }, { silent: false }],
])('what a page wants shown is read whatever it is', (payload, options) => {
  const { center, notifications } = openNotifications()
  void center.show(payload)
  expect(notifications[0]!.options).toMatchObject(options)
  expect(notifications[0]!.options.hasReply).toBeUndefined()
})

test('signing out of an account closes its notifications alone', () => {
  const { center, did } = openNotifications()
  const account = { baseUrl: stage, me: 'Kari@fjord.no' }
  for (const id of [`${stage}|kari@fjord.no:1`, `${stage}|ola@fjord.no:1`]) void center.show({ id })
  center.forget(account as never)
  expect(did.filter(what => what.startsWith('close'))).toEqual([`close ${stage}|kari@fjord.no:1`])
})

test.each<[NodeJS.Platform, unknown, string[]]>([
  ['darwin', 150, ['badge 150', 'dock "150"', 'tray "Zelto Chat · 150 uleste"']],
  ['darwin', -5, ['badge 0', 'dock ""', 'tray "Zelto Chat"']],
  ['win32', 2.7, ['overlay picture "2 uleste meldinger"', 'tray "Zelto Chat · 2 uleste"']],
  ['win32', 'many', ['overlay none ""', 'tray "Zelto Chat"']],
  ['linux', Number.NaN, ['badge 0', 'tray "Zelto Chat"']],
])('on %s the count %s shows as %j', (os, count, shown) => {
  const { platform, did } = createFakePlatform({ os })
  const tray = createTrayItem({ platform, resources: '/', open() {}, hide() {}, log })
  tray.show()
  const window = new platform.Window({})
  did.length = 0
  createBadge({ platform, resources: '/', window: () => window, tray })(count)
  expect(did).toEqual(shown)
})

test('the item counts up to 99 beside its picture, and in full when asked', () => {
  expect([0, -3, 'x', 4.7, 250].map(unreadTitle)).toEqual(['', '', '', '4', '99+'])
  expect([4.7, 250].map(trayTooltip)).toEqual(['Zelto Chat · 4 uleste', 'Zelto Chat · 250 uleste'])
  expect(trayMenu('darwin', log, log).map(entry => entry.label ?? entry.type)).toEqual([
    'Åpne Zelto Chat', 'Skjul fra menylinjen', 'separator', 'Avslutt Zelto Chat',
  ])
})

test.each<[NodeJS.Platform, unknown, boolean]>([
  ['darwin', `${stage}/meldinger?doc=x`, true],
  ['win32', `${stage}/meldinger?doc=x`, false],
  ['darwin', `${stage.replace('https', 'http')}/x`, false],
  ['darwin', 'https://example.com/', false],
  ['darwin', 'https://kari:hemmelig@stage.zelto.localhost/', false],
  ['darwin', 'file:///etc/passwd', false],
  ['darwin', { href: stage }, false],
  ['darwin', undefined, false],
])('on %s, sharing %s: %s', (os, url, shared) => {
  const { platform, did } = createFakePlatform({ os })
  expect([shareLink(platform, url), did.length]).toEqual([shared, Number(shared)])
})

test('the vault opens for the person, and clears only what it has copied itself', async () => {
  const { platform, system } = createFakePlatform({ os: 'darwin' })
  const vault = createVault({ platform, window: () => null, send() {} })
  expect(await vault.unlock()).toBe(true)
  system.isPerson = false
  expect(await vault.unlock()).toBe(false)
  system.hasTouchID = false
  expect([vault.canUnlock(), await vault.unlock()]).toEqual([false, false])

  system.clipboard = 'passord'
  for (const text of ['', null, 'annet']) expect(await vault.clearClipboard(text)).toBe(false)
  expect(system.clipboard).toBe('passord')
  expect([await vault.clearClipboard('passord'), system.clipboard]).toEqual([true, ''])
  system.clipboard = 'en\r\nto'
  expect([await vault.clearClipboard('en\nto'), system.clipboard]).toEqual([true, ''])
})

test('a screen on the wall is freed once when its page goes, for the account that began it', async () => {
  const asked: unknown[] = []
  const accounts = ['ingrid', 'jonas'].map(me => ({ baseUrl: stage, me }))
  const state = { session: { accounts, active: 0 } }
  const jars = {
    account: ({ me }: { me: string }) => ({
      fetch: async (url: string, { body }: RequestInit) => {
        asked.push([me, url, body])
        return new Response()
      },
    }),
  }
  const screen = createWallScreen({ accounts: () => ({ jars, state }) as never, log })
  screen.free()
  screen.follow('butikken')
  state.session.active = 1
  screen.free()
  screen.free()
  expect(asked).toEqual([['ingrid', `${stage}/api/tv/cast/stop`, '{"device_id":"butikken"}']])
  screen.follow('butikken')
  screen.follow(null)
  screen.free()
  expect(asked).toHaveLength(1)
})

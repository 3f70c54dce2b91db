import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { createFakePlatform } from '../testing/fakePlatform.ts'
import { createTrayItem } from '../system/tray.ts'
import { copiesScreenshots, createPreferences, normalizePreferences, readPreferences, showsInMenuBar } from './preferences.ts'
import { createShellSettings } from './shellSettings.ts'
import { chooseSpellCheckerLanguages } from './spellCheck.ts'

const folder = mkdtempSync(join(tmpdir(), 'zelto-settings-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

test.each([
  [{ appearance: 'sepia', zoom: 12, showInMenuBar: 'no', extra: 1 }, { zoom: 8 }],
  [{ zoom: Number.NaN, openAtLogin: 1, screenshotToClipboard: false }, { screenshotToClipboard: false }],
  [{ appearance: 'dark', zoom: -1e9 }, { appearance: 'dark', zoom: -8 }],
  [['dark'], {}],
  ['dark', {}],
  [null, {}],
])('preferences that read %j are %j', (stored, expected) => expect(normalizePreferences(stored)).toEqual(expected))

test('a file that holds no preferences gives the defaults, and a full disk keeps the choice for this run', () => {
  const file = join(folder, 'broken.json')
  writeFileSync(file, '{"zoom":')
  const preferences = readPreferences(file)
  expect([preferences, copiesScreenshots(preferences), showsInMenuBar(preferences, 'darwin')]).toEqual([{}, true, true])

  const log: string[] = []
  const store = createPreferences(join(file, 'preferences.json'), (level, text) => String(log.push(`${level} ${text}`)))
  store.save('zoom', 2)
  expect([store.current.zoom, log.length]).toEqual([2, 1])
})

function open(os: NodeJS.Platform, isPackaged = true) {
  const fake = createFakePlatform({ os, isPackaged })
  const ticks: Record<string, boolean> = {}
  const log = () => ''
  const preferences = createPreferences(join(folder, `${os}.json`), log)
  const tray = createTrayItem({ platform: fake.platform, resources: '/', open() {}, hide() {}, log })
  const settings = createShellSettings({
    platform: fake.platform,
    preferences,
    tray,
    window: () => null,
    tick: (id, checked) => void (ticks[id] = checked),
    log,
  })
  return { ...fake, settings, preferences, tray, ticks }
}

test.each<[NodeJS.Platform, boolean, boolean | null, boolean | null]>([
  ['darwin', true, false, false],
  ['darwin', false, null, false],
  ['win32', true, false, null],
  ['linux', true, null, null],
])('on %s (packaged: %s) the page may choose what the system has', (os, isPackaged, openAtLogin, showInMenuBar) => {
  const { settings } = open(os, isPackaged)
  expect(settings.read()).toMatchObject({ openAtLogin, showInMenuBar })
})

test.each([
  [{ zoom: 8.126 }, 8],
  [{ zoom: -3.333 }, -3.33],
  [{ zoom: '2' }, 0],
  [{ zoom: Number.POSITIVE_INFINITY }, 0],
  [null, 0],
  ['zoom', 0],
  [[1], 0],
])('a page that asks for %j gets the zoom %s', (patch, zoom) => {
  rmSync(join(folder, 'linux.json'), { force: true })
  expect(open('linux').settings.apply(patch).zoom).toBe(zoom)
})

test('the menu and the page show what the system says, not what was asked for', () => {
  const { settings, preferences, system, ticks, platform } = open('darwin')
  expect(settings.apply({ openAtLogin: true }).openAtLogin).toBe(false)
  system.opensAtLogin = true
  expect(settings.apply({ openAtLogin: true, showInMenuBar: true })).toMatchObject({ openAtLogin: true, showInMenuBar: true })
  expect(settings.apply({ showInMenuBar: false }).showInMenuBar).toBe(false)
  expect(settings.setAppearance('purple')).toBe('system')
  expect([ticks, platform.nativeTheme.themeSource]).toEqual([
    { login: true, menubar: false, 'appearance-system': true },
    'system',
  ])
  expect(preferences.current).toEqual({ openAtLogin: true, showInMenuBar: false, appearance: 'system' })
})

test.each<[unknown, NodeJS.Platform, string[]]>([
  [['en-GB', 'nb', 'de'], 'linux', ['nb', 'en-GB']],
  [['de'], 'win32', []],
  [['nb'], 'darwin', []],
  [undefined, 'linux', []],
])('of %j, %s checks spelling in %j', (available, os, languages) =>
  expect(chooseSpellCheckerLanguages(available, os)).toEqual(languages))

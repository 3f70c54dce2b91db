import { expect, test, vi } from 'vitest'
import type { ContextMenuParams, MenuEntry } from '../platform.ts'
import { createFakePlatform } from '../testing/fakePlatform.ts'
import { createAppMenu } from './appMenu.ts'
import { editContextMenu } from './contextMenu.ts'

const labels = (entries: MenuEntry[] = []) => entries.map(({ label, role, type }) => label ?? role ?? type)

function install(os: NodeJS.Platform, takenKeys: string[] = [], drive = {}) {
  const fake = createFakePlatform({ os })
  fake.system.takenKeys = takenKeys
  const { did } = fake
  const send = vi.fn((_channel: string, word: string) => void did.push(word))
  const capture = vi.fn(async () => ({ ok: false, reason: 'permission' }))
  const log: string[] = []
  createAppMenu({
    platform: fake.platform,
    chat: { send, show() {}, window: () => new fake.platform.Window({}) },
    controllers: { drive, linkedFolder: {}, updates: {}, screenshots: { capture } },
    settings: { hasLoginItem: true, opensAtLogin: () => true },
    preferences: { current: { appearance: 'dark' } },
    tray: { shown: () => true },
    support: {},
    log: (_level: string, text: string) => String(log.push(text)),
  } as never).install()
  const [app, ...rest] = fake.menus.application
  return { app: app!.submenu!, rest, talk: rest.find(({ label }) => label === 'Samtale')!.submenu!, send, did, log }
}

test.each<[NodeJS.Platform, string[]]>([
  ['linux', ['Utseende', 'separator', 'Avslutt']],
  ['win32', ['Start ved innlogging', 'Utseende', 'separator', 'Avslutt']],
  ['darwin', [
    'Om Zelto Chat', 'separator', 'Start ved innlogging', 'Vis i menylinjen', 'Utseende', 'separator', 'Tjenester',
    'separator', 'Skjul Zelto Chat', 'Skjul andre', 'Vis alle', 'separator', 'Avslutt Zelto Chat',
  ]],
])('the app menu on %s has %j', (os, expected) => {
  const { app, rest } = install(os)
  expect(labels(app)).toEqual(expected)
  expect(labels(rest)).toEqual(['Oppdateringer', 'Rediger', 'Samtale', 'Zelto Drive', 'Vis', 'Vindu', 'Hjelp'])
  expect(app.find(({ id }) => id === 'appearance')!.submenu!.find(({ checked }) => checked)!.label).toBe('Mørk')
})

test('a screenshot key that another program has works in the app at least', async () => {
  const { talk, log, send } = install('darwin', ['Control+Command+Shift+2'])
  expect(talk.filter(({ label }) => label?.startsWith('Skjermbilde')).map(entry => entry.registerAccelerator)).toEqual([
    false,
    true,
  ])
  expect(log).toEqual(['screenshot: Control+Command+Shift+2 is taken; the menu keeps it instead'])
  talk.find(({ label }) => label === 'Skjermbilde til utklippstavlen')!.click!()
  await vi.waitFor(() => expect(send).toHaveBeenCalledWith('zelto:command', 'screenshot-problem:permission'))
})

test('the page counts as used when it hears that a file is wanted', async () => {
  const { rest, did } = install('darwin')
  const { submenu } = rest.find(({ label }) => label === 'Zelto Drive')!
  submenu!.find(({ label }) => label === 'Last opp fil…')!.click!()
  await vi.waitFor(() => expect(did.slice(-2)).toEqual(['run 0 true', 'drive:upload']))
})

test('Finder stands in the menu only where it has the Drive', () => {
  const items = (drive: object) => {
    const { rest } = install('darwin', [], drive)
    return labels(rest.find(({ label }) => label === 'Zelto Drive')!.submenu).slice(4)
  }
  expect([items({}), items({ reveal() {} })]).toEqual([
    ['separator', 'Koblede mapper…'],
    ['separator', 'Vis i Finder', 'Koblede mapper…'],
  ])
})

const nothing: ContextMenuParams = {
  linkURL: '',
  misspelledWord: '',
  selectionText: ' ',
  dictionarySuggestions: [],
  isEditable: false,
  editFlags: { canCut: false, canCopy: false, canPaste: true },
}

test.each<[string, Partial<ContextMenuParams>, string[]]>([
  ['plain text', {}, []],
  ['marked text', { selectionText: 'a' }, ['Kopier']],
  ['a link', { linkURL: 'https://example.com' }, ['Kopier lenke']],
  ['an empty field', { isEditable: true }, ['Klipp ut', 'Kopier', 'Lim inn', 'separator', 'Marker alt']],
  [
    'a misspelled word',
    { misspelledWord: 'hallå', dictionarySuggestions: ['1', '2', '3', '4', '5', '6'], selectionText: 'a' },
    ['1', '2', '3', '4', '5', 'Legg til i ordboken', 'separator', 'Kopier'],
  ],
])('a right-click on %s offers %j', (_place, params, expected) => {
  expect(labels(editContextMenu({ ...nothing, ...params }, {} as never, {} as never))).toEqual(expected)
})

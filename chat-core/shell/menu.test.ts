/*
 * Follows menus from the server's raw data to tabs and groups, and asks when a section may stay
 * open. Raw menus pass through readMenu, which drops or replaces what it can't use, and then
 * navigationOf; the built-in menu goes straight to the latter.
 */
import { expect, test } from 'vitest'
import { builtInMenu, canStay, navigationOf, readMenu, type Capabilities, type TabKey } from './menu.ts'

const navigate = (menu: unknown, capabilities: Capabilities = {}, hasPortal = true) =>
  navigationOf(readMenu(menu), capabilities, hasPortal)

test('a place in both lists has its short name from the tabs and its long one from the drawer', () => {
  const { tabs, sections } = navigate({
    tabs: [
      { key: 'n', label: 'Nytt', native: 'news', order: 20 },
      { key: 's', label: 'Lager', screen: 'stock', badge: 'news_unread' },
      { key: 'a', label: 'Assistent', native: 'nuvra', order: 20 },
    ],
    drawer: [
      { key: 'n', label: 'Nyheter fra firmaet', native: 'news', section: 'drawer' },
      { key: 'r', label: 'Ruter', screen: 'routes', section: 'Kjøring' },
    ],
  })
  // Lager has no order and counts as 0, so it precedes the two with 20, which keep their order in
  // the list. The portal is appended after sorting, whatever its own 55.
  expect(tabs.map(({ tab }) => tab)).toEqual(['screen:stock', 'news', 'nuvra', 'marivent'])
  expect(sections.map(({ title, items }) => [title, ...items.map(({ short, label }) => `${short}/${label}`)])).toEqual([
    ['Arbeid', 'Nytt/Nyheter fra firmaet'],
    ['Verktøy', 'Assistent/Assistent', 'Marivent/Marivent'],
    ['Sider', 'Lager/Lager'],
    ['Kjøring', 'Ruter/Ruter'],
  ])
})

// With no capability on, the built-in tabs lose meet and admin. An unknown native drops its entry
// even with a screen beside it, and 'constructor' finds an inherited function, which is not true.
test.each([
  ['no menu at all', undefined, ['chats', 'news', 'inbox', 'nuvra']],
  ['tabs that are no list', { tabs: {}, drawer: [] }, ['chats', 'news', 'inbox', 'nuvra']],
  ['a section that we don\'t know', { tabs: [{ key: 'x', label: 'X', native: 'slack', screen: 'x' }] }, []],
  ['entries without name or place', { tabs: [null, 7, { key: 'x', native: 'news' }, { key: 'x', label: 'X' }] }, []],
  ['a capability that isn\'t on', { tabs: [{ key: 'x', label: 'X', native: 'news', requiresCapability: 'pay' }] }, []],
  [
    'a capability with the name of something else',
    { tabs: [{ key: 'x', label: 'X', native: 'news', requiresCapability: 'constructor' }] },
    [],
  ],
  [
    'the same place twice, in an order that is none',
    { tabs: [{ key: 'a', label: 'A', native: 'news', order: 'first' }, { key: 'b', label: 'B', native: 'news' }] },
    ['news'],
  ],
])('reads a menu with %s', (_, menu, tabs) => {
  expect(navigate(menu, {}, false).tabs.map(({ tab }) => tab)).toEqual(tabs)
})

test('what a company may use stands in the built-in drawer', () => {
  const on = { drive: true, vouchers: true, documents: false, vault: null }
  const { sections } = navigationOf(builtInMenu, on, false)
  // Filer and Artifacts both hang on drive; false, null and a missing answer all hide an entry.
  expect(sections.flatMap(({ items }) => items.map(({ label }) => label))).toEqual([
    'Zuriruruz', 'Arbeid', 'Filer', 'Artifacts', 'Bilag', 'Nuvra',
  ])
})

// For drive only a false ends the stay. Calendar needs nothing here, while meet lasts just as long
// as its menu entry.
test.each<[TabKey, Capabilities, boolean]>([
  ['drive', {}, true],
  ['drive', { drive: false }, false],
  ['calendar', { calendar: false }, true],
  ['screen:stock', {}, true],
  ['news', {}, true],
  ['meet', {}, false],
  ['vault', { vault: true }, true],
])('in %s with %o somebody can stay: %s', (tab, capabilities, stays) => {
  expect(canStay(tab, navigationOf(builtInMenu, capabilities, true), capabilities)).toBe(stays)
})

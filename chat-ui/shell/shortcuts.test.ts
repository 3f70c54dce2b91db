/*
 * Checks the shortcut table from both ends: key presses that must or must not find a shortcut, and
 * the help text made from the same entries. `press` turns a written combination into the few event
 * fields that the matcher reads, so no DOM is needed.
 */
import { expect, test } from 'vitest'
import { shortcutFromEvent, shortcutHelpRows } from './shortcuts.ts'

/**
 * Plain objects will do as targets, since the matcher looks only at the tag name, the value and
 * whether the content is editable.
 */
const composer = (value = '') => ({ tagName: 'TEXTAREA', value })
const search = (value = '') => ({ tagName: 'INPUT', value })

/** `Cmd+Shift+k` as the event that the keyboard sends. */
function press(keys: string, target: object | null = null) {
  // Reversing puts the key first: `Cmd+Shift+k` becomes `k`, `Shift`, `Cmd`.
  const [key, ...modifiers] = keys.split('+').reverse() as [string, ...string[]]
  const has = (name: string) => modifiers.includes(name)
  const event = { key, metaKey: has('Cmd'), ctrlKey: has('Ctrl'), altKey: has('Alt'), shiftKey: has('Shift') }
  return shortcutFromEvent({ ...event, target: target as EventTarget | null })
}

// Each row holds the press, the focused element and the expected id, undefined where nothing may
// match. `Cmd+ArrowUp` counts in an empty composer but not in one with text, and `Cmd+Shift+3`
// fails because the digits refuse Shift.
test.each([
  ['Alt+ArrowUp', composer('Hei'), 'previous-conversation'],
  ['Cmd+ArrowUp', composer('Hei'), undefined],
  ['Cmd+ArrowUp', composer(), 'previous-conversation'],
  ['Ctrl+ArrowDown', null, 'next-conversation'],
  ['Ctrl+Tab', null, 'cycle-next'],
  ['Ctrl+Shift+Tab', composer('Hei'), 'cycle-previous'],
  ['Cmd+Ctrl+Tab', null, undefined],
  ['Cmd+0', null, undefined],
  ['Cmd+Shift+3', null, undefined],
  // Shift and 7 make the slash of a Norwegian keyboard.
  ['Cmd+Shift+/', composer('Hei'), 'shortcuts-help'],
  ['Shift+?', null, 'shortcuts-help'],
  ['Shift+?', composer(), undefined],
  ['Cmd+K', null, 'search'],
  ['Cmd+Shift+K', null, undefined],
  ['ArrowUp', composer(), 'edit-last'],
  ['ArrowUp', composer('Hei'), undefined],
  ['ArrowUp', search(), undefined],
  ['Ctrl+Alt+Escape', search('Hei'), 'close-top'],
  ['Cmd+,', null, 'settings'],
  ['Alt+Enter', composer(), undefined],
])('%s in %o is %s', (keys, target, id) => expect(press(keys, target)?.id).toBe(id))

test('a digit opens the conversation in its place', () => {
  // `n` is a number, not the string that the event carries.
  expect(press('Cmd+7', composer('Hei'))).toEqual({ id: 'open-nth', owner: 'list', n: 7 })
})

test('the help names the keys as they stand on the keyboard', () => {
  // Flattens the groups to one object from id to keys; a shortcut with two combinations has them
  // joined by a space.
  const keysOf = (mac: boolean) =>
    Object.fromEntries(shortcutHelpRows(mac).flatMap(({ rows }) => rows.map(({ id, keys }) => [id, keys.join(' ')])))
  expect(keysOf(true)).toMatchObject({
    'shortcuts-help': '⌘/ ?', 'cycle-previous': '⌃⇧Tab', 'open-nth': '⌘1–9', 'drive-preview': 'Space',
  })
  expect(keysOf(false)).toMatchObject({
    'shortcuts-help': 'Ctrl+/ ?', 'cycle-previous': 'Ctrl+Shift+Tab', 'previous-conversation': 'Alt+↑ Ctrl+↑',
  })
})

/*
 * Pins the colour index of three texts, and in both themes keeps accentText equal to onAccent and
 * different from accText.
 */
import { expect, test } from 'vitest'
import { darkTheme, hashNameToIndex, lightTheme } from './theme.ts'

test('people keep their colours', () => {
  expect(['abc', 'a', ''].map(text => hashNameToIndex(text, 6))).toEqual([0, 1, 0])
})

test.each([lightTheme, darkTheme])('text on the accent is not accent-coloured text ($scheme)', theme => {
  expect(theme.accentText).toBe(theme.onAccent)
  expect(theme.accentText).not.toBe(theme.accText)
})

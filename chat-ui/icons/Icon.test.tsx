import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { hasGlyph, Icon, iconComponents, iconGlyphs, IconProvider, iconShapes } from './index.ts'

test('every name has a drawing', () => {
  expect(Object.keys(iconShapes).sort()).toEqual(Object.keys(iconGlyphs).sort())
})

test.each([
  ['a provided drawing first', 'nuvra', iconComponents, /^<svg/],
  ['then a drawing made of boxes', 'nuvra', {}, /^<span.*rotate\(135deg\)/],
  ['then a glyph', 'label', {}, /🏷/],
  ['and for an unknown name an empty place', 'unheard-of', {}, /min-width:20px[^>]*><\/span>$/],
])('shows %s', (_, name, icons, expected) => {
  expect(renderToStaticMarkup(<IconProvider icons={icons}><Icon name={name} /></IconProvider>)).toMatch(expected)
})

test.each([['chevron-right', true], ['📎', false], ['toString', false]])('%s names an icon: %s', (text, expected) => {
  expect(hasGlyph(text)).toBe(expected)
})

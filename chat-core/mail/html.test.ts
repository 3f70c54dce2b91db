/*
 * Checks the helpers for mail HTML with tables of input and expected result: what counts as remote
 * content, where the head goes, and which links are let through.
 */
import { expect, test } from 'vitest'
import { hasRemoteMailContent, safeMailHref, wrapMailHtml } from './html.ts'

// The last row guards the speed: a pattern that tried every way to split 200,000 blanks would
// stall here.
test.each([
  ['<img src="//x.no/a">', true],
  ['<td BACKGROUND = \'http://x.no\'>', true],
  ['<p style="background: url( https://x.no/a)">', true],
  ['<a href="https://x.no">source</a>', false],
  [`src${' '.repeat(200_000)}x`, false],
])('%#: whether it would load something', (html, expected) => expect(hasRemoteMailContent(html)).toBe(expected))

test.each([
  [' ', ''],
  ['<HTML lang="no"><HEAD ><title>x', '<HTML lang="no"><HEAD >+<title>x'],
  ['<!doctype html><html><body>x', '<!doctype html><html><head>+</head><body>x'],
  ['<header>x</header>', expect.stringMatching(/^<!doctype html><html><head><meta charset="utf-8">.*\+<\/head><body><header>x/)],
])('%s becomes a page', (html, page) => expect(wrapMailHtml(html, '+')).toEqual(page))

// The URL parser drops the line break inside "java\nscript:", so the scheme is refused like any
// other that isn't listed.
test.each([
  ['//x.no/a b', 'https://x.no/a%20b'],
  [' MAILTO:kari@x.no', 'mailto:kari@x.no'],
  ['tel:+4712345678', 'tel:+4712345678'],
  ['java\nscript:alert(1)', null],
  ['data:text/html,x', null],
  ['#ned', null],
  ['/env/stage/api', null],
  ['', null],
])('%j leads to %s', (href, address) => expect(safeMailHref(href)).toBe(address))

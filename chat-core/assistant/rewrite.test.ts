import { expect, test } from 'vitest'
import { canRewrite, cleanRewriteAnswer } from './rewrite.ts'

test.each([[11, false], [12, true], [4000, true], [4001, false]])('%i letters and some blanks: %s', (letters, can) => {
  expect(canRewrite(`  ${'å'.repeat(letters)}\n `)).toBe(can)
})

test.each([
  [' Hei! ', 'Hei!'],
  ['```text\nHei!\n```', 'Hei!'],
  ['```\n«Hei!»```', 'Hei!'],
  ['"Hei!"', 'Hei!'],
  ['«Hei»', 'Hei'],
  ['"', '"'],
  ['«Ja» eller «nei»', '«Ja» eller «nei»'],
  ['```\na\n```\nog\n```\nb\n```', '```\na\n```\nog\n```\nb\n```'],
])('the answer %j holds %j', (answer, text) => {
  expect(cleanRewriteAnswer(answer)).toBe(text)
})

test('a draft that is code or a quotation stays one', () => {
  expect(cleanRewriteAnswer('```js\na = 1\n```', '```js\na=1\n```')).toBe('```js\na = 1\n```')
  expect(cleanRewriteAnswer('«Vi ses!»', '«vi ses»')).toBe('«Vi ses!»')
})

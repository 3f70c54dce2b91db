import { expect, test } from 'vitest'
import { readOn } from './pages.ts'

const rows = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => `${from + index}`)

test.each([
  ['as it was', rows(0, 30), rows(10, 20)],
  ['six have gone', rows(6, 30), rows(10, 16)],
  ['more than a page has gone', [...rows(0, 1), ...rows(9, 12)], ['10', '11']],
  ['all have gone, and the rest is shorter than the list', rows(10, 13), rows(10, 13)],
  ['the last one has gone', [...rows(0, 9), ...rows(10, 12)], ['10', '11']],
  ['nothing follows', rows(0, 10), []],
  ['three are new', [...rows(97, 100), ...rows(0, 30)], rows(10, 11)],
  ['a page is new', [...rows(92, 100), ...rows(0, 14)], rows(10, 14)],
  ['as many are new as were listed', [...rows(80, 90), ...rows(0, 14)], rows(80, 90)],
])('no row is left out when %s', async (_, there, missing) => {
  const listed = rows(0, 10)
  const size = 5
  const seen = [...listed]
  for (let hasMore = true, turn = 0; hasMore && turn < 20; turn += 1) {
    const page = await readOn(seen, {
      idOf: row => row,
      size,
      ask: async offset => ({ rows: there.slice(offset, offset + size), hasMore: there.length > offset + size }),
    })
    seen.push(...page.rows.filter(row => !seen.includes(row)))
    hasMore = page.hasMore
  }
  expect(seen.slice(10, 10 + missing.length)).toEqual(missing)
  expect(there.filter(row => !seen.includes(row) && Number(row) < 80)).toEqual([])
})

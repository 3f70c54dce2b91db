import { expect, test } from 'vitest'
import type { AssistantEvent, AssistantMessage } from '../api/assistant.ts'
import { hasAnswerAttachments } from './attachments.ts'
import { chartSpecToPoints } from './charts.ts'
import {
  chartBlockToSpec, sanitizeCell, sanitizeChartSpec, sanitizeOperation, sanitizeScreen, sanitizeUiBlock,
} from './content.ts'
import { formatCellValue, formatNumber } from './figures.ts'
import { isForeignUrl, safeAnswerUrl, urlHost } from './links.ts'
import { applyAssistantEvent, conversationTitleFrom } from './messages.ts'

const answer: AssistantMessage = { id: 'a', role: 'assistant', text: '' }
const fold = (...events: AssistantEvent[]) => events.reduce(applyAssistantEvent, answer)
const id = '0123456789abcdef'.repeat(2)
const operation = (more: object) =>
  ({ event: 'operation', operation: { id, operation: 'Skriv', method: 'post', path: '/api/x', ...more } })

test.each<[string, AssistantEvent[], Partial<AssistantMessage>]>([
  ['begins anew', [
    { event: 'token', text: 'nei' }, { event: 'token_reset' }, { event: 'token', text: 'ja' }, { event: 'token' },
  ], { text: 'ja' }],
  ['tells what it does', [
    { event: 'thought', label: '' }, { event: 'thought', text: 'regner' }, { event: 'thought' }, { event: 'tool', tool: 'salg' },
    { event: 'tool', tool: 'salg', status: 'done' }, { event: 'foo' }, { event: 'ping' },
  ], { activity: ['', 'regner', 'tenker', 'verktøy: salg', 'sendte foo'] }],
  ['keeps pictures that are some', [
    { event: 'image', data: ' AAAA\n', mime: 'text/html' }, { event: 'image', data: 'AA\nAA' },
    { event: 'image', data: 'A'.repeat(2_800_001) },
  ], { images: ['data:image/png;base64,AAAA'] }],
  ['proposes one change', [
    { event: 'proposal', proposal: { table: 'A' }, diff: [{ field: 'x' }] },
    { event: 'proposal', proposal: { table: 'B' } }, { event: 'proposal', proposal: [] },
  ], { text: 'Foreslått endring', proposal: { table: 'B' }, diff: [] }],
  ['keeps the last of the same operation', [
    operation({}), operation({ reason: 'Haster' }), operation({ id: id.toUpperCase() }), operation({ path: 'api/x' }),
  ], { operations: [{ id, operation: 'Skriv', method: 'POST', path: '/api/x', cli: '', reason: 'Haster' }] }],
])('an answer that %s', (_, events, expected) => {
  expect(fold(...events)).toMatchObject(expected)
  expect(answer).toEqual({ id: 'a', role: 'assistant', text: '' })
})

test.each([
  ['12,34', '12,3'], [1_234_567.8, '1 234 568'], [-1234.4, '−1 234'], [99.96, '100'], [-0.04, '0'], ['tolv', 'tolv'],
])('the number %j is written %j', (value, text) => expect(formatCellValue(value, 'number').replaceAll('\u202f', ' ')).toBe(text))

test('figures have units, and cells may hold anything', () => {
  expect(formatNumber(-0.5, 'nok')).toBe('−0,5 kr')
  expect(formatNumber(8, 'percent')).toBe('8 %')
  expect([true, null, 'x'].map(cell => formatCellValue(cell, 'money'))).toEqual(['ja', '', 'x'])
  expect([{ a: 1 }, undefined, Infinity, 'a'.repeat(600)].map(sanitizeCell)).toEqual(['{"a":1}', null, null, 'a'.repeat(500)])
})

const chart = (type: string, ...series: unknown[][]) =>
  sanitizeChartSpec({ type, x: series[0]!.map((_, index) => `${index}`), series: series.map(data => ({ label: 'Salg', data })) })

test.each<[string, unknown[][], object]>([
  ['bar', [Array.from({ length: 20 }, (_, index) => index)], { form: 'bars', caption: 'Salg · de første 14 av 20' }],
  ['line', [[1, '2,5', null, -1], [1]], {
    form: 'line',
    caption: 'Salg · 1 serie til i tabellen',
    points: [{ value: 1 }, { value: 2.5, emphasis: true, valueLabel: '2,5' }],
  }],
  ['pie', [[2, 10, 0, 4, 8, 6], [1], [1]], {
    form: 'split',
    caption: 'Salg · 2 serier til i tabellen',
    points: [{ value: 10 }, { value: 8 }, { value: 6 }, { label: 'Andre', value: 6 }],
  }],
  ['donut', [[1, 2, 3, 4]], { points: [{}, {}, {}, { label: '0', value: 1 }] }],
])('a chart of type %s', (type, series, expected) => {
  expect(chartSpecToPoints(chart(type, ...series)!)).toMatchObject(expected)
})

test('what makes no chart, no table and no page is left out', () => {
  expect([chart('bar', ['x', null]), chart('radar', [1]), sanitizeChartSpec({ type: 'bar', x: [], series: [] })])
    .toEqual([null, null, null])
  expect(sanitizeUiBlock({ type: 'table', columns: [{ label: 'Uten nøkkel' }] })).toBeNull()
  expect([null, [], { body: [{}] }, { body: 'x' }].map(sanitizeScreen)).toEqual([null, null, null, null])
  expect(sanitizeOperation({ id })).toBeNull()
})

test('a table is cut to what can be read, and a column may have any name', () => {
  const rows = JSON.parse(`[${Array.from({ length: 250 }, (_, index) => `{"__proto__":${index},"b":1}`).join()}]`) as unknown
  const table = sanitizeUiBlock({ type: 'table', columns: [{ key: '__proto__' }, { key: 'toString' }], rows, total: 250.9 })
  if (table?.type !== 'table') throw new Error('No table')
  expect(table.total).toBe(250)
  expect(table.rows).toHaveLength(200)
  expect(Object.entries(table.rows[7]!)).toEqual([['__proto__', 7], ['toString', null]])
  const block = sanitizeUiBlock({ type: 'chart', kind: 'bar', xKey: 'b', series: ['__proto__'], rows })
  expect(block?.type === 'chart' && chartBlockToSpec(block)?.series[0]?.data.slice(0, 3)).toEqual([0, 1, 2])
})

test.each([
  ['/meldinger', false], ['https://zelto.example/x', true], ['HTTP://x', true], ['//host', null], ['/\\host', null],
  ['javascript:alert(1)', null], ['https://a b', null], ['https://', null],
])('the link %s', (url, foreign) => {
  const safe = safeAnswerUrl(url)
  expect(safe === undefined ? null : isForeignUrl(safe, 'https://stage.zelto.localhost')).toBe(foreign)
})

test('a link says where it really leads', () => expect(urlHost('https://zelto.no@vond.example:81/x')).toBe('vond.example:81'))

test('a conversation is named by the first line of its first question', () => {
  expect(conversationTitleFrom(` ${'a'.repeat(48)}\nmer`)).toBe('a'.repeat(48))
  expect(conversationTitleFrom('a'.repeat(60))).toBe(`${'a'.repeat(47)}…`)
  expect(conversationTitleFrom('  ')).toBe('Ny samtale')
})

test('an answer has cards when one of them can be drawn', () => {
  expect(hasAnswerAttachments({ charts: [{}], blocks: [{ type: 'x' }], images: ['javascript:'] })).toBe(false)
  expect(hasAnswerAttachments({ proposal: {}, cancelled: true })).toBe(false)
  expect(hasAnswerAttachments({ proposal: {} })).toBe(true)
  expect(hasAnswerAttachments({ charts: 'x' as never, research: { url: '/x' } })).toBe(true)
})

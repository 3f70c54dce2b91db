import { afterEach, expect, test, vi } from 'vitest'
import { nodeTitle, orderBySlot, readDataPath, readNodes, readServerScreen, rowsAtPath, webAddress } from './nodes.ts'
import { readJson } from '../values.ts'
import { chartPoints, formatValue } from './values.ts'

test.each<[string, unknown, string?, number?]>([
  ['12\u00a0345,5', 12345.5],
  ['12\u00a0345', 12345],
  ['12,5\u00a0%', 0.125, 'pct'],
  ['42\u00a0%', 42, 'percent'],
  ['3,00', 3, 'int', 2],
  ['99,5\u00a0kr', 99.5, 'nok'],
  ['12', '12', 'nok'],
  ['–', '', 'int'],
  ['–', null],
  ['5.3.2025', '2025-03-05', 'date'],
  ['05.03.2025, 14:30', '2025-03-05T14:30', 'datetime'],
  // The engine would read a date in each of these.
  ['Ovn 3', 'Ovn 3', 'date'],
  ['12', '12', 'date'],
  ['5.3.2025', '5.3.2025', 'datetime'],
  ['2025-02-30', '2025-02-30', 'date'],
  ['{"a":1}', { a: 1 }],
])('%s is written for %o', (expected, value, format, decimals) => {
  expect(formatValue(value, format, decimals)).toBe(expected)
})

afterEach(() => vi.unstubAllEnvs())
test.each(['America/Anchorage', 'Europe/Oslo', 'Pacific/Kiritimati'])('a date keeps its day in %s', zone => {
  vi.stubEnv('TZ', zone)
  expect(formatValue('2025-03-05', 'date')).toBe('5.3.2025')
  expect(formatValue('2025-03-05', 'datetime')).toMatch(/^05\.03\.2025/)
})

test('values are found along keys and list positions', () => {
  const data = { uke: { brød: 5, rader: [{ navn: 'Loff' }, 3, null, [1]] } }
  expect(readDataPath(data, 'uke.brød')).toBe(5)
  expect(readDataPath(data, 'uke.rader.0.navn')).toBe('Loff')
  expect([readDataPath(data, 'uke.brød.x'), readDataPath(data, ''), readDataPath(data, 'constructor')]).toEqual(Array(3).fill(undefined))
  expect(rowsAtPath(data, 'uke.rader')).toEqual([{ navn: 'Loff' }])
  expect(rowsAtPath(data, 7)).toEqual([])
})

const node = (props: object, rest: object = {}) => readNodes([{ type: 'x', props, ...rest }])[0]!

test('a chart shows the last points, and leaves out what is no figure', () => {
  const values = [1, 2, -3, null, '', '4', 'mye', [], ...Array.from({ length: 11 }, (_, index) => 20 + index), 30]
  const data = { rows: values.map((solgt, index) => ({ dag: index, solgt })) }
  const { points, series } = chartPoints(
    node({ path: 'rows', xKey: 'dag', series: [{ key: 'solgt' }, { key: 'svinn' }, null], yFormat: 'nok' }), data)
  expect(series).toBe(2)
  expect(points.map(({ value }) => value)).toEqual([...Array.from({ length: 11 }, (_, index) => 20 + index), 30])
  expect(points.filter(point => point.emphasis)).toEqual([{ label: '18', value: 30, emphasis: true, valueLabel: '30\u00a0kr' }])
  expect(chartPoints(node({ path: 'rows', series: 'x' }), {}).points).toEqual([])
})

test('a page stands, whatever its server sends', () => {
  expect(readNodes(readServerScreen('<html>').body)).toEqual([])
  const [first, ...others] = readNodes([{ type: 3, props: 'x', children: {} }, null, 'x', [], { type: 'stack' }])
  expect(first).toEqual({ type: '', props: {}, children: [] })
  expect(others).toHaveLength(1)
  let deep: object = { type: 'stack' }
  for (let level = 0; level < 1000; level += 1) deep = { type: 'stack', children: [deep] }
  expect(JSON.stringify(readNodes([deep])).length).toBeLessThan(5000)
  expect(nodeTitle(node({ title: '', label: 'Brød' }))).toBe('')
  const slots = ['side', 'footer', undefined, 'hero', 'main'].map((slot, id) => ({ props: { slot }, id: String(id) }))
  expect(orderBySlot(readNodes(slots)).map(({ id }) => id).join('')).toBe('31240')
})

test.each([
  ['/api/reports/production', true],
  ['https://evil.example/api', false],
  ['//evil.example/api', false],
  ['/\\evil.example/api', false],
  ['/../prod/api/me', false],
  ['/api/%2E%2e/x', false],
  ['/api/..x', true],
])('figures from %s: %s', (endpoint, allowed) => {
  expect(node({}, { dataSource: { kind: 'summary', endpoint } }).dataSource?.endpoint).toBe(allowed ? endpoint : undefined)
})

test('figures are asked for with the very body that the page names, nulls and all', () => {
  const body = { store: null, period: { from: null, days: [7, null] } }
  const page = { body: [{ type: 'page', props: { data: null }, dataSource: { kind: 'summary', endpoint: '/api/x', body } }] }
  const [first] = readNodes(readServerScreen(readJson(JSON.stringify(page))).body)
  expect(JSON.parse(JSON.stringify(first))).toEqual({
    type: 'page', props: {}, children: [], dataSource: { endpoint: '/api/x', body },
  })
})

test.each([
  ['/uke?a=1', 'https://stage.example/uke?a=1', ''],
  ['https://stage.example/uke', 'https://stage.example/uke', ''],
  ['https://stage.example.evil.example/', 'https://stage.example.evil.example/', 'stage.example.evil.example'],
  ['https://zelto.example@evil.example/', 'https://zelto.example@evil.example/', 'evil.example'],
  ['//evil.example', 'https://stage.example//evil.example', ''],
])('%s opens %s', (address, href, host) => {
  expect(webAddress('https://stage.example/', undefined, '', address)).toEqual({ href, host })
})

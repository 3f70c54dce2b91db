import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { safetyNumber, safetyNumberMatches, safetyNumberScanText } from './safetyNumber.ts'

const key = (byte: number) => Buffer.alloc(32, byte).toString('base64')
const kari = { email: ' Kari@a.no', identityKeys: [key(9), key(1)] }
const ola = { email: 'ola@a.no', identityKeys: [key(5)] }

test('is the same on both sides and follows from every key', () => {
  const { digits, formatted } = safetyNumber(kari, ola)
  expect(digits).toMatch(/^\d{60}$/)
  expect(formatted.split(' ').map(group => group.length)).toEqual(Array(12).fill(5))
  expect(safetyNumber(ola, { email: 'kari@a.no', identityKeys: [key(1), key(9)] })).toEqual({ digits, formatted })
  expect(safetyNumber(kari, { ...ola, identityKeys: [key(5), key(6)] }).digits).not.toBe(digits)
})

test('is computed as on every other client', () => {
  let input = Buffer.concat([Buffer.of(0, 1), Buffer.alloc(32, 5), Buffer.from('ola@a.no')])
  for (let round = 0; round < 5200; round++) {
    input = Buffer.concat([createHash('sha256').update(input).digest(), Buffer.alloc(32, 5)])
  }
  const half = [0, 5, 10, 15, 20, 25].map(at => String(input.readUIntBE(at, 5) % 100_000).padStart(5, '0')).join('')
  expect(safetyNumber(ola, ola).digits).toBe(half + half)
})

test('matches however the digits were written', () => {
  const { digits, formatted } = safetyNumber(kari, ola)
  for (const typed of [digits, formatted, formatted.replaceAll(' ', '-'), safetyNumberScanText(digits)]) {
    expect(safetyNumberMatches(digits, typed)).toBe(true)
  }
  for (const typed of [digits.slice(1), `${digits}1`]) expect(safetyNumberMatches(digits, typed)).toBe(false)
})

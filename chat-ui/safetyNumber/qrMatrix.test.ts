/*
 * Pins the size of the code; the set of row lengths shrinks to one 37 only when all rows are
 * equally long.
 */
import { expect, test } from 'vitest'
import { safetyNumberScanText } from '../../chat-core/secure/safetyNumber.ts'
import { qrMatrix } from './qrMatrix.ts'

test('a safety number makes a code of 37 by 37 modules, the same for every 60 digits', () => {
  for (const digits of ['0'.repeat(60), '1234567890'.repeat(6)]) {
    const rows = qrMatrix(safetyNumberScanText(digits))
    expect([rows.length, ...new Set(rows.map(row => row.length))]).toEqual([37, 37])
  }
})

/*
 * Checks a table that comes from outside, and turns a stored one into texts. The columns are
 * settled first, because the rows are then read through their keys and a cell under any other key
 * is dropped. Empty cells are left out of the stored rows; `tableCells` puts them back as empty
 * texts, so that the lines of the CSV are as long as its header.
 */
import { checkList, checkRecord, checkText, fail, isGiven, present, type Fields } from './fields.ts'
import type { ArtifactDocument, TableColumn, TableRow } from './types.ts'

export function normalizeTable(input: Fields): { columns: TableColumn[]; rows: TableRow[] } {
  const given = input.columns
  if (!Array.isArray(given) || given.length < 1 || given.length > 40) fail('En tabell trenger 1–40 kolonner.')
  const columns: TableColumn[] = []
  for (const value of given) {
    // A bare text is short for a column with that key, and the label falls back to the key: «a»
    // becomes key «a» with label «a».
    const column = typeof value === 'string' ? { key: value } : checkRecord(value, 'Ugyldig kolonne.')
    const key = checkText(column.key, 'columns.key', 80, true).trim()
    if (columns.some(other => other.key === key)) fail('Kolonnenøkler må være unike.')
    const align = isGiven(column.align) ? (column.align as TableColumn['align']) : undefined
    if (align !== undefined && !['left', 'right', 'center'].includes(align)) fail('columns.align må være left, right eller center.')
    columns.push({
      key,
      label: checkText(column.label, 'columns.label', 200).trim() || key,
      ...present({ align, numeric: column.numeric === true ? (true as const) : undefined }),
    })
  }
  const rows = checkList(input.rows, 5000, 'En tabell kan ha maksimalt 5000 rader.').map(value => {
    const row = checkRecord(value, 'Hver rad må være et objekt med kolonnenøkler.')
    return Object.fromEntries(
      columns
        .filter(({ key }) => Object.hasOwn(row, key) && row[key] !== undefined && row[key] !== null)
        .map(({ key }) => [key, checkCell(row[key], key)]),
    )
  })
  return { columns, rows }
}

/**
 * `Number.isFinite` converts nothing, so 1 stays a number and «1» stays a text.
 */
const checkCell = (value: unknown, key: string) =>
  typeof value === 'boolean' || Number.isFinite(value) ? (value as boolean | number) : checkText(value, `rows.${key}`, 2000)

/** The cells as texts, as many in each row as there are columns. */
export const tableCells = ({ columns = [], rows = [] }: ArtifactDocument): string[][] =>
  rows.map(row => columns.map(({ key }) => (Object.hasOwn(row, key) ? String(row[key]) : '')))

export const tableCsv = (document: ArtifactDocument): string =>
  [(document.columns ?? []).map(({ label }) => label), ...tableCells(document)]
    .map(cells => `${cells.map(csvField).join(',')}\n`)
    .join('')

/**
 * A quote inside is doubled and the whole field quoted: a"b becomes "a""b".
 */
const csvField = (text: string) => (/[",\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text)

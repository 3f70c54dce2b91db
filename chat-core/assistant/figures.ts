/** Figures in answers, as people here write them. */

export type FigureUnit = 'number' | 'nok' | 'percent'
export type Cell = null | boolean | number | string
export type CellFormat = 'text' | 'number' | 'money' | 'date'

/** Whole from a hundred on, else with one decimal at most. */
export function formatNumber(value: number, unit?: FigureUnit): string {
  const rounded = Math.abs(value) >= 100 ? Math.round(value) : Math.round(value * 10) / 10
  const digits = digitsOf.format(Math.abs(rounded)).replaceAll(',', '\u202f').replace('.', ',')
  return (rounded < 0 ? '\u2212' : '') + digits + (unit === 'nok' ? ' kr' : unit === 'percent' ? ' %' : '')
}

const digitsOf = new Intl.NumberFormat('en-US', { maximumFractionDigits: 1 })

/** Reads "12,5" too. */
export function parseLooseNumber(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() ? Number(value.replace(',', '.')) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : null
}

export function formatCellValue(value: Cell, format: CellFormat = 'text'): string {
  if (value === null) return ''
  if (typeof value === 'boolean') return value ? 'ja' : 'nei'
  const number = format === 'money' || format === 'number' ? parseLooseNumber(value) : null
  return number === null ? String(value) : formatNumber(number, format === 'money' ? 'nok' : undefined)
}

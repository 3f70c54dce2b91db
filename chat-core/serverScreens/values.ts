import type { ChartPoint } from '../cards/card.ts'
import { formatDate, formatDateAndClock, readIsoTime } from '../text/dates.ts'
import { formatNumber } from '../text/numbers.ts'
import { textOf } from '../values.ts'
import { rowsAtPath, type Fields, type ServerScreenNode } from './nodes.ts'

/** One way of writing for all pages, whatever the server's own would be. */
export function formatValue(value: unknown, format?: unknown, decimals?: unknown): string {
  if (value === null || value === undefined || value === '') return '–'
  if (typeof value === 'number') return formatFigure(value, format, decimals)
  if (typeof value === 'string' && (format === 'date' || format === 'datetime')) {
    // The engine finds a date in nearly everything: "Ovn 3" would be the first of March.
    const time = readIsoTime(value)
    if (time) return format === 'date' ? formatDate(time) : formatDateAndClock(time)
  }
  return labelOf(value)
}

/** The blank before a unit never breaks a line. */
const PERCENT = '\u00a0%'
const KRONER = '\u00a0kr'

function formatFigure(value: number, format: unknown, decimals: unknown): string {
  const asked = typeof decimals === 'number' ? Math.min(Math.max(Math.floor(decimals), 0), 20) : undefined
  const write = (number: number, otherwise: number) => formatNumber(number, { least: asked ?? otherwise })
  const usual = Number.isInteger(value) ? 0 : 1
  switch (format) {
    case 'int':
      return write(value, 0)
    case 'pct':
      return write(value * 100, 1) + PERCENT
    case 'percent':
      return write(value, usual) + PERCENT
    case 'currency':
    case 'nok':
    case 'amount':
      return write(value, usual) + KRONER
    default:
      return write(value, usual)
  }
}

/** A field as a number, or NaN. What is empty is no 0. */
export function numberOf(value: unknown): number {
  if (typeof value === 'string' && value.trim()) return Number(value)
  return typeof value === 'number' ? value : Number.NaN
}

const MOST_POINTS = 12

/** The points of a chart, the largest of them with its figure. `series`: how many there are; the first one is drawn. */
export function chartPoints({ props }: ServerScreenNode, data: unknown): { points: ChartPoint[]; series: number } {
  const series = (Array.isArray(props.series) ? (props.series as (Fields | null)[]) : []).map(one => textOf(one?.key)).filter(Boolean)
  const valueKey = textOf(props.valueKey) || series[0] || 'value'
  const labelKey = textOf(props.xKey) || 'label'
  const points = rowsAtPath(data, props.path)
    .map((row): ChartPoint => ({ label: labelOf(row[labelKey]), value: numberOf(row[valueKey]) }))
    .filter(({ value }) => value >= 0 && Number.isFinite(value))
    .slice(-MOST_POINTS)
  const most = Math.max(...points.map(({ value }) => value))
  const largest = points.find(({ value }) => value === most)
  if (largest) Object.assign(largest, { emphasis: true, valueLabel: formatValue(largest.value, props.yFormat) })
  return { points, series: Math.max(series.length, 1) }
}

/** A field as it stands; '' when it is missing. */
export function labelOf(value: unknown): string {
  if (value === null || value === undefined) return ''
  return typeof value === 'object' ? JSON.stringify(value).slice(0, 200) : String(value)
}

/**
 * The parts of an answer beside its text. They come from the server, or from whoever stored them, so each is read here
 * whenever it is drawn: what can't be used is left out, and what is too long is cut. Nothing here fails.
 */
import { filled, oneOf, readableOfFirst } from '../cards/reading.ts'
import { isRecord, listOf } from '../values.ts'
import { parseLooseNumber, type Cell, type CellFormat, type FigureUnit } from './figures.ts'
import { safeAnswerUrl } from './links.ts'

const chartTypes = ['bar', 'hbar', 'line', 'area', 'pie', 'donut'] as const
const chartUnits = ['number', 'nok', 'percent'] as const satisfies readonly FigureUnit[]

export type KeyFigure = { label: string; value: string; hint?: string }
export type ChartSeries = { key: string; label: string; data: (number | null)[] }
export type ChartSpec = {
  type: (typeof chartTypes)[number]
  x: string[]
  series: ChartSeries[]
  title?: string
  unit?: FigureUnit
  kpis?: KeyFigure[]
  note?: string
}

export type BlockSource = { tool?: string; table?: string; filters?: string }
export type TableColumn = { key: string; label: string; align: 'left' | 'right' | 'center'; format: CellFormat }
export type Rows = Readonly<Record<string, Cell>>[]
export type UiBlock =
  | { type: 'credential_request'; requestId: string; company: string }
  | { type: 'kpi'; title?: string; items: KeyFigure[]; source?: BlockSource }
  | { type: 'table'; title?: string; columns: TableColumn[]; rows: Rows; total?: number; source?: BlockSource }
  | ChartBlock
export type ChartBlock = {
  type: 'chart'
  kind: 'bar' | 'line' | 'area' | 'pie'
  title?: string
  xKey: string
  series: string[]
  rows: Rows
  source?: BlockSource
}

export type OperationProposal = {
  id: string
  operation: string
  method: string
  path: string
  /** The same as a command line, or ''. */
  cli: string
  reason?: string
  body?: unknown
}
export type AnswerScreen = {
  title: string
  /** Nodes for `ServerScreenBody`. */
  body: readonly Readonly<Record<string, unknown>>[]
  slug?: string
  url?: string
  published?: true
}
export type ArtifactRef = { artifact_id: string; title?: string }
export type FieldChange = { field: string; before: Cell; after: Cell }
export type ResearchLink = { url: string; run_id?: string }

/** One line. Numbers count as texts. */
export function clipText(value: unknown, most: number): string {
  if (typeof value === 'number') return Number.isFinite(value) ? String(value) : ''
  return typeof value === 'string' ? value.replaceAll(/[\r\n]+/g, ' ').trim().slice(0, most) : ''
}

export function sanitizeChartSpec(value: unknown): ChartSpec | null {
  const type = isRecord(value) ? oneOf(value.type, chartTypes) : undefined
  if (!isRecord(value) || !type) return null
  const x = Array.isArray(value.x) ? value.x.slice(0, 60).map(label => clipText(label, 40)) : []
  const series = listOf(value.series).slice(0, 6).flatMap((one, index) => {
    if (!isRecord(one) || !Array.isArray(one.data)) return []
    const { data } = one
    const label = clipText(one.label, 80) || `Serie ${index + 1}`
    return seriesOf(clipText(one.key, 16) || `s${index}`, label, x.map((_, at) => data[at]))
  })
  if (x.length === 0 || series.length === 0) return null
  const kpis = keyFigures(value.kpis, 6, 80)
  return {
    type,
    x,
    series,
    ...filled({ title: clipText(value.title, 80), unit: oneOf(value.unit, chartUnits), note: clipText(value.note, 200) }),
    ...(kpis.length > 0 && { kpis }),
  }
}

/** None when there is nothing but gaps. */
function seriesOf(key: string, label: string, values: readonly unknown[]): ChartSeries[] {
  const data = values.map(parseLooseNumber)
  return data.some(number => number !== null) ? [{ key, label, data }] : []
}

export function sanitizeUiBlock(value: unknown): UiBlock | null {
  if (!isRecord(value)) return null
  const about = filled({ title: clipText(value.title, 120), source: sanitizeSource(value.source) })
  switch (value.type) {
    case 'credential_request': {
      const requestId = clipText(value.requestId, 120)
      const company = clipText(value.company, 120)
      return requestId && company ? { type: 'credential_request', requestId, company } : null
    }
    case 'kpi': {
      const items = keyFigures(value.items, 8, 120)
      return items.length > 0 ? { type: 'kpi', items, ...about } : null
    }
    case 'table': {
      const columns = readableOfFirst(value.columns, 20, columnOf)
      if (columns.length === 0) return null
      const total = typeof value.total === 'number' && Number.isFinite(value.total) && Math.max(0, Math.floor(value.total))
      const rows = sanitizeRows(value.rows, columns.map(({ key }) => key))
      return { type: 'table', columns, rows, ...(total !== false && { total }), ...about }
    }
    case 'chart': {
      const kind = oneOf(value.kind, ['bar', 'line', 'area', 'pie'] as const)
      const xKey = clipText(value.xKey, 120)
      const series = listOf(value.series).map(name => clipText(name, 120)).filter(Boolean).slice(0, 8)
      const rows = sanitizeRows(value.rows, [xKey, ...series])
      return kind && xKey && series.length > 0 && rows.length > 0
        ? { type: 'chart', kind, xKey, series, rows, ...about }
        : null
    }
    default:
      return null
  }
}

function columnOf(value: unknown): TableColumn | null {
  const key = isRecord(value) ? clipText(value.key, 120) : ''
  return isRecord(value) && key
    ? {
        key,
        label: clipText(value.label, 120) || key,
        align: oneOf(value.align, ['right', 'center'] as const) ?? 'left',
        format: oneOf(value.format, ['number', 'money', 'date'] as const) ?? 'text',
      }
    : null
}

export function chartBlockToSpec({ kind, rows, series, title, xKey }: ChartBlock): ChartSpec | null {
  const x = rows.map(row => clipText(row[xKey], 40))
  const drawn = series.flatMap(name => seriesOf(name.slice(0, 16), name, rows.map(row => row[name])))
  return drawn.length > 0 ? { type: kind, x, series: drawn, ...filled({ title }) } : null
}

export function sanitizeCell(value: unknown): Cell {
  if (value === null || value === undefined) return null
  if (typeof value === 'boolean') return value
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  return (typeof value === 'string' ? value : jsonText(value)).slice(0, 500) || (typeof value === 'string' ? '' : null)
}

/** The first 200 rows, with just these keys. */
export const sanitizeRows = (rows: unknown, keys: readonly string[]): Rows =>
  listOf(rows).slice(0, 200).filter(isRecord).map(row =>
    // A column may have any name, also one that every object knows.
    Object.fromEntries(keys.map(key => [key, Object.hasOwn(row, key) ? sanitizeCell(row[key]) : null])))

export function sanitizeSource(value: unknown): BlockSource | undefined {
  if (!isRecord(value)) return undefined
  const source = filled({
    tool: clipText(value.tool, 120),
    table: clipText(value.table, 120),
    filters: clipText(value.filters, 300),
  })
  return Object.keys(source).length > 0 ? source : undefined
}

export function sanitizeOperation(value: unknown): OperationProposal | null {
  if (!isRecord(value)) return null
  const cut = (name: string, most: number) => (typeof value[name] === 'string' ? value[name].slice(0, most) : '')
  const id = cut('id', 2000)
  const operation = cut('operation', 300)
  const method = cut('method', 10).toUpperCase()
  const path = cut('path', 500)
  const isUsable = /^[\da-f]{32}$/.test(id) && operation && method && path.startsWith('/')
  return isUsable
    ? {
        id,
        operation,
        method,
        path,
        cli: cut('cli', 4000),
        ...filled({ reason: cut('reason', 500) }),
        ...('body' in value && { body: value.body }),
      }
    : null
}

export function sanitizeScreen(value: unknown): AnswerScreen | null {
  if (!isRecord(value)) return null
  const body = listOf(value.body).filter(isRecord).filter(({ type }) => typeof type === 'string')
  if (body.length === 0) return null
  return {
    title: clipText(value.title, 120) || 'Skjermbilde',
    body,
    ...filled({ slug: clipText(value.slug, 120), url: safeAnswerUrl(value.url) }),
    ...(value.published === true && { published: true }),
  }
}

export function sanitizeArtifactRef(value: unknown): ArtifactRef | null {
  const id = isRecord(value) ? clipText(value.artifact_id, 120) : ''
  return isRecord(value) && id ? { artifact_id: id, ...filled({ title: clipText(value.title, 120) }) } : null
}

export const sanitizeDiff = (value: unknown): FieldChange[] =>
  readableOfFirst(value, 50, change => {
    const field = isRecord(change) ? clipText(change.field, 120) : ''
    return isRecord(change) && field
      ? { field, before: sanitizeCell(change.before), after: sanitizeCell(change.after) }
      : null
  })

export function sanitizeResearch(value: unknown): ResearchLink | null {
  const url = isRecord(value) ? safeAnswerUrl(value.url) : undefined
  return url ? { url } : null
}

const mostImageData = 2_800_000

/** A picture that carries its data, and no more of that than one may. */
export function isImageData(value: unknown): value is string {
  const [head = '', data = ''] = typeof value === 'string' ? value.split(',', 2) : []
  return /^data:image\/[a-z\d.+-]+;base64$/i.test(head)
    && data.length > 0 && data.length <= mostImageData && /^[A-Za-z\d+/=]+$/.test(data)
}

/** A value that should be read as it is: a text, or anything else as indented JSON. */
export const readableText = (value: unknown): string =>
  typeof value === 'string' ? value : value === undefined || value === null ? '' : jsonText(value, 2)

function jsonText(value: unknown, indent?: number): string {
  try {
    return JSON.stringify(value, null, indent) ?? ''
  } catch {
    // Nothing that came as JSON ends here.
    return ''
  }
}

const keyFigures = (value: unknown, most: number, length: number): KeyFigure[] =>
  readableOfFirst(value, most, item => {
    if (!isRecord(item)) return null
    const label = clipText(item.label, length)
    const figure = clipText(item.value, length)
    return label && figure ? { label, value: figure, ...filled({ hint: clipText(item.hint, length) }) } : null
  })

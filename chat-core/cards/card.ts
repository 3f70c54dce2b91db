/**
 * Cards: figures, decisions and reports in messages. Whatever comes from outside goes through `sanitizeCard`, and the
 * views trust its answer.
 */
import { isRecord } from '../values.ts'
import { sanitizeCardAction, type CardAction } from './actions.ts'
import { sanitizePresentation, type Presentation } from './presentation.ts'
import { cutText, filled, firstReadable, oneOf, quantity } from './reading.ts'

/**
 * A tone added here has to go into `cardTones` as well. The compiler does not notice one that is
 * missing there, and `toneOf` would drop it.
 */
export type CardTone = 'neutral' | 'ok' | 'warn' | 'bad' | 'brand'

export type FactItem = { label: string; value: string; hint?: string; tone?: CardTone }

export type ChartPoint = {
  value: number
  label?: string
  valueLabel?: string
  emphasis?: boolean
  /** Not there yet, but expected. */
  projected?: boolean
}
/** A level that the points are held against. */
export type ChartReference = { value: number; label?: string }
export type ChartForm = 'bars' | 'line' | 'split'

export type TableColumn = { label: string; align?: 'end' }
export type TableCell = { text: string; tone?: CardTone }

/**
 * `type` tells the blocks apart. `sanitizeCardBlock` builds them, and needs a case for each new
 * one.
 */
export type CardBlock =
  | {
    type: 'heading'
    title: string
    eyebrow?: string
    subtitle?: string
    badge?: string
    badgeTone?: CardTone
    meta?: string
    tone?: CardTone
  }
  | { type: 'text' | 'note'; text: string; tone?: CardTone }
  | { type: 'facts'; items: FactItem[]; layout: 'row' | 'grid' }
  /** `collapse`: so many show at first. */
  | { type: 'bullets'; items: string[]; collapse?: number }
  | { type: 'code'; code: string; language?: string; caption?: string }
  | { type: 'chart'; form: ChartForm; points: ChartPoint[]; caption?: string; reference?: ChartReference }
  | { type: 'table'; columns: TableColumn[]; rows: TableCell[][]; caption?: string }
  | { type: 'divider' }
  | { type: 'actions'; items: CardAction[] }

export type Card = {
  blocks: CardBlock[]
  /** Tells the same to clients that draw no cards. */
  fallback?: string
  /** Stands in the place of all blocks. */
  presentation?: Presentation
}

/** `desk`: the server made it. `authored`: a person typed it into a message, so no button in it may act. */
export type CardMode = 'desk' | 'authored'

/** `baseUrl` is that of the signed-in session; without one there are no cards. */
export function sanitizeCard(raw: unknown, baseUrl: string, mode: CardMode = 'desk'): Card | null {
  if (!isRecord(raw) || !baseUrl) return null
  // At most one chart for a card. The flag lives outside the callback because entries are read one
  // after another, and it is set only by a chart that passed, so a broken one does not take the
  // place of a good one after it.
  let hasChart = false
  // Entries that give null are skipped and do not count towards the 24.
  const blocks = firstReadable(raw.blocks, 24, entry => {
    const block = sanitizeCardBlock(entry, baseUrl, mode)
    if (block?.type !== 'chart') return block
    if (hasChart) return null
    hasChart = true
    return block
  })
  const presentation = sanitizePresentation(raw.presentation)
  // A fallback text alone makes no card; there has to be a block or a presentation.
  if (blocks.length === 0 && !presentation) return null
  return { blocks, ...filled({ fallback: cutText(raw.fallback, 400), presentation }) }
}

export function sanitizeCardBlock(raw: unknown, baseUrl: string, mode: CardMode = 'desk'): CardBlock | null {
  if (!isRecord(raw)) return null
  // Read ahead of the switch because several kinds of block share them.
  const tone = toneOf(raw.tone)
  const caption = cutText(raw.caption, 120)
  switch (raw.type) {
    case 'heading': {
      const title = cutText(raw.title, 200)
      return title ? {
        type: 'heading',
        title,
        ...filled({
          eyebrow: cutText(raw.eyebrow, 60),
          subtitle: cutText(raw.subtitle, 300),
          badge: cutText(raw.badge, 24),
          badgeTone: toneOf(raw.badgeTone),
          meta: cutText(raw.meta, 200),
          tone,
        }),
      } : null
    }
    case 'text':
    case 'note': {
      const text = cutText(raw.text, 2000)
      return text ? { type: raw.type, text, ...filled({ tone }) } : null
    }
    case 'facts': {
      const items = firstReadable(raw.items, 12, factOf)
      // Counted after broken facts are gone: six facts of which two are unreadable may still stand
      // in a row, five good ones go into a grid.
      const layout = raw.layout === 'row' && items.length <= 4 ? 'row' : 'grid'
      return items.length > 0 ? { type: 'facts', items, layout } : null
    }
    case 'bullets': {
      const items = firstReadable(raw.items, 12, item => cutText(item, 400) || null)
      const collapse = quantity(raw.collapse) ?? 0
      if (items.length === 0) return null
      // Kept only when it hides something and shows something. With five items 2.7 becomes 2; with
      // two items 2 is dropped, and so is 0.5, which would round down to 0.
      return { type: 'bullets', items, ...(collapse >= 1 && collapse < items.length && { collapse: Math.floor(collapse) }) }
    }
    case 'code': {
      // Cut by hand and not by `cutText`, which trims: the indentation of the first line and the
      // last line break belong to the code. Code of blanks alone is still refused.
      const code = typeof raw.code === 'string' ? raw.code.slice(0, 8000) : ''
      return code.trim() ? { type: 'code', code, ...filled({ language: cutText(raw.language, 24), caption }) } : null
    }
    case 'chart': {
      // An unknown or missing form is drawn as bars.
      const form = oneOf(raw.form, ['line', 'split'] as const) ?? 'bars'
      // A split makes sense with a single share, while bars and lines need two points. Points
      // beyond the upper limit are left out, so six shares become four.
      const [least, most] = form === 'split' ? [1, 4] : [2, 14]
      const points = firstReadable(raw.points, most, pointOf)
      // Unreadable points are gone by now: 1, "2", -3 and 4 leave 1 and 4, just enough for a line.
      // Zeros alone give no chart.
      if (points.length < least || points.every(({ value }) => value === 0)) return null
      return { type: 'chart', form, points, ...filled({ caption, reference: referenceOf(raw.reference) }) }
    }
    case 'table': {
      const columns = firstReadable(raw.columns, 3, columnOf)
      if (columns.length === 0) return null
      const rows = firstReadable(raw.rows, 5, row => {
        if (!Array.isArray(row)) return null
        // Cells are made by walking the columns and not the row, so that rows come out equally
        // long. With two columns, a row of one cell gets an empty second and a row of three loses
        // its last.
        const cells = columns.map((_, index) => sanitizeTableCell(row[index]))
        // A row whose cells are all empty is dropped and does not count towards the five.
        return cells.some(({ text }) => text) ? cells : null
      })
      return rows.length > 0 ? { type: 'table', columns, rows, ...filled({ caption }) } : null
    }
    case 'divider':
      return { type: 'divider' }
    case 'actions': {
      // A typed card loses its buttons here, whatever they are. If it had nothing else,
      // `sanitizeCard` then gives null.
      if (mode === 'authored') return null
      const items = firstReadable(raw.items, 4, item => sanitizeCardAction(item, baseUrl))
      return items.length > 0 ? { type: 'actions', items } : null
    }
    default:
      return null
  }
}

export function sanitizeTableCell(raw: unknown): TableCell {
  // A cell may be a bare text or a record with a tone. Anything else becomes an empty text, which
  // keeps the place of its column.
  if (!isRecord(raw)) return { text: cutText(raw, 60) }
  return { text: cutText(raw.text, 60), ...filled({ tone: toneOf(raw.tone) }) }
}

const cardTones: readonly CardTone[] = ['neutral', 'ok', 'warn', 'bad', 'brand']
const toneOf = (value: unknown) => oneOf(value, cardTones)

function factOf(raw: unknown): FactItem | null {
  if (!isRecord(raw)) return null
  const label = cutText(raw.label, 60)
  const value = cutText(raw.value, 60)
  // Both are needed. A number is no text here, so a value of 12 drops the fact where "12" keeps
  // it.
  if (!label || !value) return null
  return { label, value, ...filled({ hint: cutText(raw.hint, 120), tone: toneOf(raw.tone) }) }
}

function pointOf(raw: unknown): ChartPoint | null {
  const value = isRecord(raw) ? quantity(raw.value) : null
  // Compared with null because 0 is a valid value. The second `isRecord` tells the compiler what
  // `raw` is, which the check on `value` cannot.
  if (!isRecord(raw) || value === null) return null
  return {
    value,
    ...filled({ label: cutText(raw.label, 24), valueLabel: cutText(raw.valueLabel, 40) }),
    ...(raw.emphasis === true && { emphasis: true }),
    ...(raw.projected === true && { projected: true }),
  }
}

function referenceOf(raw: unknown): ChartReference | undefined {
  // A reference at 0 is kept, too; only an unreadable value leaves it out.
  const value = isRecord(raw) ? quantity(raw.value) : null
  return isRecord(raw) && value !== null ? { value, ...filled({ label: cutText(raw.label, 60) }) } : undefined
}

function columnOf(raw: unknown): TableColumn | null {
  const label = isRecord(raw) ? cutText(raw.label, 24) : ''
  // A column needs a heading, and `end` is the only alignment that is taken over.
  return isRecord(raw) && label ? { label, ...(raw.align === 'end' && { align: 'end' }) } : null
}

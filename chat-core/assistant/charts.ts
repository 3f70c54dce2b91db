/** A chart of an answer, as the small charts of cards draw it: its first series. */
import type { ChartForm, ChartPoint } from '../cards/card.ts'
import type { ChartSpec } from './content.ts'
import { formatNumber } from './figures.ts'

export type ChartDisplay = { form: ChartForm; points: ChartPoint[]; caption: string }

const mostPoints = 14
const mostSlices = 4

export function chartSpecToPoints({ series, type, unit, x }: ChartSpec): ChartDisplay | null {
  const [first, ...others] = series
  if (!first) return null
  const points = x
    .map((label, index) => ({ label, value: first.data[index] ?? -1 }))
    .filter(({ value }) => value >= 0)
  if (points.length === 0) return null
  const rest = others.length === 0 ? '' : ` · ${others.length} ${others.length === 1 ? 'serie' : 'serier'} til i tabellen`
  const caption = first.label + rest

  if (type === 'pie' || type === 'donut') {
    const slices = slicesOf(points)
    if (slices.length === 0) return null
    const named = slices.map(slice => ({ ...slice, valueLabel: formatNumber(slice.value, unit) }))
    return { form: 'split', points: named, caption }
  }
  const drawn: ChartPoint[] = points.slice(0, mostPoints)
  const most = Math.max(...drawn.map(({ value }) => value))
  const top = drawn.findIndex(({ value }) => value === most)
  return {
    form: type === 'line' || type === 'area' ? 'line' : 'bars',
    points: drawn.with(top, { ...drawn[top]!, emphasis: true, valueLabel: formatNumber(most, unit) }),
    caption: points.length > mostPoints ? `${caption} · de første ${mostPoints} av ${points.length}` : caption,
  }
}

/** The largest, and what is left of the others together. */
function slicesOf(points: readonly { label: string; value: number }[]) {
  const slices = points.filter(({ value }) => value > 0).sort((a, b) => b.value - a.value)
  if (slices.length <= mostSlices) return slices
  const others = slices.slice(mostSlices - 1).reduce((sum, { value }) => sum + value, 0)
  return [...slices.slice(0, mostSlices - 1), { label: 'Andre', value: others }]
}

import { formatNumber } from '../text/numbers.ts'
import type { ChartPoint, ChartReference } from './card.ts'

/** What the full height of a chart stands for. */
export function chartScaleMax(points: readonly ChartPoint[], reference?: ChartReference): number {
  const most = Math.max(0, reference?.value ?? 0, ...points.map(({ value }) => value))
  return most > 0 ? most : 1
}

/** The line under a chart: where it begins, and its most telling point unless that is the first. */
export function summaryOf(points: readonly ChartPoint[]): { first: string; picked: string } {
  const hasText = ({ label, valueLabel }: ChartPoint) => Boolean(label || valueLabel)
  const picked = points.find(point => point.emphasis && hasText(point)) ?? points.findLast(hasText) ?? points.at(-1)
  return {
    first: points[0]?.label ?? '',
    picked: picked && picked !== points[0] ? [picked.label, picked.valueLabel].filter(Boolean).join(' · ') : '',
  }
}

/** All figures of a chart, to be heard. */
export function chartText(points: readonly ChartPoint[], reference?: ChartReference): string {
  const said = points.map(({ label, value, valueLabel, projected }) => {
    const figure = (valueLabel || formatNumber(value, { most: 2 })) + (projected ? ' (ventet)' : '')
    return label ? `${label} ${figure}` : figure
  })
  if (reference) said.push(`${reference.label || 'Sammenlignet med'} ${formatNumber(reference.value, { most: 2 })}`)
  return `Diagram: ${said.join(', ')}`
}

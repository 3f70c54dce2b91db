/*
 * Draws a chart from a spec, with its key figures above and its note below. The spec is turned
 * into points for `CardChart`; with more than one series a table follows that lists the values of
 * them all.
 */
import { useMemo } from 'react'
import { chartSpecToPoints } from '../../chat-core/assistant/charts.ts'
import type { ChartSpec } from '../../chat-core/assistant/content.ts'
import { formatCellValue } from '../../chat-core/assistant/figures.ts'
import { CardChart } from '../cards/CardChart.tsx'
import { CardFactTiles } from '../cards/pieces.tsx'
import { AnswerCardFrame } from './AnswerCard.tsx'
import styles from './cards.module.css'
import { DataTable } from './DataTable.tsx'

export function AnswerChartCard({ spec }: { spec: ChartSpec }) {
  const display = useMemo(() => chartSpecToPoints(spec), [spec])
  // A spec that gives no points leaves no card at all, not even its title or figures. This comes
  // after the hook, which has to run on each render.
  if (!display) return null
  return (
    <AnswerCardFrame title={spec.title}>
      {spec.kpis && <CardFactTiles items={spec.kpis} />}
      <CardChart {...display} />
      {spec.series.length > 1 && <ChartSeriesTable spec={spec} />}
      {spec.note && <p className={styles.small}>{spec.note}</p>}
    </AnswerCardFrame>
  )
}

/**
 * One row for each label in `x` and one column for each series. A series shorter than `x` gets
 * null for the rest, so its cells stay in their rows. The first title is empty, as it stands over
 * the labels.
 */
function ChartSeriesTable({ spec: { series, title, unit, x } }: { spec: ChartSpec }) {
  // Only 'nok' is written as money; other units, or none, become plain numbers.
  const format = unit === 'nok' ? 'money' : 'number'
  return (
    <DataTable
      label={title}
      titles={['', ...series.map(({ label }) => label)]}
      rows={x.map((label, index) => [label, ...series.map(({ data }) => formatCellValue(data[index] ?? null, format))])}
      align={['left', ...series.map(() => 'right' as const)]}
    />
  )
}

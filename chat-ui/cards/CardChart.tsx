import type { ChartForm, ChartPoint, ChartReference } from '../../chat-core/cards/card.ts'
import { chartScaleMax, chartText, summaryOf } from '../../chat-core/cards/chart.ts'
import { classes } from '../kit/index.ts'
import styles from './CardChart.module.css'

type Points = readonly ChartPoint[]
export type CardChartProps = { form: ChartForm; points: Points; caption?: string; reference?: ChartReference }

/** A small chart that knows its height at once. It says its figures to whoever can't see it. */
export function CardChart({ form, points, caption, reference }: CardChartProps) {
  if (points.length === 0) return null
  const isSplit = form === 'split'
  return (
    <figure className={styles.chart}>
      <div role="img" aria-label={chartText(points, isSplit ? undefined : reference)}>
        {isSplit && <SplitBar points={points} />}
        {form === 'bars' && <BarChart points={points} reference={reference} />}
        {form === 'line' && <LineChart points={points} reference={reference} />}
        {isSplit ? <ChartLegend points={points} /> : <ChartSummary points={points} />}
      </div>
      {caption && <figcaption className={styles.caption}>{caption}</figcaption>}
    </figure>
  )
}

const chartHeight = 72

function BarChart({ points, reference }: { points: Points; reference?: ChartReference }) {
  const scale = chartScaleMax(points, reference)
  return (
    <div className={styles.plot}>
      {points.map(({ value, emphasis }, index) => (
        <span
          key={index}
          className={classes(styles.bar, emphasis && styles.emphasis)}
          style={{ height: value > 0 ? Math.max(2, (value / scale) * chartHeight) : 0 }}
        />
      ))}
      {reference && <ReferenceLine at={(reference.value / scale) * chartHeight} />}
    </div>
  )
}

function LineChart({ points, reference }: { points: Points; reference?: ChartReference }) {
  const scale = chartScaleMax(points, reference)
  const place = (index: number) => ({
    x: points.length > 1 ? (index / (points.length - 1)) * 100 : 0,
    y: chartHeight - (points[index]!.value / scale) * chartHeight,
  })
  return (
    <div className={styles.plot}>
      {/* As wide as its place, whatever that is: the strokes keep their width. */}
      <svg className={styles.lines} viewBox={`0 0 100 ${chartHeight}`} preserveAspectRatio="none">
        {points.slice(1).map(({ projected }, index) => {
          const [from, to] = [place(index), place(index + 1)]
          return <line key={index} x1={from.x} y1={from.y} x2={to.x} y2={to.y} opacity={projected ? 0.4 : undefined} />
        })}
      </svg>
      {points.map(({ emphasis }, index) => {
        if (!emphasis && index < points.length - 1) return null
        const { x, y } = place(index)
        return <span key={index} className={styles.dot} style={{ left: `${x}%`, top: y }} />
      })}
      {reference && <ReferenceLine at={(reference.value / scale) * chartHeight} isLimit />}
    </div>
  )
}

const ReferenceLine = ({ at, isLimit }: { at: number; isLimit?: boolean }) => (
  <span className={classes(styles.reference, isLimit && styles.limit)} style={{ bottom: at }} />
)

function SplitBar({ points }: { points: Points }) {
  const scale = chartScaleMax(points)
  return (
    <div className={styles.split}>
      {points.map(({ value }, index) => (
        <span key={index} style={{ flexGrow: Math.max(value / scale, 0.0001), background: rampColor(index) }} />
      ))}
    </div>
  )
}

function ChartLegend({ points }: { points: Points }) {
  return points.some(({ label, valueLabel }) => label || valueLabel) && (
    <div className={styles.legend}>
      {points.map(({ label, valueLabel }, index) => (
        <span key={index} className={styles.entry}>
          <span className={styles.swatch} style={{ background: rampColor(index) }} />
          {label}
          {valueLabel && <strong>{valueLabel}</strong>}
        </span>
      ))}
    </div>
  )
}

const rampColor = (index: number) => `var(--chartRamp-${Math.min(index, 3)})`

function ChartSummary({ points }: { points: Points }) {
  const { first, picked } = summaryOf(points)
  return (first || picked) && (
    <div className={styles.summary}>
      <span>{first}</span>
      <strong>{picked}</strong>
    </div>
  )
}

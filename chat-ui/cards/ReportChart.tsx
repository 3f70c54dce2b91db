/*
 * Draws a bar chart in which each point may have an earlier value beside it, with a text above
 * that reads out the selected point. Pressing, pointing at or reaching a point by keyboard selects
 * it. All bars share one scale, so the two periods can be compared.
 */
import { useState } from 'react'
import { comparisonText, formatChartValue, type ComparisonChart } from '../../chat-core/cards/presentation.ts'
import { classes, Pressable, ScrollArea } from '../kit/index.ts'
import styles from './ReportChart.module.css'

/**
 * The tallest bar's height in pixels.
 */
const barHeight = 90

/** One period beside the one before, read point by point. */
export function ReportChart({ chart }: { chart: ComparisonChart }) {
  const { currentLabel, points, previousLabel, title, unit } = chart
  // Begins at the last point, and needs at least one. The start value is read only on mount, so
  // another chart needs a new `key`, as ReportViewer gives it.
  const [selected, setSelected] = useState(points.length - 1)
  const point = points[selected]!
  // The floor of 1 avoids dividing by zero when all values are zero or missing. With 40, 120 and
  // an earlier 60, the scale is 120 and the 60 becomes 45 pixels high.
  const scale = Math.max(1, ...points.flatMap(({ value, previous }) => [value ?? 0, previous ?? 0]))
  const hasPrevious = points.some(({ previous }) => previous !== null)
  // A missing value gets no height, just like zero; only the text above tells them apart.
  const height = (value: number | null) => ((value ?? 0) / scale) * barHeight
  return (
    <div className={styles.chart}>
      <h4 className={styles.title}>{title}</h4>
      <p className={styles.scale}>Skala: 0–{formatChartValue(scale, unit)}</p>
      <p className={styles.legend}>
        <span className={styles.current}>● {currentLabel}</span>
        {hasPrevious && <span>● {previousLabel}</span>}
      </p>
      <div className={styles.reading} role="status">
        <p className={styles.figure}>{point.label}: {formatChartValue(point.value, unit)}</p>
        {point.previous !== null && <p>{point.previousLabel}: {formatChartValue(point.previous, unit)}</p>}
        {point.value === null && <p>Data mangler for denne dagen.</p>}
      </div>
      <ScrollArea horizontal className={styles.points}>
        {points.map((one, index) => (
          <Pressable
            key={index}
            className={classes(styles.point, index === selected && styles.selected)}
            aria-label={comparisonText(one, unit)}
            aria-pressed={index === selected}
            onPress={() => setSelected(index)}
            onPointerEnter={() => setSelected(index)}
            onFocus={event => event.currentTarget.matches(':focus-visible') && setSelected(index)}
          >
            <span className={styles.bars}>
              {hasPrevious && <span className={styles.before} style={{ height: height(one.previous) }} />}
              <span className={styles.now} style={{ height: height(one.value) }} />
            </span>
            <span className={styles.label}>{one.label}</span>
          </Pressable>
        ))}
      </ScrollArea>
    </div>
  )
}

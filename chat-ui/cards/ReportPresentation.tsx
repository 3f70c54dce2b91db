/*
 * Previews a report inside a card: its title, the first slide's headline, text and figures, and
 * the names of all its parts. The button puts the whole report in the shell as a `report` overlay,
 * the kind that ReportViewer takes. ReportMetrics is shared with that viewer, so figures look
 * alike in both.
 */
import type { Presentation, SlideMetric } from '../../chat-core/cards/presentation.ts'
import { classes, Text } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { CardButton } from './controls.tsx'
import styles from './ReportPresentation.module.css'

/** What a report is about, with the way into it. */
export function ReportPresentation({ report }: { report: Presentation }) {
  const { shell } = useStores()
  const { date, slides, subtitle, title } = report
  // Relies on the report having at least one slide.
  const first = slides[0]!
  return (
    <article className={styles.preview} aria-label={title}>
      {(subtitle || date) && (
        <header className={styles.band}>
          <div className={styles.capitals}>{subtitle}</div>
          <div className={styles.date}>{date}</div>
        </header>
      )}
      <div className={styles.body}>
        <h3 className={styles.title}>{title}</h3>
        <p className={styles.headline}>{first.title}</p>
        {first.text && <Text as="p" size="secondary" tone="muted">{first.text}</Text>}
        <ReportMetrics metrics={first.metrics} isCompact />
        <div className={styles.way}>
          <Text size="meta" tone="muted">{slides.length} deler · interaktiv rapport</Text>
          <CardButton
            kind="primary"
            title="Åpne presentasjon"
            onPress={() => shell.getState().show({ kind: 'report', report })}
          />
        </div>
        <p className={styles.parts}>{slides.map(({ label }) => label).join('  ·  ')}</p>
      </div>
    </article>
  )
}

/**
 * The preview is always compact, while the viewer decides by the window's width.
 */
export function ReportMetrics({ metrics, isCompact }: { metrics: readonly SlideMetric[]; isCompact?: boolean }) {
  // An empty list gives `false`, which React draws as nothing, so no empty `dl` is left behind.
  // The tone names the style class of the change, and has no effect on a figure without one.
  return metrics.length > 0 && (
    <dl className={classes(styles.metrics, isCompact && styles.compact)}>
      {metrics.map(({ label, value, change, tone }, index) => (
        <div key={index} className={styles.metric}>
          <dt>{label}</dt>
          <dd className={styles.value}>{value}</dd>
          {change && <dd className={classes(styles.change, styles[tone])}>{change}</dd>}
        </div>
      ))}
    </dl>
  )
}

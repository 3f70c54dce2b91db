/*
 * Shows a report as a dialog, one slide at a time. The tabs, the two footer buttons and the arrow,
 * Home and End keys all go through `go`, which keeps the index within the slides. The index is the
 * only state of the viewer itself; each slide keeps its own chosen chart, and ReportChart its
 * selected point. Both are forgotten when the slide changes, because the slide is then mounted
 * anew.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Slide, SlideMedia } from '../../chat-core/cards/presentation.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import {
  classes, ErrorLine, moveFocus, Pressable, ScrollArea, useFocusInside, useWindowSize, walkTabs,
} from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { CardButton } from './controls.tsx'
import { CardEyebrow } from './pieces.tsx'
import { ReportChart } from './ReportChart.tsx'
import { ReportMetrics } from './ReportPresentation.tsx'
import styles from './ReportViewer.module.css'
import { useSourceLink } from './useSourceLink.ts'

/**
 * Window width in pixels; below it, the figures on a slide are drawn compact.
 */
const compactWidth = 700

/** Pages through a report, by buttons, tabs and keys. */
export function ReportViewer({ report, onClose }: OverlayProps<'report'>) {
  const { slides, subtitle, title } = report
  const { shell } = useStores()
  const [index, setIndex] = useState(0)
  const isCompact = useWindowSize().width < compactWidth
  const panel = useRef<HTMLDivElement>(null)
  useFocusInside(panel)
  // With five slides, `go(7)` lands on 4 and `go(-1)` on 0, so callers needn't check the ends.
  const go = (next: number) => setIndex(Math.min(Math.max(next, 0), slides.length - 1))
  // As an effect event it reads the latest `index`, though the listener is added only once. A
  // plain closure would keep the index from the first render.
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    // Keys outside the table give undefined. The test below compares with that, since 0 is a real
    // target. At the first slide ArrowLeft gives -1, which `go` brings back to 0.
    const next = { ArrowLeft: index - 1, ArrowRight: index + 1, Home: 0, End: slides.length - 1 }[event.key]
    // Something else may lie over the report.
    if (next === undefined || shell.getState().overlays.at(-1)?.kind !== 'report') return
    // Keeps the browser from scrolling on these keys.
    event.preventDefault()
    // Stops the key before it reaches the handlers on the panel and the tab list, so that one
    // press isn't acted on twice.
    event.stopImmediatePropagation()
    go(next)
  })
  // Listening in the capture phase on the window lets this run before the handlers inside the
  // dialog. The removal must pass the same `true`, or the listener would stay.
  useEffect(() => {
    window.addEventListener('keydown', onKey, true)
    return () => window.removeEventListener('keydown', onKey, true)
  }, [])

  // `go` keeps the index in range, so this holds as long as the report has a slide.
  const slide = slides[index]!
  return (
    <div className={styles.layer}>
      <div
        ref={panel}
        className={styles.panel}
        role="dialog"
        aria-modal
        aria-label={title}
        tabIndex={-1}
        onKeyDown={event => panel.current && moveFocus(event, panel.current)}
      >
        <header className={styles.header}>
          <div>
            <CardEyebrow text={subtitle} />
            <h2 className={styles.name}>{title}</h2>
          </div>
          <CardButton title="Lukk presentasjon" onPress={onClose} />
        </header>
        <ScrollArea horizontal role="tablist" className={styles.tabs} onKeyDown={walkTabs}>
          {slides.map(({ label }, at) => (
            <Pressable
              key={at}
              role="tab"
              className={classes(styles.tab, at === index && styles.current)}
              aria-label={label}
              aria-selected={at === index}
              onPress={() => go(at)}
            >
              {twoDigits(at + 1)}{'  '}{label}
            </Pressable>
          ))}
        </ScrollArea>
        {/* Each slide begins at its top. */}
        <ScrollArea key={index} className={styles.scroller}>
          <ReportSlide slide={slide} number={index + 1} isCompact={isCompact} />
        </ScrollArea>
        <footer className={styles.footer}>
          <CardButton title="Forrige" disabled={index === 0} onPress={() => go(index - 1)} />
          <div className={styles.progress}>
            <span role="status">{index + 1} av {slides.length}</span>
            <span className={styles.steps} aria-hidden>
              {slides.map((_, at) => <span key={at} className={classes(at <= index && styles.lit)} />)}
            </span>
          </div>
          <CardButton
            kind="primary"
            title="Neste"
            disabled={index === slides.length - 1}
            onPress={() => go(index + 1)}
          />
        </footer>
      </div>
    </div>
  )
}

/**
 * 3 becomes '03', and 12 stays '12'.
 */
const twoDigits = (value: number) => String(value).padStart(2, '0')

/**
 * Text, figures, charts, films and notes are each left out when the slide has none.
 */
function ReportSlide({ slide, number, isCompact }: { slide: Slide; number: number; isCompact: boolean }) {
  const { charts, label, media, metrics, notes, text, title } = slide
  // Begins at the first chart on each slide. ReportChart has this as its key, so choosing another
  // chart also starts its reading afresh at the last point.
  const [chosen, setChosen] = useState(0)
  // One for all the films, so a failure shows as a single line below them.
  const source = useSourceLink()
  // Undefined when the slide has no charts, which leaves out the whole section.
  const chart = charts[chosen]
  return (
    <article className={styles.slide}>
      <p className={styles.kicker}>{twoDigits(number)} / {label}</p>
      <h3 className={styles.title}>{title}</h3>
      {text && <p className={styles.text}>{text}</p>}
      <ReportMetrics metrics={metrics} isCompact={isCompact} />
      {chart && (
        <div className={styles.charts}>
          {charts.length > 1 && (
            <div className={styles.choices}>
              {charts.map((one, index) => (
                <CardButton
                  key={index}
                  title={one.title}
                  kind={index === chosen ? 'primary' : 'secondary'}
                  aria-pressed={index === chosen}
                  onPress={() => setChosen(index)}
                />
              ))}
            </div>
          )}
          <ReportChart key={chosen} chart={chart} />
        </div>
      )}
      {media.length > 0 && (
        <div className={styles.media}>
          {media.map((film, index) => (
            <MediaTile key={index} film={film} number={index + 1} onOpen={() => source.open(film.url)} />
          ))}
        </div>
      )}
      {source.hasFailed && <ErrorLine text="Kunne ikke åpne kilden. Prøv igjen." />}
      {notes.map((note, index) => (
        <p key={index} className={styles.note}>
          <span>{twoDigits(index + 1)}</span>
          {note}
        </p>
      ))}
    </article>
  )
}

function MediaTile({ film, number, onOpen }: { film: SlideMedia; number: number; onOpen: () => void }) {
  return (
    <Pressable role="link" className={styles.film} aria-label={`${film.title} · Se hos kilden`} onPress={onOpen}>
      <span className={styles.screen}>
        <span>{new URL(film.url).hostname.replace(/^www\./, '')}</span>
        <span className={styles.play}>▷</span>
        <span className={styles.faint}>VIDEO {twoDigits(number)}</span>
      </span>
      <span className={styles.about}>
        <span className={styles.filmTitle}>{film.title}</span>
        {film.caption && <span className={styles.filmCaption}>{film.caption}</span>}
        <span className={styles.source}>Se hos kilden ↗</span>
      </span>
    </Pressable>
  )
}

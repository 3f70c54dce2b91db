/*
 * Reads an unknown value into a report in slides, or answers null when too little of it can be
 * shown. Reading goes from the report down through its slides to metrics, chart points and films.
 * A reader that answers null costs only its own entry, which `readableOfFirst` leaves out while
 * the others stay. The last two functions turn a chart's numbers into words, for display and for
 * listening.
 */
import { VIDEO_HOSTS } from '../../common/settings.ts'
import { formatNumber } from '../text/numbers.ts'
import { isRecord } from '../values.ts'
import { httpsUrl, oneOf, quantity, readableOfFirst, trimText } from './reading.ts'

/** A short report in slides. Texts that are missing are ''. */
export type Presentation = { version: 1; title: string; subtitle: string; date: string; slides: Slide[] }

export type Slide = {
  title: string
  /** Its short name, for the tabs. */
  label: string
  text: string
  metrics: SlideMetric[]
  charts: ComparisonChart[]
  media: SlideMedia[]
  notes: string[]
}

export type SlideMetric = { label: string; value: string; change: string; tone: 'good' | 'attention' | 'neutral' }
/** A film that opens where it lies. */
export type SlideMedia = { url: string; title: string; caption: string }

/** One period beside the one before. */
export type ComparisonChart = {
  title: string
  unit: string
  currentLabel: string
  previousLabel: string
  points: ComparisonPoint[]
}
/** Null: nobody knows, which is not the same as 0. */
export type ComparisonPoint = { label: string; value: number | null; previous: number | null; previousLabel: string }

export function sanitizePresentation(raw: unknown): Presentation | null {
  if (!isRecord(raw) || raw.version !== 1) return null
  const title = trimText(raw.title, 200)
  // Only the first 8 entries are looked at, and an unreadable one is not replaced by a later one:
  // of 10 slides whose second has no title, 7 remain.
  const slides = readableOfFirst(raw.slides, 8, sanitizeSlide)
  if (!title || slides.length === 0) return null
  return { version: 1, title, subtitle: trimText(raw.subtitle, 200), date: trimText(raw.date, 80), slides }
}

export function sanitizeSlide(raw: unknown): Slide | null {
  if (!isRecord(raw)) return null
  const title = trimText(raw.title, 200)
  if (!title) return null
  // A missing label falls back on the start of the title, so it is never empty here. A blank note
  // is turned into null because only null is left out of a list.
  return {
    title,
    label: trimText(raw.label, 40) || title.slice(0, 40),
    text: trimText(raw.text, 600),
    metrics: readableOfFirst(raw.metrics, 4, sanitizeSlideMetric),
    charts: readableOfFirst(raw.charts, 4, sanitizeComparisonChart),
    media: readableOfFirst(raw.media, 4, mediaOf),
    notes: readableOfFirst(raw.notes, 6, note => trimText(note, 400) || null),
  }
}

export function sanitizeSlideMetric(raw: unknown): SlideMetric | null {
  if (!isRecord(raw)) return null
  const label = trimText(raw.label, 80)
  const value = trimText(raw.value, 60)
  // An unknown tone becomes neutral and does not cost the metric, while a missing label or value
  // does.
  const tone = oneOf(raw.tone, ['good', 'attention'] as const) ?? 'neutral'
  return label && value ? { label, value, change: trimText(raw.change, 120), tone } : null
}

export function sanitizeComparisonChart(raw: unknown): ComparisonChart | null {
  if (!isRecord(raw)) return null
  const title = trimText(raw.title, 200)
  const points = readableOfFirst(raw.points, 31, pointOf)
  if (!title || points.length === 0) return null
  return {
    title,
    unit: trimText(raw.unit, 20),
    currentLabel: trimText(raw.currentLabel, 80),
    previousLabel: trimText(raw.previousLabel, 80),
    points,
  }
}

function pointOf(raw: unknown): ComparisonPoint | null {
  if (!isRecord(raw)) return null
  const label = trimText(raw.label, 40)
  const { value, previous, previousLabel } = raw
  // A point needs only its label. A value of -5 or '12' becomes null and the point stays, while 0
  // stays 0.
  return label
    ? { label, value: quantity(value), previous: quantity(previous), previousLabel: trimText(previousLabel, 40) }
    : null
}

function mediaOf(raw: unknown): SlideMedia | null {
  if (!isRecord(raw)) return null
  const url = allowedMediaUrl(raw.url)
  const title = trimText(raw.title, 200)
  return url && title ? { url, title, caption: trimText(raw.caption, 350) } : null
}

export function allowedMediaUrl(raw: unknown): string | null {
  const url = httpsUrl(trimText(raw, 1200))
  // The host must be in the list itself, so a subdomain of a listed host is refused. `port` is
  // empty for 443 even when it is written out, so only other ports are turned away.
  return url && !url.port && VIDEO_HOSTS.includes(url.hostname) ? url.href : null
}

export function formatChartValue(value: number | null, unit: string): string {
  if (value === null) return '—'
  // An empty unit is filtered out, so no space trails the number.
  return [formatNumber(value, { most: unit === '%' ? 1 : 2 }), unit].filter(Boolean).join(' ')
}

/** What somebody hears of a point. */
export function comparisonText({ label, value, previous, previousLabel }: ComparisonPoint, unit: string): string {
  const before = previous === null ? '' : `; ${previousLabel}: ${formatChartValue(previous, unit)}`
  return `${label}: ${formatChartValue(value, unit)}${before}`
}

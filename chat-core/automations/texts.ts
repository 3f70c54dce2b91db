/** How channels that report by themselves are told about. */
import type { GrowthPreview, GrowthSetup, MorningBriefReport, ReportCoverage, ReportRun } from '../api/automations.ts'
import { dayMonth, formatClock } from '../text/dates.ts'

/** "05.03. 07:00". */
export function reportDateText(time: string): string {
  if (!time) return '—'
  const day = dayMonth(time)
  // The dot after the date is added here. A time that gives no day is shown just as it came, so
  // the reader still sees something.
  return day ? `${day}. ${formatClock(time)}` : time
}

const reportRunStatusWords = new Map([
  ['posted', 'levert'],
  ['duplicate', 'allerede levert'],
  ['quiet', 'rolig dag — ingen melding'],
  ['skipped', 'hoppet over'],
  ['failed', 'feilet'],
])
/**
 * A status without a word of its own is shown raw, so a new one from the server still reads as
 * something.
 */
const statusWord = (status: string) => reportRunStatusWords.get(status) ?? status

export function reportRunStatusText(
  { last_error, last_run_at, last_run_status }: Pick<MorningBriefReport, 'last_error' | 'last_run_at' | 'last_run_status'>,
): string {
  if (!last_run_at) return 'Ikke kjørt ennå.'
  // An empty last_error adds nothing, because '' && … is ''. It has to be a string: null would be
  // printed as the word.
  return `Siste kjøring ${reportDateText(last_run_at)}: ${statusWord(last_run_status)}${last_error && ` — ${last_error}`}`
}

export function reportNextRunText({ enabled, next_run_at }: Pick<MorningBriefReport, 'enabled' | 'next_run_at'>): string {
  // Pause is looked at first, so a next_run_at still set on a paused report is not promised to
  // anybody.
  if (!enabled) return 'På pause.'
  return next_run_at ? `Neste kjøring ${reportDateText(next_run_at)}.` : 'Ingen kjøring planlagt.'
}

/** What the newest brief was made of; '' when there is nothing to say. */
export function reportCoverageText(coverage: ReportCoverage | null): string {
  if (!coverage) return ''
  const { ai_status, compared_with, complete, own_time_unknown } = coverage
  // '2025-03-04' gives month '03' and day '04', shown as "04.03.". Anything else falls back to [],
  // which leaves day undefined and drops that part.
  const [, month, day] = /^\d{4}-(\d\d)-(\d\d)/.exec(compared_with) ?? []
  const parts = [
    day && `sammenlignet med ${day}.${month}.`,
    !complete && 'ufullstendig grunnlag',
    own_time_unknown > 0 && `${own_time_unknown} saker uten ventetidsmåling`,
    ai_status === 'fallback' && 'faktarapport — AI-vurderingen ble ikke godkjent',
    ai_status === 'skipped' && 'AI av',
  ].filter(Boolean)
  return parts.length > 0 ? `Dekning: ${parts.join('; ')}.` : ''
}

/** What became of "Kjør nå". */
export function reportRunText({ error, status }: ReportRun): string {
  if (status === 'posted') return 'Dagens brief er postet i kanalen.'
  if (status === 'duplicate') return 'Dagens brief var allerede postet — ingen ny melding.'
  if (status === 'quiet') return 'Rolig dag — ingen melding med dagens innstillinger.'
  // The statuses with a sentence of their own have returned by now. A failed run with the error
  // "X" reads "Kjøringen feilet: X."
  return `Kjøringen ${statusWord(status)}${error && `: ${error}`}.`
}

/** "Versjon 4 · sist endret av Ingrid Aune." */
export const revisionText = (name: string, { revision, updated_by }: { revision: number; updated_by: string }): string =>
  `${name} ${revision}${updated_by && ` · sist endret av ${updated_by}`}.`

export function growthReachText({ measured_on }: GrowthPreview): string {
  // Filtering before the join keeps an empty measured_on from leaving a stray space before the
  // comma.
  return `${['signaler ville nådd denne kanalen', measured_on].filter(Boolean).join(' ')}, med innstillingene under.`
}

/** What the last delivery brought; '' before the first. */
export function growthRunText({ failed, last_run_on, sent, summarised }: GrowthSetup['state']): string {
  if (!last_run_on) return ''
  // The sent count stands even at 0, while the others show only above it: 3, 0 and 1 give "3
  // sendt, 1 feilet".
  const parts = [`${sent} sendt`, summarised > 0 && `${summarised} oppsummert`, failed > 0 && `${failed} feilet`]
  return `Siste kjøring ${last_run_on}: ${parts.filter(Boolean).join(', ')}.`
}

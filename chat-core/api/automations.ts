/**
 * Channels into which the server writes by itself: notices about operations, signals about customers, and a brief every
 * morning. The server describes the settings of each as a list of controls.
 */
import { asText, isRecord, recordOf } from '../values.ts'
import type { ApiClient, RequestOptions } from './client.ts'
import { parseRef } from './refs.ts'
import type { ConversationRef } from './types.ts'

export type ControlOption = { value: string | number; label: string }

/** One setting, as a newer or an older server may describe it: only the texts are certain. */
export type ServerControlSpec = {
  key: string
  /** `toggle`, `multi`, `choice`, `number`, `tags`, `numbers`, or one that we don't know yet. */
  kind: string
  label: string
  hint: string
  value: unknown
  options: readonly ControlOption[]
  /** Stands in the place of an empty list. */
  empty_label: string
  step: unknown
  suffix: string
  /** The heading under which it stands. */
  section: string
}

/** New values by the keys of their controls. */
export type SettingsPatch = Readonly<Record<string, unknown>>

/** What came out of a save: short lines tell what is different now. */
export type Saved<Settings> = { settings: Settings; changed: readonly string[] }

/** What the settings of all channels have. */
export type ChannelSettings = { menu: { controls: readonly ServerControlSpec[] } }

export type NoticeChannel = {
  menu: { source_hint: string; environment_label: string; controls: readonly ServerControlSpec[] }
}

/** Settings that several may change: who saves names the revision that was changed, and an older one is refused. */
type Shared = ChannelSettings & { revision: number; updated_by: string; can_change: boolean }

export type GrowthSetup = Shared & {
  state: { last_run_on: string; sent: number; summarised: number; failed: number }
}

export type GrowthPreview = {
  current: number
  total: number
  measured_on: string
  churn_suppressed: boolean
  churn_reason: string
}

export type GrowthSuggestion = {
  understood: string
  preview: { sentence: string; removed: readonly { name: string; signal_label: string }[] }
  changed: readonly string[]
  /** What of the wish can't be expressed by settings. */
  unsupported: string
  config: SettingsPatch
  revision: number | null
}

export type ReportCoverage = { compared_with: string; complete: boolean; own_time_unknown: number; ai_status: string }

export type MorningBriefReport = Shared & {
  enabled: boolean
  next_run_at: string
  last_run_at: string
  last_run_status: string
  last_error: string
  /** Of the newest run. */
  coverage: ReportCoverage | null
}

export type ReportPreview = { body: string; would_post: boolean }
export type ReportRun = { status: string; error: string }

export async function getNoticeSettings(client: ApiClient, ref: ConversationRef): Promise<NoticeChannel> {
  const { call, id, options } = of(client, ref)
  return readNotices(await call.get(`/api/team-chat/notices/${id}`, options))
}

export async function saveNoticeSettings(
  client: ApiClient,
  ref: ConversationRef,
  patch: SettingsPatch,
): Promise<Saved<NoticeChannel>> {
  const { call, id, options } = of(client, ref)
  return saved(await call.patch(`/api/team-chat/notices/${id}`, patch, options), readNotices)
}

export async function getGrowthSettings(client: ApiClient, ref: ConversationRef): Promise<GrowthSetup> {
  const { call, path, options } = of(client, ref)
  return readGrowth(await call.get(path('growth'), options))
}

export async function saveGrowthSettings(
  client: ApiClient,
  ref: ConversationRef,
  patch: SettingsPatch,
  revision: number,
): Promise<Saved<GrowthSetup>> {
  const { call, path, options } = of(client, ref)
  return saved(await call.patch(path('growth'), { ...patch, revision }, options), readGrowth)
}

/** Gives the channel settings of its own, in place of those that hold for all. */
export async function enableGrowth(client: ApiClient, ref: ConversationRef): Promise<GrowthSetup> {
  const { call, path, options } = of(client, ref)
  return readGrowth(await call.post(path('growth'), {}, options))
}

/** What the settings as they stand would let through of today's signals. */
export async function previewGrowth(client: ApiClient, ref: ConversationRef): Promise<GrowthPreview> {
  const { call, path, options } = of(client, ref)
  const preview = part(await call.post(path('growth/preview'), {}, { ...options, ...patient }), 'preview')
  const { current, total } = preview
  if (typeof current !== 'number' || typeof total !== 'number') throw new Error()
  return {
    current,
    total,
    measured_on: asText(preview.measured_on),
    churn_suppressed: preview.churn_suppressed === true,
    churn_reason: asText(preview.churn_reason),
  }
}

/** Turns a wish into settings, without changing any. `share` shows the suggestion to all in the channel. */
export async function askGrowth(
  client: ApiClient,
  ref: ConversationRef,
  question: string,
  share: boolean,
): Promise<GrowthSuggestion> {
  const { call, path, options } = of(client, ref)
  const body = { question, ...(share && { post_card: true }) }
  const suggestion = part(await call.post(path('growth/ask'), body, { ...options, ...patient }), 'suggestion')
  const preview = isRecord(suggestion.preview) ? suggestion.preview : {}
  return {
    understood: asText(suggestion.understood),
    preview: {
      sentence: asText(preview.sentence),
      removed: records(preview.removed).map(({ name, signal_label }) => ({
        name: asText(name),
        signal_label: asText(signal_label),
      })),
    },
    changed: texts(suggestion.changed),
    unsupported: asText(suggestion.unsupported),
    config: isRecord(suggestion.config) ? suggestion.config : {},
    revision: typeof suggestion.revision === 'number' ? suggestion.revision : null,
  }
}

export async function getReportSettings(client: ApiClient, ref: ConversationRef): Promise<MorningBriefReport> {
  const { call, path, options } = of(client, ref)
  return readReport(await call.get(path('report'), options))
}

export async function saveReportSettings(
  client: ApiClient,
  ref: ConversationRef,
  patch: SettingsPatch,
  revision: number,
): Promise<Saved<MorningBriefReport>> {
  const { call, path, options } = of(client, ref)
  return saved(await call.patch(path('report'), { ...patch, revision }, options), readReport)
}

export async function previewReport(client: ApiClient, ref: ConversationRef): Promise<ReportPreview> {
  const { call, path, options } = of(client, ref)
  const { body, would_post } = part(await call.post(path('report/preview'), {}, { ...options, ...patient }), 'preview')
  return { body: asText(body), would_post: would_post !== false }
}

/** Posts today's brief, once a day. */
export async function runReport(
  client: ApiClient,
  ref: ConversationRef,
): Promise<{ report: MorningBriefReport; run: ReportRun }> {
  const { call, path, options } = of(client, ref)
  const answer = await call.post(path('report/run'), {}, { ...options, ...patient })
  const { error, status } = part(answer, 'run')
  return { report: readReport(answer), run: { status: asText(status), error: asText(error) } }
}

/** A model or a whole report stands behind these. Given up early, a brief that was posted would count as failed. */
const patient = { timeoutMs: 120_000 }

function of(client: ApiClient, ref: ConversationRef) {
  const { company, id: channel } = parseRef(ref, client.company)
  const id = encodeURIComponent(channel)
  const options: RequestOptions = { query: { company }, asReceived: true }
  return {
    call: client.forCompany(company),
    id,
    options,
    path: (what: string) => `/api/team-chat/conversations/${id}/${what}`,
  }
}

const texts = (value: unknown): string[] => (Array.isArray(value) ? value.map(asText).filter(Boolean) : [])
const count = (value: unknown): number => (typeof value === 'number' ? value : 0)
const records = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : [])

/** An answer without what was asked for has no text for the person, so the screens use their own. */
function part(answer: unknown, name: string): Readonly<Record<string, unknown>> {
  const found = isRecord(answer) ? answer[name] : undefined
  if (!isRecord(found)) throw new Error()
  return found
}

function saved<Settings>(answer: unknown, read: (answer: unknown) => Settings): Saved<Settings> {
  return { settings: read(answer), changed: isRecord(answer) ? texts(answer.changed) : [] }
}

/** One bad control takes none of the others away. */
function readMenu(raw: unknown) {
  const menu = recordOf(raw)
  const controls = records(menu.controls).filter(({ key }) => asText(key)).map((control): ServerControlSpec => ({
    key: asText(control.key),
    kind: asText(control.kind),
    label: asText(control.label) || asText(control.key),
    hint: asText(control.hint),
    value: control.value,
    options: records(control.options).flatMap(({ label, value }) =>
      (typeof value === 'string' || typeof value === 'number' ? [{ value, label: asText(label) || asText(value) }] : [])),
    empty_label: asText(control.empty_label),
    step: control.step,
    suffix: typeof control.suffix === 'string' ? control.suffix : '',
    section: asText(control.section),
  }))
  return { source_hint: asText(menu.source_hint), environment_label: asText(menu.environment_label), controls }
}

const readNotices = (answer: unknown): NoticeChannel => ({ menu: readMenu(part(answer, 'channel').menu) })

const readShared = ({ can_change, menu, revision, updated_by }: Readonly<Record<string, unknown>>): Shared => ({
  menu: readMenu(menu),
  revision: count(revision),
  updated_by: asText(updated_by),
  can_change: can_change === true,
})

function readGrowth(answer: unknown): GrowthSetup {
  const growth = part(answer, 'growth')
  const state = isRecord(growth.state) ? growth.state : {}
  return {
    ...readShared(growth),
    state: {
      last_run_on: asText(state.last_run_on),
      sent: count(state.sent),
      summarised: count(state.summarised),
      failed: count(state.failed),
    },
  }
}

function readReport(answer: unknown): MorningBriefReport {
  const report = part(answer, 'report')
  const [run] = records(report.runs)
  const coverage = run && isRecord(run.coverage) ? run.coverage : {}
  return {
    ...readShared(report),
    enabled: report.enabled === true,
    next_run_at: asText(report.next_run_at),
    last_run_at: asText(report.last_run_at),
    last_run_status: asText(report.last_run_status),
    last_error: asText(report.last_error),
    coverage: run ? {
      compared_with: asText(coverage.compared_with),
      complete: coverage.complete !== false,
      own_time_unknown: count(coverage.own_time_unknown),
      ai_status: asText(run.ai_status),
    } : null,
  }
}

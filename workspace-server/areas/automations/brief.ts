/*
 * Writes the morning summary of a reporting channel, works out when the next one is due and logs
 * the runs. runDueBriefs picks the channels whose stored time has passed, moves that time on and
 * hands each to runBrief, which gets the text from writeBrief, posts it through `report` and logs
 * the outcome with addRun. The log is also what stops a second post on the same day, so posting
 * and logging belong together.
 */
import { calendarAddDays, calendarWeekday } from '../../../common/calendarDays.ts'
import type { Conversation } from '../../core/conversations.ts'
import type { Core } from '../../core/core.ts'
import { dayIn, nextTime, timeIn, TIMEZONE } from '../../core/norwegianTime.ts'
import { report, valuesOf, type ReportingChannel } from './channels.ts'
import type { Setting, Values } from './settings.ts'

const PARTS = [
  { value: 'tours', label: 'Turer' },
  { value: 'delays', label: 'Forsinkelser' },
  { value: 'customers', label: 'Kunder som venter' },
]

export const BRIEF_SETTINGS: readonly Setting[] = [
  { key: 'enabled', kind: 'toggle', label: 'Lever hver arbeidsdag kl. 07:00', first: true },
  {
    key: 'parts',
    kind: 'multi',
    label: 'Dekker',
    options: PARTS,
    empty_label: 'Ingenting, så briefen blir tom.',
    first: PARTS.map(({ value }) => value),
  },
  { key: 'lines', kind: 'number', label: 'Linjer om hver ting', hint: 'Resten telles bare.', first: 3 },
]

/**
 * Null when the toggle is off. runDueBriefs selects with `next_run_at <= ?`, which NULL never
 * meets, so such a channel is left alone.
 */
export const nextBrief = ({ clock }: Core, { enabled }: Values): string | null =>
  enabled ? clock.iso(nextTime('weekdays:07:00', clock.now())!) : null

export type Run = { at: string; status: string; error: string | null; coverage: string; ai_status: string }

export const runsOf = ({ db }: Core, id: string) =>
  db.all<Run>('SELECT * FROM brief_runs WHERE conversation_id = ? ORDER BY at DESC LIMIT 10', id)

type Line = { conversation_id: string; title: string; body: string; email: string; role: string }

/** The working day before the one of a brief. */
function dayBefore(at: number): string {
  const today = dayIn(TIMEZONE, at)
  // Weekdays count from 0 for Monday. Monday goes back 3 days and Sunday (6) goes back 2, both to
  // Friday; Saturday gets there with the 1 that the other days use.
  const back = calendarWeekday(today) === 0 ? 3 : calendarWeekday(today) === 6 ? 2 : 1
  return calendarAddDays(today, -back)
}

/** What was said since the day before where the whole company or its customers are; other groups keep to themselves. */
export function writeBrief(core: Core, channel: ReportingChannel, { company }: Conversation) {
  const { clock, db } = core
  const values = valuesOf(channel)
  // The join on members drops messages whose sender has left the conversation, and gives the role
  // that `newest` needs. The brief's own channel is left out, or it would sum up earlier briefs.
  // `newest` also counts on the latest message coming last.
  const lines = db.all<Line>(
    `SELECT m.conversation_id, c.title, m.body, m.sender AS email, s.role FROM messages m
     JOIN conversations c ON c.id = m.conversation_id
     JOIN members s ON s.conversation_id = c.id AND s.email = m.sender
     WHERE c.company = ? AND c.mode IS NULL AND c.id <> ? AND m.deleted = 0 AND m.created_at >= ?
       AND (c.kind = 'channel' OR EXISTS (SELECT 1 FROM members g WHERE g.conversation_id = c.id AND g.role = 'guest'))
     ORDER BY m.created_at, m.seq`,
    company,
    channel.conversation_id,
    clock.iso(timeIn(TIMEZONE, `${dayBefore(clock.now())}T00:00`)),
  )
  const said = (words: RegExp) => lines.filter(({ body }) => words.test(body)).map(({ body }) => body)
  // A later entry replaces an earlier one with the same key, which leaves the last message of each
  // conversation. If a guest wrote that one, the customer counts as waiting.
  const newest = [...new Map(lines.map(line => [line.conversation_id, line])).values()]
  const found: Readonly<Record<string, string[]>> = {
    tours: said(/\b(henter|på vei|bil \d+|rut[ae]r?)\b/i),
    delays: said(/forsink|innstilt|kolonne|stengt|rekker/i),
    customers: newest.filter(({ role }) => role === 'guest').map(({ body, title }) => `${title}: «${body}»`),
  }
  // `fits` lets negative numbers through, and slice(0, -1) would keep all lines but the last,
  // hence the floor of 0. At 0 a section is just its label and count.
  const most = Math.max(0, values.lines as number)
  const parts = PARTS.filter(({ value }) => (values.parts as string[]).includes(value) && found[value]!.length > 0)
  const sections = parts.map(({ label, value }) => {
    const all = found[value]!.map(line => line.split('\n')[0]!)
    const rest = all.length - most
    // With 5 finds and `lines` at 3 this gives the label with 5, three bullets and «og 2 til».
    return [`${label}: ${all.length}`, ...all.slice(0, most).map(line => `• ${line}`), ...(most && rest > 0 ? [`• og ${rest} til`] : [])]
  })
  const isQuiet = sections.length === 0
  const body = ['☀️ God morgen! Dette har skjedd siden sist.', ...sections.map(lines => lines.join('\n'))].join('\n\n')
  return { body: isQuiet ? 'Ingenting å melde siden sist.' : body, would_post: !isQuiet }
}

/** Posts today's brief unless it is out already, or there is nothing to tell. */
export function runBrief(core: Core, channel: ReportingChannel): { status: string; error: null } {
  const { clock, conversations, db } = core
  const id = channel.conversation_id
  const today = dayIn(TIMEZONE, clock.now())
  // Only a posted run blocks another: after a quiet one, a later call on the same day may still
  // post.
  const isOut = runsOf(core, id).some(({ at, status }) => status === 'posted' && dayIn(TIMEZONE, Date.parse(at)) === today)
  if (isOut) return { status: 'duplicate', error: null }
  const conversation = conversations.find(id)!
  const { body, would_post } = writeBrief(core, channel, conversation)
  const status = would_post ? 'posted' : 'quiet'
  // Message and log row go in together, since a message without its row would be posted again at
  // the next call that day.
  db.transaction(() => {
    if (would_post) report(core, conversation, { body })
    addRun(core, id, { at: clock.iso(), status })
  })
  return { status, error: null }
}

export function addRun(core: Core, id: string, { at, error, status, ...coverage }: {
  at: string
  status: string
  error?: string
  own_time_unknown?: number
  complete?: boolean
}): void {
  // The spread comes last so that the caller's values win: { complete: false } turns `complete`
  // off and leaves own_time_unknown at 0. compared_with follows from `at`, not from the clock, so
  // runs that are dated back get their own day.
  const covered = { compared_with: dayBefore(Date.parse(at)), complete: true, own_time_unknown: 0, ...coverage }
  core.db.run(
    'INSERT INTO brief_runs (conversation_id, at, status, error, coverage, ai_status) VALUES (?, ?, ?, ?, ?, ?)',
    id,
    at,
    status,
    error,
    JSON.stringify(covered),
    // No language model is near: the brief is made of facts.
    'skipped',
  )
}

/** Briefs whose time has come. After a longer pause there is only today's. */
export function runDueBriefs(core: Core): void {
  const { clock, db } = core
  const due = db.all<ReportingChannel>(
    `SELECT * FROM reporting_channels WHERE kind = 'report' AND next_run_at <= ?`,
    clock.iso(),
  )
  for (const channel of due) {
    // First the next time, so that one that fails isn't tried at every call.
    const next = nextBrief(core, valuesOf(channel))
    // `next` is counted from now, not from the old time, so three missed mornings bring one brief.
    db.run('UPDATE reporting_channels SET next_run_at = ? WHERE conversation_id = ?', next, channel.conversation_id)
    runBrief(core, channel)
  }
}

/*
 * Stores which conversations the workspace reports into, with the settings, revision and next time
 * of each, and reads them back for the other modules. A row is tied to its conversation by id and
 * holds no company, so the list for a company goes through the conversations table. Settings are
 * kept as one JSON text, which valuesOf parses and saveValues replaces whole.
 */
import { ASSISTANT_EMAIL } from '../../../common/settings.ts'
import type { Conversation } from '../../core/conversations.ts'
import type { Core } from '../../core/core.ts'
import type { Database } from '../../core/database.ts'
import type { Values } from './settings.ts'

export const CHANNEL_TABLES = `
CREATE TABLE IF NOT EXISTS reporting_channels (
  conversation_id TEXT PRIMARY KEY, kind TEXT NOT NULL, label TEXT NOT NULL, settings TEXT, revision INTEGER NOT NULL DEFAULT 1,
  updated_by TEXT, next_run_at TEXT
);
CREATE TABLE IF NOT EXISTS brief_runs (
  conversation_id TEXT NOT NULL, at TEXT NOT NULL, status TEXT NOT NULL, error TEXT, coverage TEXT NOT NULL, ai_status TEXT NOT NULL
);
`

export type ChannelKind = 'notices' | 'growth' | 'report'

/** A conversation in which the workspace writes by itself. */
export type ReportingChannel = {
  conversation_id: string
  kind: ChannelKind
  label: string
  /** Null: those that hold for all. */
  settings: string | null
  revision: number
  updated_by: string | null
  next_run_at: string | null
}

export const findChannel = (db: Database, kind: ChannelKind, id: string) =>
  db.get<ReportingChannel>('SELECT * FROM reporting_channels WHERE kind = ? AND conversation_id = ?', kind, id)

/**
 * Null settings give an empty object, so whatever is read from it is undefined. writeBrief uses
 * `parts` as a list, so a report channel needs stored settings.
 */
export const valuesOf = ({ settings }: ReportingChannel): Values => JSON.parse(settings ?? '{}') as Values

/**
 * Neither checks nor merges: pass the full values that `change` returned. next_run_at stays as it
 * was, and runDueBriefs goes by that column, so a new `enabled` needs it set as well.
 */
export function saveValues(db: Database, id: string, values: Values, by: string): void {
  db.run(
    'UPDATE reporting_channels SET settings = ?, revision = revision + 1, updated_by = ? WHERE conversation_id = ?',
    JSON.stringify(values),
    by,
    id,
  )
}

/** Whatever a channel reports is said by the assistant. */
export const report = ({ messages }: Core, { company, id }: Conversation, message: { body: string; card?: unknown }) =>
  messages.post(ASSISTANT_EMAIL, company, id, message)

/** A company's channels, for the manifest of its app. */
export function channelLists({ db }: Core, company: string) {
  const all = db.all<ReportingChannel>(
    `SELECT r.* FROM reporting_channels r JOIN conversations c ON c.id = r.conversation_id WHERE c.company = ?
     ORDER BY r.rowid`,
    company,
  )
  const list = (kind: ChannelKind) => all.filter(channel => channel.kind === kind)
  // `enabled` says here whether the channel has settings of its own, not what its toggle holds.
  const automation = (id: string, channel: ReportingChannel) =>
    ({ conversation_id: id, label: channel.label, enabled: channel.settings !== null })
  return {
    notice_channels: list('notices').map(({ conversation_id, label }) => ({ conversation_id, source_label: label })),
    growth_channels: list('growth').map(channel => automation(channel.conversation_id, channel)),
    // Clients get bare ids and whole references.
    report_channels: list('report').map(channel => automation(`${company}:${channel.conversation_id}`, channel)),
  }
}

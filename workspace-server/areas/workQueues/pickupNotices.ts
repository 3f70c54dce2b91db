/*
 * Writes one drafted answer about an uncollected parcel to ai_entries. The caller gives ticket,
 * state and sending time, and the deadline, parcel number, subject and text are worked out from
 * those.
 */
import type { Database } from '../../core/database.ts'

export type Entry = {
  id: string
  automation: string
  company: string
  ticket_id: string
  state: string
  /** In seconds. */
  send_after: number
  response_by: string | null
  hubspot_message_id: string | null
  ticket_status_sync: string | null
  subject: string
  recipients: string
  text: string
}

const SENDER = ['parcels@ups.example']

/** A notice from UPS, with the answer that was drafted for it. */
export function addEntry(
  db: Database,
  company: string,
  automation: string,
  entry: Pick<Entry, 'ticket_id' | 'state' | 'send_after'> & Partial<Entry>,
): void {
  // Five days after sending, as a UTC date. The sum is in seconds and Date wants milliseconds: a
  // send_after of 0 gives 1970-01-06.
  const deadline = new Date((entry.send_after + 5 * 86_400) * 1000).toISOString().slice(0, 10)
  const parcel = `1Z 99A 0W${entry.ticket_id}`
  const lines = [
    'Hi,', '', `Parcel ${parcel} has not been picked up yet. We have told the receiver.`, `Please keep it until ${deadline}.`, '',
    'Kind regards', 'Fjordfrakt Transport',
  ]
  // The id joins ticket and sending time, so one ticket can have several entries if their times
  // differ. Subject, recipients and text come from here, even if entry carries its own.
  db.run(
    `INSERT INTO ai_entries (id, automation, company, ticket_id, state, send_after, response_by, hubspot_message_id,
       ticket_status_sync, subject, recipients, text) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    `ups-${entry.ticket_id}-${entry.send_after}`,
    automation,
    company,
    entry.ticket_id,
    entry.state,
    entry.send_after,
    deadline,
    entry.hubspot_message_id,
    entry.ticket_status_sync,
    `Re: Parcel not picked up · ${parcel}`,
    JSON.stringify(SENDER),
    lines.join('\n'),
  )
}

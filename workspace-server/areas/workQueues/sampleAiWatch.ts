/*
 * Fills the tables for automated answers with a policy and a run of assessments for two companies,
 * then adds one automation with its entries for the haulier. Entries go through addEntry, which
 * builds their text. The full size adds more assessments and a long tail of sent entries.
 */
import type { Core, Example } from '../../core/core.ts'
import { addEntry } from './pickupNotices.ts'

const STATES = ['prepared', 'manual', 'shadow', 'failed', 'awaiting_delivery']
const CATEGORIES = ['Hvor er pakken?', 'Endre levering', 'Reklamasjon', 'Faktura', 'Allergener']

/** Both companies have a pilot; the haulier's parcels that nobody fetches are answered by themselves. */
export function sampleAiWatch({ clock, db }: Core, { size }: Example): void {
  const now = clock.now()
  for (const company of ['solbakken', 'fjordfrakt']) {
    const policy = { paused: false, revision: 4, max_discount: 10, tone: 'vennlig' }
    db.run('INSERT INTO ai_policies (company, policy) VALUES (?, ?)', company, JSON.stringify(policy))
    for (let number = 0; number < (size === 'full' ? 60 : 6); number += 1) {
      // The steps spread the values: number 0 is 4 minutes old and number 1 is 41. Doubling the
      // number walks the five categories as 0, 2, 4, 1, 3. Numbers 3, 7, 11 and so on have no
      // case.
      db.run(
        `INSERT INTO ai_assessments (id, company, state, created_at, policy_revision, category, case_id)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
        `${company}-${number}`,
        company,
        STATES[number % STATES.length],
        clock.iso(now - (number * 37 + 4) * 60_000),
        number < 20 ? 4 : 3,
        CATEGORIES[(number * 2) % CATEGORIES.length],
        number % 4 === 3 ? null : `kundesak-${number}`,
      )
    }
  }

  const ups = 'ups_pickup_notice'
  // No columns are named, so the values must follow the order of the table.
  db.run(`INSERT INTO ai_automations VALUES ('fjordfrakt', ?, 'full_auto', 600, 7)`, ups)
  // Entries count in seconds, while the clock gives milliseconds.
  const seconds = Math.floor(now / 1000)
  // Negative minutes lie in the past, so pending entries get a time ahead and the others one
  // behind.
  const add = (ticket: number, state: string, minutes: number, more = {}) =>
    addEntry(db, 'fjordfrakt', ups, { ticket_id: String(ticket), state, send_after: seconds + minutes * 60, ...more })
  add(48_231, 'pending', 2)
  add(48_232, 'pending', 9)
  add(48_228, 'shadow', -50)
  add(48_227, 'manual', -60)
  add(48_226, 'cancelled', -70)
  add(48_225, 'dispatching', -75)
  add(48_224, 'sent', -80, { hubspot_message_id: 'hs-48224', ticket_status_sync: 'updated' })
  add(48_223, 'delivery_unknown', -90)
  add(48_222, 'needs_review', -95)
  // Tickets run down from 48200 to 48151, clear of those above. Numbers divisible by 9 have no
  // ticket status sync.
  for (let number = 0; size === 'full' && number < 50; number += 1) {
    add(48_200 - number, 'sent', -120 - number * 30, { hubspot_message_id: `hs-${number}`, ticket_status_sync: number % 9 ? 'updated' : null })
  }
}

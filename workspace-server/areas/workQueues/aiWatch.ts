/*
 * Shows how an AI pilot has judged customers' cases, and keeps a queue of automatic answers that
 * can be stopped until their time comes. No timer moves the queue: settle() brings it up to date
 * whenever an automation is read, saved or has an answer cancelled. Policies and automations carry
 * a revision, and a save based on an old one is turned away. The queue's times are whole seconds,
 * not milliseconds.
 */
import { Refusal } from '../../core/answers.ts'
import { CommandEnded, type Command } from '../../core/commands.ts'
import type { Area, Call } from '../../core/core.ts'
import { text, whole } from '../../core/request.ts'
import { addEntry, type Entry } from './pickupNotices.ts'
import { sampleAiWatch } from './sampleAiWatch.ts'

type Policy = { paused?: boolean; revision: number }
/**
 * delay_seconds is the time from when an answer is queued until it leaves, in which it can be
 * stopped.
 */
type Automation = { company: string; id: string; mode: string; delay_seconds: number; revision: number }
/**
 * Under `full_auto` new answers are queued as `pending` and leave by themselves. The other two
 * names are used directly as the state of the entry, and settle() doesn't send those.
 */
const MODES = ['manual', 'shadow', 'full_auto']
/** HubSpot takes so long to say that an answer is there. */
const SENDING_S = 5
/**
 * The most entries in one listing; the counts beside them cover all.
 */
const SHOWN = 50

/** The pilot that judges customers' cases, and the answers that leave by themselves. */
export const aiWatchArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS ai_policies (company TEXT PRIMARY KEY, policy TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS ai_assessments (
  id TEXT PRIMARY KEY, company TEXT NOT NULL, state TEXT NOT NULL, created_at TEXT NOT NULL, policy_revision INTEGER,
  category TEXT NOT NULL, manual_override INTEGER NOT NULL DEFAULT 0, case_id TEXT
);
CREATE TABLE IF NOT EXISTS ai_automations (
  company TEXT NOT NULL, id TEXT NOT NULL, mode TEXT NOT NULL, delay_seconds INTEGER NOT NULL, revision INTEGER NOT NULL,
  PRIMARY KEY (company, id)
);
CREATE TABLE IF NOT EXISTS ai_entries (
  id TEXT PRIMARY KEY, automation TEXT NOT NULL, company TEXT NOT NULL, ticket_id TEXT NOT NULL, state TEXT NOT NULL,
  send_after INTEGER NOT NULL, response_by TEXT, hubspot_message_id TEXT, ticket_status_sync TEXT, subject TEXT NOT NULL,
  recipients TEXT NOT NULL, text TEXT NOT NULL
);
`,

  routes(app, { clock, commands, db, people }) {
    const companyOf = (c: Call) => {
      const company = text(c.req.query('company'))
      people.requireCompany(c.var.me, company)
      return company
    }
    const policyOf = (company: string) => {
      // Undefined when the company has no policy. Reading then answers that the pilot isn't set
      // up, while saving ends in a conflict.
      const row = db.get<{ policy: string }>('SELECT policy FROM ai_policies WHERE company = ?', company)
      return row && (JSON.parse(row.policy) as Policy)
    }

    app.get('/api/cs-ai/monitor', c => {
      const events = db.all<{ company: string; manual_override: number }>(
        'SELECT * FROM ai_assessments WHERE company = ? ORDER BY created_at DESC LIMIT 100',
        companyOf(c),
      )
      // The table holds the override as 0 or 1, and clients get a boolean.
      const shown = events.map(({ company: _company, manual_override, ...event }) =>
        ({ ...event, manual_override: Boolean(manual_override) }))
      return c.json({ ok: true, events: shown })
    })
    app.get('/api/cs-ai/policy', c => {
      const policy = policyOf(companyOf(c))
      // A missing policy is an ordinary answer with ok false, while a missing automation is
      // refused with 409.
      return c.json(policy ? { ok: true, policy } : { ok: false, error: 'Piloten er ikke satt opp.' })
    })

    /** Whatever isn't confirmed hasn't been done, so the same key may try again. */
    const control = (type: string, work: (me: string, command: Command) => void) =>
      commands.handle(type, { work, triesAgainAfter: ['conflict', 'failed', 'rejected'] })

    control('cs.policy.save', (me, { company, payload }) => {
      const policy = payload.policy as Policy | undefined
      const now = policyOf(company)
      if (!people.isAdministrator(me)) throw new CommandEnded('rejected', 'Bare administratorer kan endre reglene.')
      // A missing policy in the payload has no revision and ends here too. The save only replaces
      // a policy and never creates the first one.
      if (!now || policy?.revision !== now.revision) throw new CommandEnded('conflict', 'Reglene er endret siden.')
      // The revision is set after the spread, so the client's own number can't win. When revision
      // 4 is saved it becomes 5, and a second client that still holds 4 gets a conflict.
      const saved = JSON.stringify({ ...policy, revision: now.revision + 1 })
      db.run('UPDATE ai_policies SET policy = ? WHERE company = ?', saved, company)
    })
    control('cs.case.take_over', (_me, { company, payload }) => {
      const sql = 'UPDATE ai_assessments SET manual_override = 1 WHERE company = ? AND case_id = ?'
      // Marks every assessment of the case. When no row matches, the command is rejected.
      if (!db.run(sql, company, text(payload.case_id))) throw new CommandEnded('rejected', 'Saken finnes ikke.')
    })

    const automationOf = (company: string, id: string) => {
      const automation = db.get<Automation>('SELECT * FROM ai_automations WHERE company = ? AND id = ?', company, id)
      if (!automation) throw new Refusal(409, 'Automasjonen er ikke satt opp.', { code: 'automation_not_configured' })
      return automation
    }

    // The same unit as send_after, which the comparisons below depend on.
    const seconds = () => Math.floor(clock.now() / 1000)
    /** Nobody can stop it any more. */
    const hasLeft = ({ send_after, state }: Entry) => state === 'pending' && send_after <= seconds()

    /** What has happened by now: answers leave when their time has come, and UPS sends a notice now and then. */
    const settle = ({ company, id, mode, delay_seconds: delay }: Automation) => {
      const now = seconds()
      // An answer with send_after 1000 can be stopped until 999, is shown as `dispatching` from
      // 1000 to 1004, and becomes `sent` here from 1005 on.
      db.run(
        `UPDATE ai_entries SET state = 'sent', hubspot_message_id = 'hs-' || id, ticket_status_sync = 'updated'
         WHERE company = ? AND automation = ? AND state = 'pending' AND send_after <= ?`,
        company,
        id,
        now - SENDING_S,
      )
      // Looks at all the company's entries, so its automations share one interval. An empty table
      // gives null, which becomes 0, and the first entry is then added at once.
      const newest = db.get<{ at: number }>('SELECT max(send_after) AS at FROM ai_entries WHERE company = ?', company)?.at ?? 0
      // If the newest send_after is 1000, the next entry can come from 1600. With a delay of 60 it
      // gets send_after 1660, and the one after that waits until 2260. One call adds at most one
      // entry, however long the pause has been. The constant stands at the end of the module,
      // which works because settle() runs only when a request or command comes.
      if (newest + NOTICE_EVERY_S > now) return
      // The ticket number runs from 48300 to 48999 and then starts again: at second 1500 it is
      // 48400. Different entries may therefore have the same one.
      addEntry(db, company, id, {
        ticket_id: String(48_300 + (now % 700)),
        state: mode === 'full_auto' ? 'pending' : mode,
        send_after: now + delay,
      })
    }

    app.get('/api/cs-ai/automations/:id', c => {
      const automation = automationOf(companyOf(c), c.req.param('id'))
      const { company, id, mode, delay_seconds, revision } = automation
      // Has to come before the reads below, or they would show answers as waiting that have
      // already been sent.
      settle(automation)
      const entryId = c.req.query('entry_id')
      if (entryId) {
        const entry = db.get<Entry>('SELECT * FROM ai_entries WHERE company = ? AND id = ?', company, entryId)
        // The text is given out only while the answer can still be stopped. An unknown id gives
        // available false and not an error.
        const available = entry !== undefined && ['pending', 'shadow', 'manual'].includes(entry.state) && !hasLeft(entry)
        return c.json({
          ok: true,
          entry_id: entryId,
          available,
          ...(available && {
            subject: entry.subject, recipients: JSON.parse(entry.recipients) as unknown, text: entry.text, truncated: false,
          }),
        })
      }
      // Counts the stored states, so an answer listed below as `dispatching` is still counted as
      // `pending`.
      const counts = db.all<{ state: string; count: number }>(
        'SELECT state, count(*) AS count FROM ai_entries WHERE company = ? AND automation = ? GROUP BY state',
        company,
        id,
      )
      const entries = db.all<Entry>(
        'SELECT * FROM ai_entries WHERE company = ? AND automation = ? ORDER BY send_after DESC LIMIT ?',
        company,
        id,
        SHOWN,
      )
      // `total` is the sum of the counts and can be larger than the number of entries listed.
      return c.json({
        ok: true,
        policy: { mode, delay_seconds, revision },
        counts: Object.fromEntries(counts.map(({ state, count }) => [state, count])),
        entries: entries.map(entry => ({
          id: entry.id,
          ticket_id: entry.ticket_id,
          state: hasLeft(entry) ? 'dispatching' : entry.state,
          send_after: entry.send_after,
          response_by: entry.response_by,
          hubspot_message_id: entry.hubspot_message_id,
          ticket_status_sync: entry.ticket_status_sync,
        })),
        total: counts.reduce((sum, { count }) => sum + count, 0),
      })
    })

    control('cs.automation.policy.save', (_me, { company, payload }) => {
      const automation = automationOf(company, text(payload.automation_id))
      const [mode, delay] = [text(payload.mode), whole(payload.delay_seconds)]
      // Done under the old mode and delay, so answers already due are marked as sent before the
      // rules change.
      settle(automation)
      // A delay of 0 is refused as well, so there is always some time to stop an answer.
      if (!MODES.includes(mode) || !delay) throw new CommandEnded('rejected', 'Ukjent modus eller stoppvindu.')
      if (payload.expected_revision !== automation.revision) throw new CommandEnded('conflict', 'Reglene er endret siden.')
      db.run(
        'UPDATE ai_automations SET mode = ?, delay_seconds = ?, revision = revision + 1 WHERE company = ? AND id = ?',
        mode,
        delay,
        company,
        automation.id,
      )
      // A new delay alone doesn't move answers already waiting; they keep their send_after.
      if (mode === automation.mode) return
      // After a change of mode, waiting answers no longer leave by themselves, whichever mode is
      // the new one. Those whose time has come stay `pending`, and settle() marks them as sent.
      db.run(
        `UPDATE ai_entries SET state = 'manual' WHERE company = ? AND automation = ? AND state = 'pending' AND send_after > ?`,
        company,
        automation.id,
        seconds(),
      )
    })
    control('cs.automation.cancel', (_me, { company, payload }) => {
      const automation = automationOf(company, text(payload.automation_id))
      settle(automation)
      // The test stands in the update itself, so an answer is changed only if it can still be
      // stopped at that moment. `shadow` and `manual` can be cancelled at any time, `pending` only
      // before send_after.
      const stopped = db.run(
        `UPDATE ai_entries SET state = 'cancelled' WHERE company = ? AND automation = ? AND id = ?
         AND (state IN ('shadow', 'manual') OR state = 'pending' AND send_after > ?)`,
        company,
        automation.id,
        text(payload.entry_id),
        seconds(),
      )
      // An entry that is unknown or already cancelled ends here too, with the same message.
      if (!stopped) throw new CommandEnded('rejected', 'Svaret er allerede under utsending.')
    })
  },

  sample: sampleAiWatch,
}

/** So long after the last answer left, the next notice comes. */
const NOTICE_EVERY_S = 600

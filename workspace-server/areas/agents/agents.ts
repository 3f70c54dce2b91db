/*
 * Stores agents, serves the routes that list, create, pause, delete and run them, and checks those
 * whose time has come. Creating one turns its schedule into next_at, which is all the chore looks
 * at to find due agents. Both the chore and a forced run hand the row to checkAgent, which
 * searches, writes and records the outcome. Changes go through ownAgent, so they reach only the
 * caller's own agents.
 */
import { Refusal } from '../../core/answers.ts'
import type { Area, Call } from '../../core/core.ts'
import { nextTime } from '../../core/norwegianTime.ts'
import { optionalText, readBody, text } from '../../core/request.ts'
import { newSecret } from '../../core/secrets.ts'
import { answerOwners } from './answering.ts'
import { checkAgent, type Agent } from './checking.ts'
import { AGENT_TEMPLATES, sampleAgents, scheduleText } from './sample.ts'
import { requirePlace, seatNuvra } from './writing.ts'

const BASE = '/api/team-chat/agents'
const MOST_OF_NAME = 120
const MOST_OF_INSTRUCTION = 4000

/** Watchers that people describe in words. They look when their time has come, and write what they find. */
export const agentsArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS agents (
  id TEXT PRIMARY KEY, company TEXT NOT NULL, owner TEXT NOT NULL, name TEXT NOT NULL, status TEXT NOT NULL,
  instruction TEXT NOT NULL, schedule TEXT NOT NULL, quiet INTEGER NOT NULL, template TEXT, conversation_id TEXT NOT NULL,
  own_thread INTEGER NOT NULL, shared INTEGER NOT NULL, last_error TEXT, next_at INTEGER, seen_event INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS agents_due ON agents (next_at);
CREATE TABLE IF NOT EXISTS agent_reports (
  conversation_id TEXT NOT NULL, seq INTEGER NOT NULL, agent TEXT NOT NULL, PRIMARY KEY (conversation_id, seq)
) WITHOUT ROWID;
`,

  routes(app, core) {
    const { chores, clock, conversations, db, events, people } = core

    const companyOf = (c: Call) => {
      const company = text(c.req.query('company'))
      people.requireCompany(c.var.me, company)
      return company
    }
    // Id, company and owner are matched in one query, so a colleague's agent and an unknown id
    // give the same 404.
    const ownAgent = (c: Call) => {
      const agent = db.get<Agent>(
        'SELECT * FROM agents WHERE id = ? AND company = ? AND owner = ?', c.req.param('id'), companyOf(c), c.var.me)
      if (!agent) throw new Refusal(404, 'Agenten finnes ikke.')
      return agent
    }

    app.get(BASE, c => {
      // Lists the caller's own agents, shared ones, and those writing where the caller is still a
      // member. The comparison a.owner <> ? is 0 for own agents, which puts them first, and names
      // decide within each half.
      const rows = db.all<Agent & { reports: number }>(
        `SELECT a.*, (SELECT count(*) FROM agent_reports r WHERE r.agent = a.id) AS reports FROM agents a
         WHERE a.company = ? AND (a.owner = ? OR a.shared = 1 OR EXISTS (SELECT 1 FROM members m
           WHERE m.conversation_id = a.conversation_id AND m.email = ? AND m.left_at IS NULL))
         ORDER BY a.owner <> ?, a.name`,
        companyOf(c), c.var.me, c.var.me, c.var.me,
      )
      return c.json({
        agents: rows.map(row => ({
          agent_id: row.id,
          name: row.name,
          status: row.status,
          instruction: row.instruction,
          schedule: row.schedule,
          schedule_text: scheduleText(row.schedule),
          quiet: row.quiet === 1,
          report_count: row.reports,
          last_error: row.last_error,
          conversation_id: row.conversation_id,
          mine: row.owner === c.var.me,
          owner_email: row.owner,
        })),
      })
    })

    app.get(`${BASE}/templates`, c => {
      // Called for its check alone; the templates are the same for all companies.
      companyOf(c)
      return c.json({ templates: AGENT_TEMPLATES })
    })

    app.post(BASE, async c => {
      const company = companyOf(c)
      const body = await readBody(c)
      const [name, instruction] = [text(body.name).trim(), text(body.instruction).trim()]
      const schedule = text(body.schedule)
      if (!name || name.length > MOST_OF_NAME) throw new Refusal(400, 'Agenten trenger et navn på én linje.')
      if (!instruction || instruction.length > MOST_OF_INSTRUCTION) throw new Refusal(400, 'Si hva agenten skal følge med på.')
      // Undefined means the schedule can't be read. Null is a valid answer, for an agent that runs
      // only when asked, so the test must not be for falsiness.
      const nextAt = nextTime(schedule, clock.now())
      if (nextAt === undefined) throw new Refusal(400, 'Ukjent tidspunkt.')
      const target = optionalText(body.conversation_id)
      // Asked before anything is written, so a refused place leaves nothing behind.
      if (target) requirePlace(core, c.var.me, company, target)
      // Thread, seat and agent are made together: if the insert fails, no empty thread remains.
      const id = db.transaction(() => {
        const place = target ?? conversations.create(c.var.me, { company, kind: 'group', title: name, members: [] }).id
        seatNuvra(core, conversations.find(place)!)
        // An agent is quiet unless the body says false outright. With no target it owns the new
        // thread, and owners get answers only in such threads. The newest event is read after the
        // conversation was made, so all that came before counts as seen.
        db.run(
          `INSERT INTO agents (id, company, owner, name, status, instruction, schedule, quiet, template, conversation_id,
             own_thread, shared, next_at, seen_event) VALUES (?, ?, ?, ?, 'active', ?, ?, ?, ?, ?, ?, 0, ?, ?)`,
          newSecret().slice(0, 16), company, c.var.me, name, instruction, schedule, body.quiet !== false,
          optionalText(body.template), place, !target, nextAt, events.newest(),
        )
        return place
      })
      return c.json({ conversation: { conversation_id: id } })
    })

    app.patch(`${BASE}/:id`, async c => {
      const agent = ownAgent(c)
      const status = text((await readBody(c)).status)
      if (status !== 'active' && status !== 'paused') throw new Refusal(400, 'Ukjent status.')
      // A paused agent has no next_at and is never due. Resuming counts from now, so missed times
      // are not made up, but seen_event stays, and messages from the pause come in the next
      // report.
      db.run(
        'UPDATE agents SET status = ?, next_at = ? WHERE id = ?',
        status, status === 'active' ? nextTime(agent.schedule, clock.now()) : null, agent.id,
      )
      return c.json({})
    })

    app.delete(`${BASE}/:id`, c => {
      // Its thread and its rows in agent_reports stay, so other agents still don't take its old
      // reports for news.
      db.run('DELETE FROM agents WHERE id = ?', ownAgent(c).id)
      return c.json({})
    })

    app.post(`${BASE}/:id/run`, async c => {
      // Status and next_at are not looked at: a paused agent can be run by hand, and its schedule
      // doesn't move.
      const agent = ownAgent(c)
      const { force } = await readBody(c)
      // What is due was checked before this call.
      return c.json({ run: force === true ? checkAgent(core, agent) : { posted: false, error: '' } })
    })

    chores.add(() => {
      // In SQL a null next_at is never <= a number, which keeps out paused and manual agents.
      const due = db.all<Agent>('SELECT * FROM agents WHERE next_at <= ?', clock.now())
      for (const agent of due) {
        // Moved on before the check, so an agent whose check throws isn't due again at once.
        // Counting from now gives one run after a long gap: every:30m after three hours looks
        // once, not six times.
        db.run('UPDATE agents SET next_at = ? WHERE id = ?', nextTime(agent.schedule, clock.now()), agent.id)
        checkAgent(core, agent)
      }
    })
    answerOwners(core)
  },

  sample: sampleAgents,
}

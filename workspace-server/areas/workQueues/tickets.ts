/*
 * Lists a company's tickets, shows the history of one, and takes answers as a command that is
 * carried out apart from the routes. Both sides find a ticket through the same check on its
 * company. An answer becomes an event row with its idempotency key, which lets a repeated try see
 * that the first one got through. Certain words in an answer's text bring about failures, so the
 * retry paths can be tried out.
 */
import { Refusal } from '../../core/answers.ts'
import { CommandEnded } from '../../core/commands.ts'
import type { Area, Call } from '../../core/core.ts'
import { pageSize, text, whole } from '../../core/request.ts'
import { holds } from './cases.ts'
import { sampleTickets } from './sampleTickets.ts'

type Ticket = {
  hubspot_ticket_id: string
  company: string
  subject: string
  priority: string | null
  status: string | null
  /**
   * Stored as an INTEGER, hence the Boolean call before it is compared in list.
   */
  is_open: boolean
  owner: string | null
  hubspot_updated_at: string
  /** Threads that HubSpot doesn't hand out, with what it says of each. */
  thread_errors: string | null
  /** Why nobody can answer it from here. */
  reply_reason: string | null
}

/** An answer takes so long to reach HubSpot. */
const DELIVERY_MS = 4000

/** Customers' tickets in HubSpot, and the answers to them. */
export const ticketsArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS tickets (
  hubspot_ticket_id TEXT PRIMARY KEY, company TEXT NOT NULL, subject TEXT NOT NULL, priority TEXT, status TEXT,
  is_open INTEGER NOT NULL, owner TEXT, hubspot_updated_at TEXT NOT NULL, thread_errors TEXT, reply_reason TEXT
);
CREATE TABLE IF NOT EXISTS ticket_events (
  number INTEGER PRIMARY KEY, ticket_id TEXT NOT NULL, event TEXT NOT NULL, file TEXT, file_name TEXT, idempotency_key TEXT
);
`,

  routes(app, { clock, commands, db, files, people }) {
    const companyOf = (c: Call) => {
      const company = text(c.req.query('company'))
      people.requireCompany(c.var.me, company)
      return company
    }
    // An unknown id and a ticket of another company end in the same 404. It doesn't check the
    // caller, so the routes pass it a company that companyOf has checked.
    const find = (company: string, id: string) => {
      const ticket = db.get<Ticket>('SELECT * FROM tickets WHERE hubspot_ticket_id = ?', id)
      if (ticket?.company !== company) throw new Refusal(404, 'Saken finnes ikke.')
      return ticket
    }

    /** A page of those that `isWanted` picks, newest change first. */
    const list = (c: Call, isWanted: (ticket: Ticket) => boolean, more: object = {}) => {
      const { q, status } = c.req.query()
      // A status other than open counts as closed, and no status gives both. The search covers the
      // subject and the ticket id.
      const found = db
        .all<Ticket>('SELECT * FROM tickets WHERE company = ? ORDER BY hubspot_updated_at DESC', companyOf(c))
        .filter(ticket =>
          (!status || Boolean(ticket.is_open) === (status === 'open'))
          && isWanted(ticket)
          && holds(q, ticket.subject, ticket.hubspot_ticket_id))
      const offset = whole(c.req.query('offset')) ?? 0
      // The end is kept for has_more: with 80 found, offset 30 and a page of 30, it is 60, and
      // more remain. At offset 60 it is 90, and none do.
      const end = offset + pageSize(c, 30)
      const rows = found.slice(offset, end).map(({ hubspot_ticket_id, subject, priority, status: state, hubspot_updated_at }) =>
        ({ hubspot_ticket_id, subject, priority, status: state, hubspot_updated_at }))
      return c.json({ hubspot_tickets: rows, has_more: found.length > end, ...more })
    }
    app.get('/api/cs/hubspot-tickets/mine', c => {
      // Looks for a ticket in any company, so the reason is given to somebody who owns none at
      // all, not to one whose list is empty because of a filter.
      const hasOwner = db.get('SELECT 1 FROM tickets WHERE owner = ?', c.var.me)
      return list(c, ({ owner }) => owner === c.var.me, hasOwner ? {} : { reason: 'no_hubspot_owner' })
    })
    app.get('/api/hubspot_tickets', c => list(c, () => true))

    app.get('/api/hubspot_tickets/:id/history', c => {
      const ticket = find(companyOf(c), c.req.param('id'))
      // Must come before the events are read, so that whatever settling writes to them is part of
      // this answer.
      commands.settle()
      const rows = db.all<{ event: string; file: string | null; file_name: string | null }>(
        'SELECT * FROM ticket_events WHERE ticket_id = ? ORDER BY number',
        ticket.hubspot_ticket_id,
      )
      // The attachment's address is made on reading, from the stored file and its name; an event
      // without a file gets no attachments field.
      return c.json({
        ok: true,
        events: rows.map(({ event, file, file_name: name }) => ({
          ...(JSON.parse(event) as object),
          ...(file && name && { attachments: [{ name, url: files.address(file, name) }] }),
        })),
        sources: { thread_errors: JSON.parse(ticket.thread_errors ?? '{}') as unknown },
      })
    })

    app.get('/api/company-inbox/support-reply-context/tickets/:id', c => {
      const { reply_reason: reason } = find(companyOf(c), c.req.param('id'))
      return c.json({ ok: true, enabled: !reason, reason: reason ?? '' })
    })

    /** Keys of answers that got lost once, as their text asked for. */
    const lost = new Set<string>()
    commands.handle('cs.reply_hubspot', {
      takesMs: DELIVERY_MS,
      // The answer may have arrived all the same: the second try looks for it first.
      triesAgainAfter: ['conflict'],
      // Stops an answer that can't be sent: a ticket with a reply reason, or a text of nothing but
      // blanks.
      check: (_me, { company, payload }) => {
        const { reply_reason: reason } = find(company, text(payload.ticket_id))
        if (reason) throw new CommandEnded('rejected', reason)
        if (!text(payload.body).trim()) throw new CommandEnded('rejected', 'Svaret er tomt.')
      },
      work(me, { company, idempotency_key: key, payload }) {
        const { hubspot_ticket_id: id } = find(company, text(payload.ticket_id))
        const done = { message: 'Svaret er sendt.' }
        // An earlier try with this key has already written the answer, so this one reports success
        // and adds no second row. It has to stand before the test words below, or a repeat would
        // run into them again.
        if (db.get('SELECT 1 FROM ticket_events WHERE idempotency_key = ?', key)) return done
        const body = text(payload.body)
        // The word boundary means that #feilen doesn't count. A failed answer isn't among those
        // tried again.
        if (/#feil\b/.test(body)) throw new CommandEnded('failed', 'HubSpot tok ikke imot teksten.')
        // Ends the first try before anything is written. The key is then in lost, so the second
        // try goes past this and writes the answer.
        if (/#tapt\b/.test(body) && !lost.has(key)) {
          lost.add(key)
          throw new CommandEnded('conflict', 'HubSpot svarte ikke.')
        }
        const at = clock.iso()
        db.run(
          'INSERT INTO ticket_events (ticket_id, event, idempotency_key) VALUES (?, ?, ?)',
          id,
          JSON.stringify({ id: `svar:${key}`, kind: 'message', direction: 'outgoing', from: people.find(me)?.name, at, body: asHtml(body) }),
          key,
        )
        // Uses the event's own time, which moves the ticket up in lists sorted by newest change.
        db.run('UPDATE tickets SET hubspot_updated_at = ? WHERE hubspot_ticket_id = ?', at, id)
        // Comes after the insert on purpose: the caller hears of a conflict though the answer is
        // stored, and the next try finds its key and returns done.
        if (/#usikkert\b/.test(body)) throw new CommandEnded('conflict', 'HubSpot svarte ikke.')
        return done
      },
    })
  },

  sample: sampleTickets,
}

/**
 * Ampersands go first, since the later replacements bring in new ones that would otherwise be
 * escaped a second time. Line breaks become tags last, after the customer-visible angle brackets
 * are escaped, so those tags stay whole.
 */
const asHtml = (plain: string) =>
  plain.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('\n', '<br>')

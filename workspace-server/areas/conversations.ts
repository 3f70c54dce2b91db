/*
 * Covers conversations apart from their messages: listing, creating, changing, membership,
 * customer takeover, unread totals and the directory of colleagues. Routes for a single
 * conversation begin with `seatOf`, which yields the conversation and the caller's membership, and
 * rights are then checked against that seat. Settings of a member's own are signalled to that
 * person, whereas shared changes are published to the conversation. Answers are read back through
 * `rowOf`, so they show the state after the change.
 */
import { Refusal } from '../core/answers.ts'
import type { Conversation, ConversationKind } from '../core/conversations.ts'
import type { App, Area, Core } from '../core/core.ts'
import { DIRECT } from '../core/people.ts'
import { optionalText, readBody, seatOf, text, texts } from '../core/request.ts'

const BASE = '/api/team-chat/conversations'
/**
 * The kinds a caller may ask for. 'portal' exists too, but isn't in the list, so it can't be
 * created through this route.
 */
const KINDS: readonly ConversationKind[] = ['direct', 'group', 'channel']

/** Lists and rows, members, and each member's own settings of a conversation. */
export const conversationsArea: Area = {
  routes(app: App, core: Core) {
    const { conversations, db, events, people } = core
    const rowOf = (me: string, id: string) => conversations.rows(me, { id })[0] ?? null

    app.get(BASE, c => {
      const company = c.req.query('company') ?? ''
      people.requireCompany(c.var.me, company)
      // Only the exact text "true" lifts the filter.
      const archived = c.req.query('include_archived') === 'true' ? undefined : false
      return c.json({ conversations: conversations.rows(c.var.me, { company, archived }) })
    })

    app.post(BASE, async c => {
      const company = c.req.query('company') ?? ''
      people.requireCompany(c.var.me, company)
      const body = await readBody(c)
      // A body without a kind means a direct conversation. Searching the list also gives the value
      // its proper type, which a cast would not check.
      const kind = KINDS.find(known => known === (body.kind ?? 'direct'))
      if (!kind) throw new Refusal(400, 'Ukjent samtaletype.')
      const { id, created } = conversations.create(c.var.me, {
        company,
        kind,
        members: texts(body.member_emails),
        title: optionalText(body.title),
        topic: optionalText(body.topic),
        postingPolicy: text(body.posting_policy),
        appearance: body.appearance,
        secure: body.mode === 'secure',
      })
      return c.json({ conversation: { ...rowOf(c.var.me, id), created } })
    })

    app.get(`${BASE}/:id`, c => c.json({ conversation: rowOf(c.var.me, seatOf(c, core).conversation.id) }))

    app.patch(`${BASE}/:id`, async c => {
      const seat = seatOf(c, core)
      const { id } = seat.conversation
      // The body is awaited before the transaction, whose callback is synchronous.
      const body = await readBody(c)
      db.transaction(() => {
        // These belong to the caller's own membership row, so no right to change the conversation
        // is needed. The names go into the SQL as text, which works because they come from this
        // fixed list and not from the body.
        for (const flag of ['muted', 'pinned', 'archived'] as const) {
          if (typeof body[flag] !== 'boolean') continue
          db.run(`UPDATE members SET ${flag} = ? WHERE conversation_id = ? AND email = ?`, body[flag], id, c.var.me)
          events.signal({ kind: 'person', email: c.var.me, conversationId: id })
        }
        const shared = ['title', 'topic', 'posting_policy'].filter(field => typeof body[field] === 'string')
        // A body such as `{ "muted": true }` is done here and never reaches the check of rights
        // below.
        if (!shared.length) return
        conversations.requireMayChange(seat)
        if ('posting_policy' in body && !['open', 'owners'].includes(text(body.posting_policy))) {
          throw new Refusal(400, 'Ukjent regel for hvem som kan skrive.')
        }
        if ('title' in body && !text(body.title).trim()) throw new Refusal(400, 'Samtalen må ha et navn.')
        for (const field of shared) {
          // A blank topic is stored as null. A blank title can't get this far.
          db.run(`UPDATE conversations SET ${field} = ? WHERE id = ?`, text(body[field]).trim() || null, id)
        }
        // Sent once, however many shared fields were changed.
        events.publish(id, { event: 'changed' })
      })
      return c.json({ conversation: rowOf(c.var.me, id) })
    })

    app.post(`${BASE}/:id/members`, async c => {
      const seat = seatOf(c, core)
      conversations.requireMayChange(seat)
      requireGroup(seat.conversation)
      const emails = texts((await readBody(c)).member_emails).map(email => email.trim().toLowerCase())
      // One unknown address refuses the whole list, so nobody is added halfway. Being known isn't
      // enough: the person must work in the conversation's company.
      if (emails.some(email => !people.find(email) || !people.worksIn(email, seat.conversation.company))) {
        throw new Refusal(400, 'Personen kan ikke nås herfra.', { code: 'unknown_recipient' })
      }
      conversations.addMembers(seat.conversation, emails)
      return c.json({ conversation: rowOf(c.var.me, seat.conversation.id) })
    })

    app.delete(`${BASE}/:id/members/:email`, c => {
      const seat = seatOf(c, core)
      const wanted = c.req.param('email').toLowerCase()
      const email = wanted === 'me' ? c.var.me : wanted
      // Anyone may leave on their own. Removing somebody else takes both the general right to
      // change the conversation and the owner role.
      if (email !== c.var.me) {
        conversations.requireMayChange(seat)
        if (seat.member.role !== 'owner') throw new Refusal(403, 'Bare eiere kan fjerne andre.')
      }
      requireGroup(seat.conversation)
      conversations.removeMember(seat.conversation, email)
      return c.json({ removed: true })
    })

    // Customers' conversations are answered by the assistant until a person takes over.
    app.post(`${BASE}/:id/portal`, async c => {
      const { conversation } = seatOf(c, core)
      if (conversation.kind !== 'portal') throw new Refusal(400, 'Dette er ikke en kundesamtale.')
      // Any other action, or none, hands the conversation back to the assistant.
      const takeOver = (await readBody(c)).action === 'take_over'
      // Both columns are set or cleared together, so a time never stands without a person.
      db.run(
        'UPDATE conversations SET handled_by = ?, handled_since = ? WHERE id = ?',
        takeOver ? c.var.me : null,
        takeOver ? core.clock.iso() : null,
        conversation.id,
      )
      events.publish(conversation.id, { event: 'changed' })
      return c.json({ conversation: rowOf(c.var.me, conversation.id) })
    })

    // Unread marks of everything at once, guest conversations included; it doesn't tell which ones are secure.
    app.get('/api/team-chat/inbox', c => {
      // Called without a company, unlike the list above, so it spans the caller's companies.
      const rows = conversations.rows(c.var.me)
      const byCompany = new Map<string, number>()
      // Rows with 2 and 3 unread in solbakken and 1 in fjordfrakt give 5 and 1, with 6 in total. A
      // company whose rows are all read still appears, with 0.
      for (const row of rows) {
        byCompany.set(row.company_slug, (byCompany.get(row.company_slug) ?? 0) + row.unread_count)
      }
      // The fields are picked one by one, so a new column in `rows` doesn't reach this answer by
      // itself.
      return c.json({
        unread_total: rows.reduce((sum, row) => sum + row.unread_count, 0),
        by_company: [...byCompany].map(([company_slug, unread_total]) => ({ company_slug, unread_total })),
        conversations: rows.map(row => ({
          conversation_id: row.conversation_id,
          kind: row.kind,
          company_slug: row.company_slug,
          company_no: row.company_no,
          company_name: row.company_name,
          guest: row.guest,
          host_company: row.host_company,
          unread_count: row.unread_count,
          last_message_at: row.last_message_at,
          last_message_seq: row.last_message_seq,
          last_message_preview: row.last_message_preview,
        })),
      })
    })

    app.get('/api/team-chat/directory', c => {
      const company = c.req.query('company') ?? ''
      people.requireCompany(c.var.me, company)
      // `DIRECT` passes as a company here but lists no colleagues, so its directory is empty.
      const members = company === DIRECT ? [] : people.colleagues(company)
      return c.json({ members: members.map(person => ({ ...people.card(person), name: person.name })) })
    })
  },
}

/**
 * Despite the name, channels and portal conversations pass as well; only direct ones are refused.
 */
function requireGroup({ kind }: Conversation) {
  if (kind === 'direct') throw new Refusal(400, 'En direktesamtale har faste deltakere.')
}

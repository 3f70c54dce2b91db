/*
 * Lets members make, inspect and withdraw a link to a conversation, and lets whoever holds the
 * link preview and join it. A conversation has at most one link, and the token itself leaves the
 * server only in the answer that creates it. Making and withdrawing pass through changeable,
 * previewing and joining through invited, and all of them rely on current to decide whether a link
 * still counts. Joining doesn't use the link up: it works for others until it expires, is replaced
 * or is deleted.
 */
import { Refusal } from '../core/answers.ts'
import type { Area, Call } from '../core/core.ts'
import { readBody, seatOf, text, whole } from '../core/request.ts'
import { hashOf, newSecret } from '../core/secrets.ts'

const INVITE = '/api/team-chat/conversations/:id/invite'
const DAY_MS = 86_400_000

type Invite = { conversation_id: string; token_hash: string; expires_at: string; allow_guests: number }

/** Links that let people into a group. Only their hash is kept. */
export const invitesArea: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS invites (
      conversation_id TEXT PRIMARY KEY, token_hash TEXT NOT NULL, expires_at TEXT NOT NULL, allow_guests INTEGER NOT NULL
    );`,

  routes(app, core) {
    const { clock, conversations, db, people } = core
    // Expired rows may remain in the table, but they are never found here. The times are compared
    // as text, which works because both come from clock.iso. A link whose time is exactly now has
    // already expired.
    const current = (id: string) =>
      db.get<Invite>('SELECT * FROM invites WHERE conversation_id = ? AND expires_at > ?', id, clock.iso())
    const status = (id: string) => {
      const invite = current(id)
      return {
        active: Boolean(invite),
        expires_at: invite?.expires_at ?? null,
        allow_guests: invite?.allow_guests === 1,
      }
    }
    // Answers the conversation's id once the caller has a seat, may change the conversation, and
    // it is of a kind that can be shared. Direct and secure conversations are refused even to
    // those who may change them.
    const changeable = (c: Call) => {
      const seat = seatOf(c, core)
      conversations.requireMayChange(seat)
      if (seat.conversation.kind === 'direct' || conversations.isSecure(seat.conversation)) {
        throw new Refusal(400, 'Denne samtalen kan ikke deles med en lenke.')
      }
      return seat.conversation.id
    }

    // Seeing the status takes only a seat in the conversation, not the right to change it.
    app.get(INVITE, c => c.json(status(seatOf(c, core).conversation.id)))
    app.post(INVITE, async c => {
      const id = changeable(c)
      const body = await readBody(c)
      // Without a usable number the link lasts 7 days. Otherwise the number is held between 1 and
      // 90: 0 becomes 1, and 365 becomes 90.
      const days = Math.min(Math.max(whole(body.days) ?? 7, 1), 90)
      const token = newSecret()
      // The conversation is the primary key, so a new link overwrites the old one, whose token
      // stops working at once. Guests are let in only when allow_guests is exactly true; a string
      // or a missing value counts as no.
      db.run(
        'INSERT OR REPLACE INTO invites (conversation_id, token_hash, expires_at, allow_guests) VALUES (?, ?, ?, ?)',
        id,
        hashOf(token),
        clock.iso(clock.now() + days * DAY_MS),
        body.allow_guests === true,
      )
      return c.json({ ...status(id), token })
    })
    app.delete(INVITE, c => {
      const id = changeable(c)
      db.run('DELETE FROM invites WHERE conversation_id = ?', id)
      return c.json(status(id))
    })

    /** What a link opens for whoever holds it, or a refusal that doesn't tell why. */
    const invited = async (c: Call) => {
      const body = await readBody(c)
      const id = text(body.conversation_id)
      const invite = current(id)
      const conversation = conversations.find(id)
      const company = c.req.query('company') ?? ''
      // A missing link or conversation makes its comparison fail, so every cause ends in the same
      // refusal. Keeping the result in a constant also lets TypeScript know that both exist from
      // here on.
      const valid = invite?.token_hash === hashOf(text(body.token)) && conversation?.company === company
      if (!valid) throw new Refusal(404, 'Invitasjonen er utløpt eller trukket tilbake.')
      // A guest is anyone who doesn't work in the company that owns the conversation. This refusal
      // does give its reason, but only to somebody who has already shown a valid token.
      const guest = !people.worksIn(c.var.me, company)
      if (guest && !invite.allow_guests) throw new Refusal(403, 'Invitasjonen gjelder bare ansatte i firmaet.')
      return { conversation, guest, members: conversations.memberEmails(id) }
    }
    app.post('/api/team-chat/invites/preview', async c => {
      const { conversation, guest, members } = await invited(c)
      const host = people.company(conversation.company)
      return c.json({
        title: conversation.title,
        member_count: members.length,
        guest,
        host_company: host ? { slug: host.slug, name: host.name } : null,
        already_member: members.includes(c.var.me),
      })
    })
    app.post('/api/team-chat/invites/join', async c => {
      const { conversation, guest, members } = await invited(c)
      // Opening the link a second time adds nobody twice and still answers with the conversation,
      // so the client can go straight to it.
      if (!members.includes(c.var.me)) conversations.addMembers(conversation, [c.var.me])
      return c.json({ conversation_id: conversation.id, guest })
    })
  },
}

/*
 * Answers what moving a conversation to another company would entail, and carries the move out.
 * The preview only reads, while the command checks the seat, the target and the kind of
 * conversation before its first write, so a refusal leaves the rows as they were. After that the
 * conversation changes company, its old one is noted, its invites go and the members' roles are
 * fitted to the new company.
 */
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import { DIRECT } from '../core/people.ts'
import { seatOf, text } from '../core/request.ts'

/** Moves a conversation to another company. */
export const movingArea: Area = {
  routes(app, core) {
    const { commands, conversations, db, events, people } = core

    app.get('/api/team-chat/conversations/:id/move-preview', c => {
      const { conversation } = seatOf(c, core)
      people.requireCompany(c.var.me, c.req.query('target_company') ?? '')
      return c.json({
        message_count: conversation.last_seq,
        member_count: conversations.memberEmails(conversation.id).length,
        revokes_invite: Boolean(db.get('SELECT 1 FROM invites WHERE conversation_id = ?', conversation.id)),
      })
    })

    commands.handle('chat.move', (me, { company, payload }) => {
      const seat = conversations.seat(me, company, text(payload.conversation_id))
      const { id, kind } = seat.conversation
      conversations.requireMayChange(seat)
      const target = people.company(text(payload.target_company))
      if (!target || target.slug === company || !people.worksIn(me, target.slug)) {
        throw new Refusal(400, 'Velg et annet firma.')
      }
      if (company === DIRECT || conversations.isSecure(seat.conversation) || !['group', 'channel'].includes(kind)) {
        throw new Refusal(400, 'Denne samtalen kan ikke flyttes.')
      }
      db.run('UPDATE conversations SET company = ? WHERE id = ?', target.slug, id)
      // `company` is still the one being left here; the target is in `target.slug`.
      db.run('INSERT OR IGNORE INTO moved_conversations (id, company) VALUES (?, ?)', id, company)
      db.run('DELETE FROM invites WHERE conversation_id = ?', id)
      for (const email of conversations.memberEmails(id)) {
        // Whoever doesn't work in the target becomes a guest, whatever role they had. Of those who
        // do, a guest becomes a member and other roles stay.
        const guest = !people.worksIn(email, target.slug)
        db.run(
          `UPDATE members SET role = iif(?, 'guest', iif(role = 'guest', 'member', role))
           WHERE conversation_id = ? AND email = ?`,
          guest,
          id,
          email,
        )
        // Everybody's lists lose one row and gain another.
        events.signal({ kind: 'person', email })
      }
      return { conversation_id: id, target_company: target.slug, target_company_no: target.company_no, error: null }
    })
  },
}

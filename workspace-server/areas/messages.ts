/*
 * Serves the thread of a conversation: its messages, reactions, feedback, read marks, typing,
 * drafts, pin and forwards. Nearly every route first gets a seat from `seatOf`, which pairs the
 * conversation with the caller's membership, and then hands the work to `core.messages`. Feedback,
 * drafts and pins are written to the database right here. For feedback and pins the route also
 * publishes the event itself, after the write, so that clients who read again find the new state.
 */
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import { optionalText, pageSize, pathSeq, readBody, seatOf, text, texts, whole } from '../core/request.ts'

const BASE = '/api/team-chat/conversations/:id'

/** The thread: reading, writing, changing and marking messages. */
export const messagesArea: Area = {
  routes(app, core) {
    const { conversations, db, events, messages, typing } = core

    app.get(`${BASE}/messages`, c => {
      const seat = seatOf(c, core)
      const { conversation, member } = seat
      // `typing` and `read_state` are about the others who are still members; the caller's own
      // mark stands apart in `last_read_seq`.
      return c.json({
        ...messages.page(seat, {
          after: whole(c.req.query('after_seq')),
          before: whole(c.req.query('before_seq')),
          limit: pageSize(c),
        }),
        typing: typing.who(conversation.id, member.email).map(email => ({ member_email: email })),
        presence: {},
        read_state: db.all(
          `SELECT email AS member_email, last_read_seq, last_read_at FROM members
           WHERE conversation_id = ? AND email <> ? AND left_at IS NULL`,
          conversation.id,
          member.email,
        ),
        last_read_seq: member.last_read_seq,
        last_message_seq: conversation.last_seq,
        pinned_message: messages.pinned(seat),
      })
    })

    app.post(`${BASE}/messages`, async c => {
      const body = await readBody(c)
      // No seat is taken here, so it is up to `messages.post` to refuse somebody who isn't a
      // member. Sending the same `client_token` again answers with the message that is already
      // there.
      const message = messages.post(c.var.me, c.req.query('company') ?? '', c.req.param('id'), {
        body: text(body.body),
        ciphertext: body.ciphertext,
        mentions: Array.isArray(body.mentions) ? texts(body.mentions) : undefined,
        translation: body.translation,
        nuvra: body.nuvra,
        clientToken: optionalText(body.client_token),
        replyToSeq: whole(body.reply_to_seq),
      })
      return c.json({ message })
    })

    app.patch(`${BASE}/messages/:seq`, async c => {
      const seat = seatOf(c, core)
      return c.json({ message: messages.edit(seat, pathSeq(c), text((await readBody(c)).body)) })
    })
    app.delete(`${BASE}/messages/:seq`, c => c.json({ message: messages.remove(seatOf(c, core), pathSeq(c)) }))

    app.post(`${BASE}/messages/:seq/reactions`, async c => {
      const seat = seatOf(c, core)
      const body = await readBody(c)
      const emoji = text(body.emoji)
      // The length counts UTF-16 units, not visible signs: 👍 is 2, and a family joined from three
      // people is 8.
      if (!emoji || emoji.length > 40) throw new Refusal(400, 'Ugyldig reaksjon.')
      // A missing `on` adds the reaction; it takes a plain `false` to remove it.
      messages.react(seat, pathSeq(c), emoji, body.on !== false)
      return c.json({ reactions: messages.reactions(seat.conversation.id, pathSeq(c)) })
    })

    app.put(`${BASE}/messages/:seq/feedback`, async c => {
      const seat = seatOf(c, core)
      const body = await readBody(c)
      // Compared strictly, so the string '1' is refused as well.
      if (body.score !== 1 && body.score !== -1) throw new Refusal(400, 'Ugyldig vurdering.')
      const { seq } = messages.stored(seat.conversation, pathSeq(c))
      // One rating for each person and message: voting again replaces both the score and the
      // comment.
      db.run(
        `INSERT INTO feedback (conversation_id, seq, email, score, comment) VALUES (?, ?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET score = excluded.score, comment = excluded.comment`,
        seat.conversation.id,
        seq,
        c.var.me,
        body.score,
        optionalText(body.comment),
      )
      events.publish(seat.conversation.id, { event: 'edit', message_seq: seq })
      return c.json({ message: messages.one(seat, seq) })
    })
    app.delete(`${BASE}/messages/:seq/feedback`, c => {
      const seat = seatOf(c, core)
      const { seq } = messages.stored(seat.conversation, pathSeq(c))
      // Without a rating there is nothing to delete, yet the event and the answer are the same.
      db.run(
        'DELETE FROM feedback WHERE conversation_id = ? AND seq = ? AND email = ?',
        seat.conversation.id,
        seq,
        c.var.me,
      )
      events.publish(seat.conversation.id, { event: 'edit', message_seq: seq })
      return c.json({ message: messages.one(seat, seq) })
    })

    app.delete(`${BASE}/messages/:seq/live-location`, c => {
      const seat = seatOf(c, core)
      messages.stopLiveLocation(seat, pathSeq(c))
      return c.json({ message: messages.one(seat, pathSeq(c)) })
    })

    app.post(`${BASE}/read`, async c => {
      const upTo = whole((await readBody(c)).up_to_seq)
      // Zero is a number and passes; a missing one is refused, before the seat is looked up.
      if (upTo === undefined) throw new Refusal(400, 'Ugyldig lesemerke.')
      // The client should go by the answer and not by what it sent, since a lower number doesn't
      // move the mark back.
      return c.json({ last_read_seq: messages.markRead(seatOf(c, core), upTo) })
    })

    app.post(`${BASE}/typing`, c => {
      typing.start(seatOf(c, core).conversation.id, c.var.me)
      return c.json({})
    })

    app.put(`${BASE}/draft`, async c => {
      const { conversation } = seatOf(c, core)
      // A draft is stored as clear text, which a secure conversation doesn't take.
      conversations.refuseSecure(conversation)
      const body = await readBody(c)
      // Each save writes both columns; nothing is merged with the earlier draft.
      db.run(
        'UPDATE members SET draft = ?, draft_reply_to = ? WHERE conversation_id = ? AND email = ?',
        optionalText(body.text),
        whole(body.reply_to_seq),
        conversation.id,
        c.var.me,
      )
      return c.json({ stored: true })
    })

    app.post(`${BASE}/pin-message`, async c => {
      const seat = seatOf(c, core)
      const { conversation } = seat
      conversations.requireMayChange(seat)
      const wanted = (await readBody(c)).message_seq
      // An explicit null unpins. A missing or unreadable number becomes 0, which no message has,
      // as they count from 1.
      const seq = wanted === null ? null : messages.stored(conversation, whole(wanted) ?? 0).seq
      db.run('UPDATE conversations SET pinned_seq = ? WHERE id = ?', seq, conversation.id)
      events.publish(conversation.id, { event: 'changed' })
      // The seat was read before the update, so the new `pinned_seq` is put into a copy; otherwise
      // the answer would show the old pin.
      return c.json({
        pinned_message: messages.pinned({ ...seat, conversation: { ...conversation, pinned_seq: seq } }),
        pinned_message_seq: seq,
      })
    })

    app.post(`${BASE}/forward`, async c => {
      const seat = seatOf(c, core)
      // Guards the way out of a secure conversation; the way into one is refused when the message
      // is posted.
      conversations.refuseSecure(seat.conversation)
      const body = await readBody(c)
      const source = messages.stored(seat.conversation, whole(body.message_seq) ?? 0)
      // A deleted message keeps its row and number, so it is found and has to be turned away here.
      if (source.deleted) throw new Refusal(409, 'Meldingen er slettet.')
      // The new message takes body and attachments as they are stored now. `forwarded_from` keeps
      // the origin, with a null name when the sender isn't found.
      const message = messages.post(c.var.me, seat.conversation.company, text(body.to_conversation_id), {
        body: source.body,
        attachments: source.attachments ? JSON.parse(source.attachments) : undefined,
        forwarded_from: {
          conversation_id: seat.conversation.id,
          message_seq: source.seq,
          sender_email: source.sender,
          sender_name: core.people.find(source.sender)?.name ?? null,
        },
      })
      return c.json({ message })
    })
  },
}

/*
 * Stores chat messages in SQLite with their reactions and document links, and turns the rows into
 * what one particular reader gets. A message is known by its conversation id and `seq`, which
 * `post` takes from the conversation's `last_seq` plus one. Writes change the tables and publish
 * an event that carries numbers rather than text; `post`, `edit` and `remove` then read the row
 * back through `one` and `render`. Removing blanks a row instead of deleting it, so paging and
 * read marks can compare plain numbers. No rows are cached here: the database holds all the state.
 */
import { Refusal } from './answers.ts'
import type { Clock } from './clock.ts'
import { messagePreview, type Conversation, type Conversations, type Member, type Seat } from './conversations.ts'
import type { Database } from './database.ts'
import type { Events } from './events.ts'
import { translate } from './language.ts'
import type { Typing } from './typing.ts'
import type { WebPages } from './webPages.ts'

/**
 * The partial unique index lets one sender use a token once, while rows without a token may repeat
 * freely. The keys of `reactions` and `shared_documents` cover the whole row, which is what makes
 * `INSERT OR IGNORE` enough against duplicates.
 */
export const MESSAGE_TABLES = `
CREATE TABLE IF NOT EXISTS messages (
  conversation_id TEXT NOT NULL, seq INTEGER NOT NULL, sender TEXT NOT NULL, body TEXT NOT NULL,
  created_at TEXT NOT NULL, edited_at TEXT, deleted INTEGER NOT NULL DEFAULT 0, client_token TEXT,
  reply_to_seq INTEGER, ciphertext TEXT, mentions TEXT, attachments TEXT, extras TEXT,
  PRIMARY KEY (conversation_id, seq)
);
CREATE UNIQUE INDEX IF NOT EXISTS messages_sent_once ON messages (sender, client_token) WHERE client_token IS NOT NULL;
CREATE TABLE IF NOT EXISTS reactions (
  conversation_id TEXT NOT NULL, seq INTEGER NOT NULL, emoji TEXT NOT NULL, email TEXT NOT NULL,
  PRIMARY KEY (conversation_id, seq, emoji, email)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS shared_documents (
  file_id TEXT NOT NULL, conversation_id TEXT NOT NULL, seq INTEGER NOT NULL,
  PRIMARY KEY (file_id, conversation_id, seq)
) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS shared_documents_in ON shared_documents (conversation_id);
CREATE TABLE IF NOT EXISTS feedback (
  conversation_id TEXT NOT NULL, seq INTEGER NOT NULL, email TEXT NOT NULL, score INTEGER NOT NULL, comment TEXT,
  PRIMARY KEY (conversation_id, seq, email)
) WITHOUT ROWID;
`

/**
 * Kept as a JSON list in `messages.attachments`. The position in that list becomes the `index`
 * that readers get, so the order matters.
 */
export type Attachment = {
  name: string
  content_type: string
  size_bytes: number
  kind?: string | null
  width?: number | null
  height?: number | null
  duration_s?: number | null
  /** The stored file; it never leaves the server. */
  file?: string
  /** A document that lies in its room: the message holds only its card. */
  drive_file_id?: string
}

/** Fields that are kept and handed back as they came. */
type Extras = {
  translation?: unknown
  nuvra?: unknown
  forwarded_from?: unknown
  card?: unknown
  /**
   * The one field here that the code looks into; `render` adds `live` to it, and
   * `stopLiveLocation` changes it.
   */
  live_location?: LiveLocation
}

/** Other clients share where somebody is for a while; this one shows it and can end it. */
export type LiveLocation = {
  sharer_email: string
  latitude: number
  longitude: number
  accuracy_m: number | null
  started_at: string
  updated_at: string
  /**
   * Compared as text with `clock.iso()`, so it must be written in the same ISO layout and zone.
   */
  expires_at: string
  stopped_at: string | null
}

/**
 * `mentions` replaces the search for names in `body` when it is given, even as an empty list.
 */
export type NewMessage = {
  body?: string
  ciphertext?: unknown
  mentions?: string[]
  clientToken?: string
  replyToSeq?: number
  attachments?: Attachment[]
} & Extras

/**
 * A row as it lies in the table: `ciphertext`, `mentions`, `attachments` and `extras` are still
 * JSON text, and null stands for nothing kept.
 */
type StoredMessage = {
  seq: number
  sender: string
  body: string
  created_at: string
  edited_at: string | null
  deleted: number
  client_token: string | null
  reply_to_seq: number | null
  ciphertext: string | null
  mentions: string | null
  attachments: string | null
  extras: string | null
}

export type Messages = ReturnType<typeof createMessages>

export function createMessages(
  db: Database,
  clock: Clock,
  events: Events,
  conversations: Conversations,
  typing: Typing,
  webPages: WebPages,
) {
  // Gives removed messages back too, since their rows stay. Callers that must not touch those
  // check `deleted` themselves.
  function stored(conversation: Conversation, seq: number): StoredMessage {
    const row = db.get<StoredMessage>(
      'SELECT * FROM messages WHERE conversation_id = ? AND seq = ?',
      conversation.id,
      seq,
    )
    if (!row) throw new Refusal(404, 'Meldingen finnes ikke.')
    return row
  }

  /** Messages as one reader gets them. The rows follow each other, ascending. */
  function render({ conversation, member }: Seat, rows: StoredMessage[]) {
    // Reactions and feedback are read once for the whole range instead of once per row. Without
    // rows the range is 0 to 0, and the result is an empty list whatever the queries find.
    const first = rows[0]?.seq ?? 0
    const last = rows.at(-1)?.seq ?? 0
    const reactions = reactionsOf(conversation.id, first, last)
    const feedback = db.all<{ seq: number; email: string; score: number; comment: string | null }>(
      'SELECT * FROM feedback WHERE conversation_id = ? AND seq BETWEEN ? AND ?',
      conversation.id,
      first,
      last,
    )
    return rows.map(row => {
      const gone = row.deleted === 1
      // These are spread over the null defaults below, so a kept field wins over its default.
      // `live_location` is set after the spread, because `live` depends on the present time and
      // must not come from the stored JSON.
      const extras = parse<Extras>(gone ? null : row.extras) ?? {}
      // Only somebody else's plain text is translated. An encrypted message has an empty body and
      // is left out that way.
      const readable = !gone && row.body !== '' && row.sender !== member.email
      return {
        message_seq: row.seq,
        conversation_id: conversation.id,
        sender_email: row.sender,
        body: gone ? '' : row.body,
        created_at: row.created_at,
        edited_at: row.edited_at,
        deleted: gone,
        client_token: row.client_token,
        reply_to_seq: row.reply_to_seq,
        attachments: (gone ? [] : (parse<Attachment[]>(row.attachments) ?? [])).map(
          ({ file: _file, ...rest }, index) => ({
            index,
            ...rest,
          }),
        ),
        reactions: gone ? [] : (reactions.get(row.seq) ?? []),
        feedback: feedback
          .filter(entry => entry.seq === row.seq)
          .map(({ email, score, comment }) => ({ member_email: email, score, comment })),
        mentions: parse<string[]>(gone ? null : row.mentions) ?? [],
        ciphertext: parse(gone ? null : row.ciphertext),
        translated: readable && member.translate_to ? translate(row.body, member.translate_to) : null,
        forwarded_from: null,
        translation: null,
        nuvra: null,
        card: null,
        link_preview: gone ? null : webPages.previewOf(row.body),
        ...extras,
        live_location: extras.live_location
          ? { ...extras.live_location, live: isLive(extras.live_location, clock.iso()) }
          : null,
      }
    })
  }

  // Folds one row per person and emoji into one entry per emoji. If Ola and Kari both chose the
  // same one, the message gets a single entry with `count` 2 and both addresses.
  function reactionsOf(conversationId: string, first: number, last: number) {
    const bySeq = new Map<number, { emoji: string; count: number; members: string[] }[]>()
    for (const { seq, emoji, email } of db.all<{ seq: number; emoji: string; email: string }>(
      'SELECT seq, emoji, email FROM reactions WHERE conversation_id = ? AND seq BETWEEN ? AND ?',
      conversationId,
      first,
      last,
    )) {
      const list = bySeq.get(seq) ?? []
      const entry = list.find(reaction => reaction.emoji === emoji)
      if (entry) {
        entry.count += 1
        entry.members.push(email)
      } else list.push({ emoji, count: 1, members: [email] })
      bySeq.set(seq, list)
    }
    return bySeq
  }

  // The result is there for certain: `stored` throws when the row is missing, and `render` gives
  // one message per row.
  const one = (seat: Seat, seq: number) => render(seat, [stored(seat.conversation, seq)])[0]!

  /** What somebody already sent under this token. */
  function sent(author: string, clientToken: string | undefined) {
    if (!clientToken) return null
    // The search covers all conversations, so a token used again elsewhere still answers the first
    // message.
    const found = db.get<{ conversation_id: string; seq: number }>(
      'SELECT conversation_id, seq FROM messages WHERE sender = ? AND client_token = ?',
      author,
      clientToken,
    )
    if (!found) return null
    // It stays theirs, even when they have left the conversation since.
    const conversation = conversations.find(found.conversation_id)!
    // Read directly, not through `conversations.seat`, which `post` calls only after this lookup.
    // The row must therefore still exist for somebody who has left.
    const member = db.get<Member>(
      'SELECT * FROM members WHERE conversation_id = ? AND email = ?',
      conversation.id,
      author,
    )!
    return one({ conversation, member }, found.seq)
  }

  return {
    one,
    stored,
    sent,
    reactions: (conversationId: string, seq: number) => reactionsOf(conversationId, seq, seq).get(seq) ?? [],

    /** The newest `limit`, or those next to one number, ascending. */
    page(seat: Seat, { after, before, limit }: { after?: number; before?: number; limit: number }) {
      // Tested against undefined so that `after: 0` counts as given. `after` wins when both bounds
      // are there.
      const forward = after !== undefined
      // Backwards, the rows are read in descending order so that the limit keeps those nearest the
      // bound. With messages 1 to 10, a limit of 3 and no bound, this reads 10, 9, 8, which are
      // then turned into 8, 9, 10.
      const rows = db.all<StoredMessage>(
        `SELECT * FROM messages WHERE conversation_id = ? AND seq ${forward ? '>' : '<'} ?
         ORDER BY seq ${forward ? '' : 'DESC'} LIMIT ?`,
        seat.conversation.id,
        after ?? before ?? Number.MAX_SAFE_INTEGER,
        limit,
      )
      if (!forward) rows.reverse()
      // Forward, 5 to 7 out of 10 gives true because 7 is below `last_seq`; an empty page compares
      // `after` itself. Backward, there is more as long as the first row is above 1, and an empty
      // page gives false.
      const hasMore = forward ? (rows.at(-1)?.seq ?? after) < seat.conversation.last_seq : (rows[0]?.seq ?? 1) > 1
      return { messages: render(seat, rows), has_more: hasMore }
    },

    pinned({ conversation }: Seat) {
      if (!conversation.pinned_seq) return null
      const row = stored(conversation, conversation.pinned_seq)
      const preview = messagePreview(row.body, parse<Attachment[]>(row.attachments) ?? [])
      return { message_seq: row.seq, sender_email: row.sender, preview }
    },

    /**
     * The one way in which a message comes into a conversation, whoever writes it: a person, a form, an assistant.
     * A repeated `clientToken` answers the message that is already there, for ever.
     */
    post(author: string, company: string, conversationId: string, message: NewMessage) {
      // The token lookup, the new number and the writes belong together: `seq` is derived from a
      // `last_seq` that is only written back further down. The refusals in this function come
      // before its first write.
      return db.transaction(() => {
        // Comes before the seat and the right to post are looked up, so a retry gets its answer
        // even if the author has lost either since.
        const known = sent(author, message.clientToken)
        if (known) return known

        const seat = conversations.seat(author, company, conversationId)
        const { conversation } = seat
        if (!conversations.mayPost(seat)) throw new Refusal(403, 'Bare eiere kan skrive i denne samtalen.')
        const body = message.body ?? ''
        // A secure conversation demands ciphertext and an empty body; an ordinary one refuses
        // ciphertext.
        if (conversations.isSecure(conversation) ? !message.ciphertext || body : message.ciphertext) {
          throw new Refusal(400, 'I en sikker samtale går bare krypterte meldinger.')
        }
        // A card or another extra doesn't count as content; without ciphertext there must be text
        // or an attachment.
        if (!message.ciphertext && !message.attachments?.length && !body.trim()) {
          throw new Refusal(400, 'Meldingen er tom.')
        }
        // Throws 404 unless the answered message is in this same conversation. A removed one can
        // still be answered.
        if (message.replyToSeq) stored(conversation, message.replyToSeq)

        const seq = conversation.last_seq + 1
        const { translation, nuvra, forwarded_from, card, live_location } = message
        // `JSON.stringify` leaves out undefined fields, so a message without extras gives `{}` and
        // is stored as NULL.
        const extras = JSON.stringify({ translation, nuvra, forwarded_from, card, live_location })
        db.run(
          `INSERT INTO messages (conversation_id, seq, sender, body, created_at, client_token, reply_to_seq,
             ciphertext, mentions, attachments, extras) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
          conversation.id,
          seq,
          author,
          body,
          clock.iso(),
          message.clientToken,
          message.replyToSeq,
          message.ciphertext ? JSON.stringify(message.ciphertext) : null,
          JSON.stringify(message.mentions ?? mentionsIn(body, conversations.memberEmails(conversation.id))),
          message.attachments?.length ? JSON.stringify(message.attachments) : null,
          extras === '{}' ? null : extras,
        )
        // The same document attached twice to one message gives one link, as the second insert is
        // ignored.
        for (const { drive_file_id } of message.attachments ?? []) {
          if (!drive_file_id) continue
          db.run(
            'INSERT OR IGNORE INTO shared_documents (file_id, conversation_id, seq) VALUES (?, ?, ?)',
            drive_file_id,
            conversation.id,
            seq,
          )
        }
        // The next post counts on from here. The member update below matches only `seq - 1`: when
        // message 8 is written, an author who had read up to 7 moves to 8, while one at 5 stays
        // there and keeps 6 and 7 unread.
        db.run('UPDATE conversations SET last_seq = ? WHERE id = ?', seq, conversation.id)
        // Whoever has read everything and then writes has still read everything.
        db.run(
          'UPDATE members SET last_read_seq = ? WHERE conversation_id = ? AND email = ? AND last_read_seq = ?',
          seq,
          conversation.id,
          author,
          seq - 1,
        )
        typing.stop(conversation.id, author)
        events.publish(conversation.id, {
          event: 'message',
          message_seq: seq,
          client_token: message.clientToken ?? null,
        })
        // The seat was read before the update, so its copy gets the new `last_seq`.
        return one({ ...seat, conversation: { ...conversation, last_seq: seq } }, seq)
      })
    },

    edit(seat: Seat, seq: number, body: string) {
      conversations.refuseSecure(seat.conversation)
      requireOwn(seat, stored(seat.conversation, seq))
      if (!body.trim()) throw new Refusal(400, 'Meldingen er tom.')
      // Mentions are worked out again from the new text, which also replaces a list that the
      // sender gave in `post`. Where `extras` is NULL, `json_remove` leaves it NULL.
      db.transaction(() => {
        db.run(
          // The original of a text that was sent translated is one of the old text.
          `UPDATE messages SET body = ?, edited_at = ?, mentions = ?, extras = json_remove(extras, '$.translation')
             WHERE conversation_id = ? AND seq = ?`,
          body,
          clock.iso(),
          JSON.stringify(mentionsIn(body, conversations.memberEmails(seat.conversation.id))),
          seat.conversation.id,
          seq,
        )
        events.publish(seat.conversation.id, { event: 'edit', message_seq: seq })
      })
      return one(seat, seq)
    },

    /** The row stays, so that the numbers stay without holes; what it said goes. */
    remove(seat: Seat, seq: number) {
      // Read before the update, because the attachments are needed below to find the document
      // links and the column is emptied first.
      const row = stored(seat.conversation, seq)
      requireOwn(seat, row)
      // Removing twice gives the same answer without a second event.
      if (row.deleted) return one(seat, seq)
      db.transaction(() => {
        const { id } = seat.conversation
        // `sender` and `client_token` stay, so a late retry of the same post finds the removed
        // message instead of writing it anew.
        db.run(
          `UPDATE messages SET deleted = 1, body = '', ciphertext = NULL, mentions = NULL, attachments = NULL,
             extras = NULL WHERE conversation_id = ? AND seq = ?`,
          id,
          seq,
        )
        db.run('DELETE FROM reactions WHERE conversation_id = ? AND seq = ?', id, seq)
        // `seq` is part of the condition, so a document that another message also shares keeps
        // that link.
        for (const { drive_file_id } of parse<Attachment[]>(row.attachments) ?? []) {
          if (!drive_file_id) continue
          db.run('DELETE FROM shared_documents WHERE file_id = ? AND conversation_id = ? AND seq = ?', drive_file_id, id, seq)
        }
        db.run('UPDATE conversations SET pinned_seq = NULL WHERE id = ? AND pinned_seq = ?', id, seq)
        events.publish(id, { event: 'delete', message_seq: seq })
      })
      return one(seat, seq)
    },

    stopLiveLocation(seat: Seat, seq: number) {
      const row = stored(seat.conversation, seq)
      requireOwn(seat, row)
      const extras = parse<Extras>(row.extras) ?? {}
      // A share that has ended or run out is left alone, with no write and no event.
      if (!extras.live_location || !isLive(extras.live_location, clock.iso())) return
      extras.live_location.stopped_at = clock.iso()
      // The whole object is written back, so the other extras survive. `edited_at` stays as it
      // was, although the event is an `edit`.
      db.run(
        'UPDATE messages SET extras = ? WHERE conversation_id = ? AND seq = ?',
        JSON.stringify(extras),
        seat.conversation.id,
        seq,
      )
      events.publish(seat.conversation.id, { event: 'edit', message_seq: seq })
    },

    react({ conversation, member }: Seat, seq: number, emoji: string, on: boolean) {
      if (stored(conversation, seq).deleted) throw new Refusal(409, 'Meldingen er slettet.')
      // Both statements take the same four values in the same order. Adding what is there or
      // taking away what isn't changes no row, and then nothing is published.
      const changed = db.run(
        on
          ? 'INSERT OR IGNORE INTO reactions (conversation_id, seq, emoji, email) VALUES (?, ?, ?, ?)'
          : 'DELETE FROM reactions WHERE conversation_id = ? AND seq = ? AND emoji = ? AND email = ?',
        conversation.id,
        seq,
        emoji,
        member.email,
      )
      if (changed) events.publish(conversation.id, { event: 'reaction', message_seq: seq })
    },

    /** A read mark only ever moves forward. */
    markRead({ conversation, member }: Seat, upTo: number) {
      // Held to the newest message: 50 becomes 12 when `last_seq` is 12.
      const seq = Math.min(upTo, conversation.last_seq)
      const changed = db.run(
        `UPDATE members SET last_read_seq = ?, last_read_at = ?
         WHERE conversation_id = ? AND email = ? AND last_read_seq < ?`,
        seq,
        clock.iso(),
        conversation.id,
        member.email,
        seq,
      )
      if (changed) events.publish(conversation.id, { event: 'read', member_email: member.email, last_read_seq: seq })
      // `member` is from before the update, so the larger number is right either way: at 9, a call
      // with 7 changes nothing and answers 9.
      return Math.max(seq, member.last_read_seq)
    },
  }
}

function requireOwn({ member }: Seat, row: StoredMessage) {
  if (row.sender !== member.email) throw new Refusal(403, 'Du kan bare endre dine egne meldinger.')
}

/**
 * A share that expires exactly now is no longer live.
 */
function isLive(location: LiveLocation, now: string): boolean {
  return !location.stopped_at && location.expires_at > now
}

/**
 * The type is only asserted, not checked, and malformed JSON throws.
 */
function parse<T>(text: string | null): T | null {
  return text ? (JSON.parse(text) as T) : null
}

/** `@ola` and `@ola@firma.no` both mean the member with that address. */
function mentionsIn(text: string, members: string[]): string[] {
  if (!text.includes('@')) return []
  const folded = text.toLowerCase()
  return members.filter(email => folded.includes(`@${email}`) || folded.includes(`@${email.split('@')[0]}`))
}

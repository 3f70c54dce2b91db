/*
 * Builds the list of notifications afresh on each request, from unread messages, test notices and
 * the news of the feed. Nothing is stored for messages: one drops out as soon as the reader's
 * `last_read_seq` reaches it. Test notices live in a map that the two routes share, keyed by
 * person.
 */
import type { Area } from '../core/core.ts'
import { DIRECT } from '../core/people.ts'
import { pageSize } from '../core/request.ts'
import { messagePreview } from '../core/conversations.ts'
import { newsFor } from './feed/posts.ts'

type Unread = {
  conversation_id: string
  company: string
  kind: string
  mode: string | null
  title: string | null
  seq: number
  sender: string
  sender_name: string
  body: string
  created_at: string
  mentioned: number
  /** An agent wrote it. */
  reported: number
}

/** What the desktop tells a person about: unread messages and posts, until they are seen, and the test notice. */
export const notificationsArea: Area = {
  routes(app, core) {
    const { clock, db } = core
    /** Test notices last as long as the server runs. */
    const tests = new Map<string, string[]>()

    app.get('/api/notifications', c => {
      // `instr` gives a position, or 0 when the reader isn't mentioned. The quotes around the
      // address keep a short one from being found inside a longer one. The newest come first, so
      // the limit cuts off the oldest.
      const unread = db.all<Unread>(
        `SELECT c.id AS conversation_id, c.company, c.kind, c.mode, c.title, m.seq, m.sender, p.name AS sender_name,
           m.body, m.created_at, instr(coalesce(m.mentions, ''), '"' || mine.email || '"') AS mentioned,
           EXISTS (SELECT 1 FROM agent_reports r WHERE r.conversation_id = m.conversation_id AND r.seq = m.seq) AS reported
         FROM members mine JOIN conversations c ON c.id = mine.conversation_id
         JOIN messages m ON m.conversation_id = c.id AND m.seq > mine.last_read_seq
         JOIN people p ON p.email = m.sender
         WHERE mine.email = ? AND mine.left_at IS NULL AND mine.muted = 0 AND m.sender <> mine.email AND m.deleted = 0
         ORDER BY m.created_at DESC LIMIT ?`,
        c.var.me,
        pageSize(c),
      )
      const notices = (tests.get(c.var.me) ?? []).map(at => ({
        notification_id: `test:${at}`,
        created_at: at,
        updated_at: at,
        kind: 'message',
        title: 'Zelto Chat',
        body_preview: 'Slik ser et varsel ut.',
        deep_link_path: '/meldinger',
      }))
      return c.json({ notifications: [...notices, ...unread.map(notificationOf), ...newsFor(core, c.var.me)] })
    })

    app.post('/api/push/test', c => {
      // The newest goes first and five are kept, so a sixth test pushes out the oldest.
      tests.set(c.var.me, [clock.iso(), ...(tests.get(c.var.me) ?? [])].slice(0, 5))
      return c.json({ sent: 1 })
    })
  },
}

function notificationOf(row: Unread) {
  const ref = `${row.company}:${row.conversation_id}`
  // Message 5 of conversation `c1` in `solbakken` gives
  // `doc=solbakken%3Ac1&msg=5&client=solbakken`. Direct conversations get no `client`.
  const link = new URLSearchParams({ doc: ref, msg: String(row.seq) })
  if (row.company !== DIRECT) link.set('client', row.company)
  // The id comes from the conversation and the message number, so a message keeps it from one
  // request to the next. A report by an agent counts as one even if it also mentions the reader.
  // The body of a secure conversation never reaches the preview.
  return {
    notification_id: `${row.conversation_id}:${row.seq}`,
    created_at: row.created_at,
    updated_at: row.created_at,
    kind: row.reported ? 'agent_report' : row.mentioned ? 'mention' : 'message',
    title: row.title ? `${row.sender_name} i ${row.title}` : row.sender_name,
    body_preview: row.mode === 'secure' ? '🔒 Kryptert melding' : messagePreview(row.body, []),
    deep_link_path: `/meldinger?${link}`,
  }
}

import { randomBytes } from 'node:crypto'
import { Refusal } from './answers.ts'
import type { Clock } from './clock.ts'
import type { Database } from './database.ts'
import type { Events } from './events.ts'
import { DIRECT, type People } from './people.ts'

export const CONVERSATION_TABLES = `
CREATE TABLE IF NOT EXISTS conversations (
  id TEXT PRIMARY KEY, company TEXT NOT NULL, kind TEXT NOT NULL, mode TEXT, title TEXT, topic TEXT, appearance TEXT,
  posting_policy TEXT NOT NULL DEFAULT 'open', created_at TEXT NOT NULL, last_seq INTEGER NOT NULL DEFAULT 0,
  pinned_seq INTEGER, handled_by TEXT, handled_since TEXT
);
CREATE TABLE IF NOT EXISTS members (
  conversation_id TEXT NOT NULL, email TEXT NOT NULL, role TEXT NOT NULL DEFAULT 'member', left_at TEXT,
  last_read_seq INTEGER NOT NULL DEFAULT 0, last_read_at TEXT,
  muted INTEGER NOT NULL DEFAULT 0, pinned INTEGER NOT NULL DEFAULT 0, archived INTEGER NOT NULL DEFAULT 0,
  draft TEXT, draft_reply_to INTEGER, translate_to TEXT, translate_send_to TEXT,
  nuvra_read INTEGER NOT NULL DEFAULT 0, nuvra_suggest TEXT NOT NULL DEFAULT 'auto',
  PRIMARY KEY (conversation_id, email)
) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS conversations_of_person ON members (email, left_at);
CREATE TABLE IF NOT EXISTS moved_conversations (
  id TEXT NOT NULL, company TEXT NOT NULL, PRIMARY KEY (id, company)
) WITHOUT ROWID;
`

export type ConversationKind = 'direct' | 'group' | 'channel' | 'portal'

export type Conversation = {
  id: string
  company: string
  kind: ConversationKind
  /** `secure`: end-to-end encrypted. */
  mode: string | null
  title: string | null
  topic: string | null
  appearance: string | null
  posting_policy: 'open' | 'owners'
  created_at: string
  last_seq: number
  pinned_seq: number | null
  handled_by: string | null
  handled_since: string | null
}

export type Member = {
  email: string
  role: 'owner' | 'member' | 'guest'
  left_at: string | null
  last_read_seq: number
  last_read_at: string | null
  translate_to: string | null
  translate_send_to: string | null
  nuvra_read: number
  nuvra_suggest: 'auto' | 'manual'
}

/** Somebody's place in a conversation: whoever holds one may read it. */
export type Seat = { conversation: Conversation; member: Member }

export type NewConversation = {
  company: string
  kind: ConversationKind
  members: string[]
  title?: string | null
  topic?: string | null
  postingPolicy?: string
  appearance?: unknown
  secure?: boolean
}

export type Conversations = ReturnType<typeof createConversations>

export function createConversations(db: Database, clock: Clock, events: Events, people: People) {
  const find = (id: string) => db.get<Conversation>('SELECT * FROM conversations WHERE id = ?', id)
  const memberOf = (id: string, email: string) =>
    db.get<Member>('SELECT * FROM members WHERE conversation_id = ? AND email = ? AND left_at IS NULL', id, email)

  /** The right to read, checked on every call. Nobody learns of a conversation that isn't theirs. */
  function seat(me: string, company: string, id: string): Seat {
    const conversation = find(id)
    const member = conversation && memberOf(id, me)
    if (!conversation || !member) throw new Refusal(404, 'Samtalen finnes ikke, eller du har ikke tilgang.')
    if (conversation.company !== company) {
      const moved = db.get('SELECT 1 FROM moved_conversations WHERE id = ? AND company = ?', id, company)
      if (!moved) throw new Refusal(404, 'Samtalen finnes ikke, eller du har ikke tilgang.')
      throw new Refusal(410, 'Samtalen er flyttet.', {
        code: 'conversation_moved',
        conversation_id: `${conversation.company}:${id}`,
      })
    }
    return { conversation, member }
  }

  function setMember(id: string, email: string, role: Member['role'], readUpTo: number) {
    db.run(
      `INSERT INTO members (conversation_id, email, role, last_read_seq) VALUES (?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET left_at = NULL, role = excluded.role, last_read_seq = excluded.last_read_seq
       WHERE left_at IS NOT NULL`,
      id,
      email,
      role,
      readUpTo,
    )
  }

  return {
    find,
    seat,
    memberEmails: (id: string) =>
      db
        .all<{ email: string }>('SELECT email FROM members WHERE conversation_id = ? AND left_at IS NULL', id)
        .map(row => row.email),

    /** People outside the company take part as guests. */
    addMembers(conversation: Conversation, emails: string[]) {
      db.transaction(() => {
        for (const email of emails) {
          const role = people.worksIn(email, conversation.company) ? 'member' : 'guest'
          // What was said before they came is not news to them.
          setMember(conversation.id, email, role, conversation.last_seq)
        }
        events.publish(conversation.id, { event: 'changed' })
      })
    },

    removeMember(conversation: Conversation, email: string) {
      db.transaction(() => {
        db.run(
          'UPDATE members SET left_at = ? WHERE conversation_id = ? AND email = ? AND left_at IS NULL',
          clock.iso(),
          conversation.id,
          email,
        )
        events.publish(conversation.id, { event: 'changed' })
        events.signal({ kind: 'person', email })
      })
    },

    /** A second direct conversation between the same two is the first one. */
    create(me: string, wanted: NewConversation): { id: string; created: boolean } {
      const others = [...new Set(wanted.members.map(email => email.trim().toLowerCase()))].filter(email => email !== me)
      const unknown = others.find(email => !people.find(email) || !people.worksIn(email, wanted.company))
      if (unknown) throw new Refusal(400, 'Personen kan ikke nås herfra.', { code: 'unknown_recipient' })
      const mode = wanted.secure ? 'secure' : null
      if (wanted.kind === 'direct') {
        if (others.length !== 1) throw new Refusal(400, 'En direktesamtale har én mottaker.')
        const existing = db.get<{ id: string }>(
          `SELECT c.id FROM conversations c
           JOIN members a ON a.conversation_id = c.id AND a.email = ? AND a.left_at IS NULL
           JOIN members b ON b.conversation_id = c.id AND b.email = ? AND b.left_at IS NULL
           WHERE c.kind = 'direct' AND c.company = ? AND c.mode IS ?`,
          me,
          others[0],
          wanted.company,
          mode,
        )
        if (existing) return { id: existing.id, created: false }
      }
      const id = newConversationId()
      db.transaction(() => {
        db.run(
          `INSERT INTO conversations (id, company, kind, mode, title, topic, posting_policy, appearance, created_at)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
          id,
          wanted.company,
          wanted.kind,
          mode,
          wanted.title,
          wanted.topic,
          wanted.postingPolicy === 'owners' ? 'owners' : 'open',
          wanted.appearance ? JSON.stringify(wanted.appearance) : null,
          clock.iso(),
        )
        setMember(id, me, 'owner', 0)
        for (const email of others) setMember(id, email, 'member', 0)
        events.publish(id, { event: 'changed' })
      })
      return { id, created: true }
    },

    /** A guest may read and write, and change nothing. */
    requireMayChange({ conversation, member }: Seat) {
      if (member.role === 'guest') {
        throw new Refusal(403, 'Som gjest kan du ikke endre samtalen.', { code: 'guest_forbidden' })
      }
      if (conversation.posting_policy === 'owners' && member.role !== 'owner') {
        throw new Refusal(403, 'Bare eiere kan endre denne samtalen.')
      }
    },
    mayPost: ({ conversation, member }: Seat) => conversation.posting_policy === 'open' || member.role === 'owner',
    isSecure: (conversation: Conversation) => conversation.mode === 'secure',
    refuseSecure(conversation: Conversation) {
      if (conversation.mode === 'secure') throw new Refusal(400, 'Dette går ikke i en sikker samtale.')
    },

    /** The rows that somebody's lists show: of one company, of one conversation, or of all. */
    rows(me: string, only: { company?: string; id?: string; archived?: boolean } = {}): ConversationRow[] {
      const where = `m.email = ? AND m.left_at IS NULL
        ${only.company ? 'AND c.company = ?' : ''} ${only.id ? 'AND c.id = ?' : ''}
        ${only.archived === false ? 'AND m.archived = 0' : ''}`
      const values = [me, ...(only.company ? [only.company] : []), ...(only.id ? [only.id] : [])]
      const found = db.all<ListedConversation>(
        `SELECT c.*, m.role AS my_role, m.last_read_seq, m.muted, m.pinned, m.archived, m.draft, m.draft_reply_to,
           m.translate_to, m.translate_send_to, m.nuvra_read, m.nuvra_suggest,
           l.sender AS last_sender, l.created_at AS last_at, l.body AS last_body, l.deleted AS last_deleted,
           l.attachments AS last_attachments, host.name AS company_name, host.company_no, handler.name AS handler_name,
           iif(c.last_seq > m.last_read_seq, (SELECT count(*) FROM messages u WHERE u.conversation_id = c.id
             AND u.seq > m.last_read_seq AND u.sender <> m.email AND u.deleted = 0), 0) AS unread,
           iif(c.last_seq > m.last_read_seq, (SELECT count(*) FROM messages u WHERE u.conversation_id = c.id
             AND u.seq > m.last_read_seq AND u.sender <> m.email AND u.deleted = 0
             AND instr(u.mentions, '"' || m.email || '"')), 0) AS mentioned
         FROM members m JOIN conversations c ON c.id = m.conversation_id
         LEFT JOIN messages l ON l.conversation_id = c.id AND l.seq = c.last_seq
         LEFT JOIN companies host ON host.slug = c.company
         LEFT JOIN people handler ON handler.email = c.handled_by
         WHERE ${where} ORDER BY l.created_at DESC`,
        ...values,
      )
      const participants = new Map<string, ParticipantRecord[]>()
      for (const row of db.all<ParticipantRecord>(
        `SELECT p.conversation_id, p.email, p.role, p.left_at, p.last_read_seq, who.name, who.last_seen_at
         FROM members m JOIN conversations c ON c.id = m.conversation_id JOIN members p ON p.conversation_id = c.id
         JOIN people who ON who.email = p.email WHERE ${where} ORDER BY who.name`,
        ...values,
      )) {
        const list = participants.get(row.conversation_id)
        if (list) list.push(row)
        else participants.set(row.conversation_id, [row])
      }
      return found.map(row => conversationRow(me, row, participants.get(row.id) ?? [], people))
    },
  }
}

type ListedConversation = Conversation & {
  my_role: Member['role']
  last_read_seq: number
  muted: number
  pinned: number
  archived: number
  draft: string | null
  draft_reply_to: number | null
  translate_to: string | null
  translate_send_to: string | null
  nuvra_read: number
  nuvra_suggest: 'auto' | 'manual'
  last_sender: string | null
  last_at: string | null
  last_body: string | null
  last_deleted: number | null
  last_attachments: string | null
  company_name: string | null
  company_no: number | null
  handler_name: string | null
  unread: number
  mentioned: number
}

type ParticipantRecord = {
  conversation_id: string
  email: string
  role: Member['role']
  left_at: string | null
  last_read_seq: number
  name: string
  last_seen_at: string | null
}

export type ConversationRow = ReturnType<typeof conversationRow>

function conversationRow(me: string, row: ListedConversation, members: ParticipantRecord[], people: People) {
  const guest = row.my_role === 'guest'
  const others = members.filter(member => member.email !== me && !member.left_at)
  const host = row.company === DIRECT ? null : { slug: row.company, name: row.company_name ?? row.company }
  return {
    conversation_id: row.id,
    company_slug: row.company,
    company_name: host?.name ?? null,
    company_no: row.company_no,
    kind: row.kind,
    mode: row.mode,
    title: row.title,
    display_title: row.title || others.map(member => member.name).join(', ') || 'Bare deg',
    topic: row.topic,
    appearance: row.appearance ? (JSON.parse(row.appearance) as Record<string, unknown>) : null,
    posting_policy: row.posting_policy,
    can_post: row.posting_policy === 'open' || row.my_role === 'owner',
    participants: members.map(member => {
      const { email, ...card } = people.card(member)
      return {
        member_email: email,
        ...card,
        role: member.role,
        left_at: member.left_at,
        last_read_seq: member.last_read_seq,
      }
    }),
    last_message_at: row.last_at,
    last_message_seq: row.last_seq,
    last_message_preview: previewOf(row),
    last_message_by: row.last_sender,
    unread_count: row.unread,
    mentioned_unread: row.mentioned,
    last_read_seq: row.last_read_seq,
    muted: row.muted === 1,
    pinned: row.pinned === 1,
    archived: row.archived === 1,
    pinned_message_seq: row.pinned_seq,
    draft: row.draft ? { text: row.draft, reply_to_seq: row.draft_reply_to } : null,
    guest,
    my_role: row.my_role,
    guest_count: members.filter(member => member.role === 'guest' && !member.left_at).length,
    host_company: guest ? host : null,
    handled_by: row.handled_by,
    handled_by_name: row.handler_name,
    handled_since: row.handled_since,
    translate_to: row.translate_to,
    translate_send_to: row.translate_send_to,
    nuvra_read: row.nuvra_read === 1,
    nuvra_suggest: row.nuvra_suggest,
  }
}

function previewOf(row: ListedConversation): string | null {
  if (!row.last_seq) return null
  if (row.mode === 'secure') return '🔒 Kryptert melding'
  if (row.last_deleted) return 'Meldingen er slettet'
  const files = row.last_attachments ? (JSON.parse(row.last_attachments) as { name: string }[]) : []
  return messagePreview(row.last_body ?? '', files)
}

/** The beginning, for lists and for the bar of the pinned message. Its lines tell clients what kind of message it is. */
export function messagePreview(body: string, files: { name: string }[]): string {
  return Array.from(body.trim() || (files[0] ? `📎 ${files[0].name}` : ''))
    .slice(0, 140)
    .join('')
}

/** Ids never hold a colon: clients write `<company>:<id>`. */
export function newConversationId(): string {
  return randomBytes(9).toString('base64url')
}

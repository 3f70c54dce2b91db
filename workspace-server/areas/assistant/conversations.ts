/** Conversations with the assistant, as clients store them. */
import { ENVIRONMENTS } from '../../../common/settings.ts'
import { Refusal } from '../../core/answers.ts'
import type { App, Call, Core, Example } from '../../core/core.ts'
import { readBody, text } from '../../core/request.ts'

/**
 * `messages` is the whole conversation as JSON text, and both times are in milliseconds. The
 * double key of `assistant_shares` lets a conversation be shared with a person only once. No
 * foreign key ties the two tables together, so deleting has to clear the shares itself.
 */
export const CONVERSATION_TABLES = `
CREATE TABLE IF NOT EXISTS assistant_conversations (
  id TEXT PRIMARY KEY, owner TEXT NOT NULL, company TEXT NOT NULL, title TEXT NOT NULL, messages TEXT NOT NULL,
  created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS assistant_conversations_of ON assistant_conversations (owner, company);
CREATE TABLE IF NOT EXISTS assistant_shares (
  conversation TEXT NOT NULL, email TEXT NOT NULL, PRIMARY KEY (conversation, email)
) WITHOUT ROWID;
`

/**
 * What a list needs. `messages` is kept apart in `Stored`, so lists needn't read whole
 * conversations.
 */
type Row = { id: string; owner: string; company: string; title: string; created_at: number; updated_at: number }
type Stored = Row & { messages: string }

const PATH = '/backend/api/assistant/conversations'
/**
 * The order counts: both inserts give their values in this order, with `messages` added at the
 * end.
 */
const COLUMNS = 'id, owner, company, title, created_at, updated_at'

export function conversationRoutes(app: App, { clock, db, people }: Core): void {
  // Checks membership and gives the company in one step. Each route calls it before it touches the
  // tables.
  const companyOf = (c: Call) => {
    const company = text(c.req.query('client'))
    people.requireCompany(c.var.me, company)
    return company
  }
  // Asking with the wrong company finds nothing, even when the id is right.
  const find = (id: string, company: string) =>
    db.get<Stored>('SELECT * FROM assistant_conversations WHERE id = ? AND company = ?', id, company)
  const isShared = (id: string, email: string) =>
    Boolean(db.get('SELECT 1 FROM assistant_shares WHERE conversation = ? AND email = ?', id, email))
  const summary = ({ id, title, created_at, updated_at }: Row) =>
    ({ id, title, createdAt: created_at, updatedAt: updated_at })
  // Falls back to the email when the owner is no longer among the people.
  const sharer = ({ owner }: Row) => people.find(owner)?.name ?? owner

  app.get(PATH, c => {
    const company = companyOf(c)
    const own = db.all<Row>(`SELECT ${COLUMNS} FROM assistant_conversations WHERE owner = ? AND company = ?`, c.var.me, company)
    // The company limits shared conversations too, so one shared from another company shows only
    // when that company is asked for.
    const shared = db.all<Row>(
      `SELECT ${COLUMNS} FROM assistant_conversations
       WHERE company = ? AND id IN (SELECT conversation FROM assistant_shares WHERE email = ?)`,
      company, c.var.me,
    )
    return c.json({
      conversations: own.map(summary),
      shared: shared.map(row => ({ ...summary(row), sharedBy: sharer(row) })),
    })
  })

  app.get(`${PATH}/:id`, c => {
    const row = find(c.req.param('id'), companyOf(c))
    // False also when there is no row, which the next line then refuses.
    const isMine = row?.owner === c.var.me
    // Someone it isn't shared with gets the same answer as for an id that doesn't exist.
    if (!row || (!isMine && !isShared(row.id, c.var.me))) throw new Refusal(404, 'Samtalen finnes ikke.')
    const messages = JSON.parse(row.messages) as unknown
    // `sharedBy` is there only for those who don't own the conversation, so a client can tell the
    // two apart by it.
    return c.json({ ...summary(row), messages, ...(!isMine && { sharedBy: sharer(row) }) })
  })

  // Creates or overwrites under an id that the client chooses. The whole list of messages is sent
  // each time and replaces the old one.
  app.put(`${PATH}/:id`, async c => {
    const company = companyOf(c)
    const id = c.req.param('id')
    const { messages, title } = await readBody(c)
    if (!Array.isArray(messages)) throw new Refusal(400, 'Samtalen mangler meldinger.')
    // Looked up by id alone, because the id is unique across companies. With `find`, a
    // conversation in another company would seem not to exist, and the upsert below would write
    // over it.
    const existing = db.get<Row>(`SELECT ${COLUMNS} FROM assistant_conversations WHERE id = ?`, id)
    // Having it shared with you gives reading only. The owner can't move it to another company by
    // saving it there either.
    if (existing && (existing.owner !== c.var.me || existing.company !== company)) {
      throw new Refusal(403, 'Bare den som eier samtalen, kan endre den.')
    }
    const now = clock.now()
    // `now` fills both times, but only `updated_at` is carried over on a conflict. A conversation
    // made at 1000 and saved again at 5000 keeps 1000 as created and gets 5000 as updated. Owner
    // and company stay as they were.
    db.run(
      `INSERT INTO assistant_conversations (${COLUMNS}, messages) VALUES (?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET title = excluded.title, messages = excluded.messages, updated_at = excluded.updated_at`,
      id, c.var.me, company, text(title), now, now, JSON.stringify(messages),
    )
    return c.json({})
  })

  app.delete(`${PATH}/:id`, c => {
    const company = companyOf(c)
    const id = c.req.param('id')
    // Together, so that shares are never left behind for a conversation that is gone.
    db.transaction(() => {
      // The count is 0 when the conversation isn't there or belongs to someone else. The shares
      // are then left alone, and the answer is the same, so deleting twice does no harm.
      const count = db.run('DELETE FROM assistant_conversations WHERE id = ? AND company = ? AND owner = ?', id, company, c.var.me)
      if (count > 0) db.run('DELETE FROM assistant_shares WHERE conversation = ?', id)
    })
    return c.json({})
  })
}

/**
 * Only role and text are fixed. Charts, operations, proposals and the like are extra parts, stored
 * as they come.
 */
type Line = { role: 'user' | 'assistant'; text: string; [part: string]: unknown }

/** What people have asked before. */
export function writeConversations({ clock, db }: Core, { email }: Example): void {
  // Both times are set to the same moment, counted back from the clock, so the examples keep their
  // age whenever they are written. Messages get ids from the conversation's and their place, such
  // as `eksempel-ruter-0`.
  const add = (id: string, owner: string, company: string, title: string, hoursAgo: number, lines: Line[]) => {
    const at = clock.now() - hoursAgo * 3_600_000
    const messages = lines.map((line, index) => ({ id: `${id}-${index}`, ...line }))
    db.run(
      `INSERT INTO assistant_conversations (${COLUMNS}, messages) VALUES (?, ?, ?, ?, ?, ?, ?)`,
      id, email(owner), company, title, at, at, JSON.stringify(messages),
    )
  }
  // The same id names the operation and keys its outcome, which is how the two are matched.
  const reminder = 'b'.repeat(32)
  add('eksempel-purring', 'Ingrid', 'solbakken', 'Send en purring til Kafé Måken', 3, [
    { role: 'user', text: 'Send en purring til Kafé Måken' },
    {
      role: 'assistant',
      text: 'Jeg kan minne om de forfalte fakturaene i «Fakturaer».',
      ms: 2100,
      operations: [{
        id: reminder,
        operation: 'Skriv i «Fakturaer»',
        method: 'POST',
        path: '/api/reminders',
        reason: 'Tre fakturaer er forfalt.',
        body: { group: 'Fakturaer', text: 'Husk å purre Kafé Måken: 18 450 kr er forfalt.' },
        cli: '',
      }],
      operationOutcomes: { [reminder]: { state: 'done', status: 200, ok: true, text: 'Påminnelsen står i «Fakturaer».' } },
    },
  ])
  // The proposal has the shape that the apply route reads: table, order and a new delivery day.
  // `applied` marks it as already done, and writing the example moves no order.
  add('eksempel-flytting', 'Ingrid', 'solbakken', 'Kan vi levere til Fjellstua en dag senere?', 27, [
    { role: 'user', text: 'Kan vi levere til Fjellstua en dag senere?' },
    {
      role: 'assistant',
      text: 'Ja. Brødene bakes samme natt, så det holder å flytte leveringen.',
      ms: 3400,
      proposal: { table: 'Ordrer', doc: '20098', values: { delivery_day: '2026-12-04' } },
      diff: [{ field: 'Leveringsdag', before: '2026-12-03', after: '2026-12-04' }],
      applied: true,
    },
  ])
  // 24 * 9 is 216 hours, nine days back.
  add('eksempel-julebakst', 'Ingrid', 'solbakken', 'Hva solgte best før jul?', 24 * 9, [
    { role: 'user', text: 'Hva solgte best før jul?' },
    {
      role: 'assistant',
      text: 'Julekaken, med god margin. **Pepperkakehus** solgte ut på to dager.',
      ms: 2800,
      charts: [{
        type: 'bar',
        title: 'Solgt i desember',
        x: ['Julekake', 'Lussekatter', 'Pepperkakehus', 'Krumkaker'],
        series: [{ key: 'solgt', label: 'Stykker', data: [1240, 980, 310, 275] }],
      }],
    },
  ])
  // Belongs to the other company, so Ingrid sees it only when she asks for that one.
  add('eksempel-ruter', 'Ingrid', 'fjordfrakt', 'Hvem kjører havna i morgen?', 20, [
    { role: 'user', text: 'Hvem kjører havna i morgen?' },
    { role: 'assistant', text: 'Amund Rud. Han begynner kl. 05:45 hos bakeriet.', ms: 1700 },
  ])
  // Marte's, and so outside Ingrid's own list. The share below is what lets her read it.
  add('eksempel-hotellavtalen', 'Marte', 'solbakken', 'Hotellavtalen', 5, [
    { role: 'user', text: 'Hva står i avtalen med Hotell Utsikten?' },
    {
      role: 'assistant',
      text:
        'Hotellet bestiller frokost **hver dag**, og kan endre antallet til kl. 14 dagen før.\n\n'
        + '- Faktura hver måned, 14 dagers frist\n- 8 % rabatt over 20 000 kr',
      ms: 3900,
      blocks: [{
        type: 'kpi',
        title: 'Så langt i år',
        items: [{ label: 'Levert', value: '312 400 kr' }, { label: 'Rabatt', value: '8 %', hint: 'Fra og med mars' }],
      }],
      research: { url: `${ENVIRONMENTS.stage}/nuvra/undersokelser/hotell` },
    },
  ])
  // Gives Ingrid one conversation under `shared`, with Marte as the one who shared it.
  db.run('INSERT INTO assistant_shares (conversation, email) VALUES (?, ?)', 'eksempel-hotellavtalen', email('Ingrid'))
}

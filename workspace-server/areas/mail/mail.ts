/*
 * Serves people's mailboxes: counts unread mail, lists threads, shows their messages, marks and
 * moves them, sends letters and has the assistant write drafts. Queries are tied to the caller
 * through the thread's owner, so ids of other people's mail find nothing. Lists name a thread by
 * its newest message, and the routes that change threads go from such a message id back to the
 * thread. Rows are turned into the client's form at the very end, by `threadOf` and `messageOf`.
 */
import { Refusal } from '../../core/answers.ts'
import type { Area } from '../../core/core.ts'
import { optionalText, pageSize, readBody, text, texts, whole } from '../../core/request.ts'
import { createMailboxes, MAIL_TABLES, type MailFile } from './mailboxes.ts'
import { sampleMail } from './sample.ts'

/**
 * A line of the thread list. Subject, sender, times and snippet come from the one message chosen
 * to stand for the thread, the counts from all its messages. Yes and no arrive as 1 and 0.
 */
type ThreadRow = {
  id: number
  mailbox: string
  starred: number
  message_count: number
  unread_count: number
  has_attachment: number
  newest: number
  to_addresses: string
} & Record<'subject' | 'snippet' | 'from_name' | 'from_email' | 'direction' | 'received_at' | 'read_at', string>

type MailRow = { id: number; thread: number; mailbox: string; letter: string; attachments: string; words: string } & Record<
  | 'direction' | 'from_name' | 'from_email' | 'to_addresses' | 'cc_addresses' | 'bcc_addresses' | 'subject'
  | 'received_at' | 'read_at' | 'body_text' | 'body_html',
  string
>

/** What each action makes of a whole thread. */
const ACTIONS: Readonly<Record<string, string>> = {
  archive: "folder = 'archived'",
  unarchive: "folder = ''",
  trash: "folder = 'trash'",
  restore: "folder = ''",
  star: 'starred = 1',
  unstar: 'starred = 0',
}

const ADDRESS = /^[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+$/

/**
 * The opening of the prompt for each kind of help. The keys are also the list of allowed actions.
 */
const WRITING: Readonly<Record<string, string>> = {
  draft: 'Skriv et svar på e-posten',
  improve: 'Forbedre svaret',
  shorten: 'Gjør svaret kortere',
  friendlier: 'Gjør svaret vennligere',
  formal: 'Gjør svaret mer formelt',
}

/** People's own mailboxes: a copy of everything that was sent and received, in threads. */
export const mailArea: Area = {
  edition: 3,
  tables: MAIL_TABLES,
  sample: sampleMail,

  routes(app, core) {
    const { clock, db, files, people, webPages } = core
    const mailboxes = createMailboxes(core)
    webPages.add('/inbox', 'Innboks')

    app.get('/api/inbox/status', c => {
      // Only received mail in threads that lie in no other folder counts, so archiving an unread
      // thread lowers the number.
      const unread = db.all<{ mailbox: string; count: number }>(
        `SELECT t.mailbox, COUNT(*) AS count FROM mail_threads t JOIN mails m ON m.thread = t.id
         WHERE t.owner = ? AND t.folder = '' AND m.direction = 'inbound' AND m.read_at IS NULL GROUP BY t.mailbox`,
        c.var.me,
      )
      // The grouping gives no row for a mailbox without unread mail, hence the fallback to 0.
      const accounts = mailboxes.of(c.var.me).map(({ id, address, name, color, is_primary }) => ({
        connection_id: id,
        connected_email: address,
        display_name: name,
        color,
        unread_count: unread.find(row => row.mailbox === id)?.count ?? 0,
        is_primary: is_primary === 1,
      }))
      const unreadCount = unread.reduce((sum, row) => sum + row.count, 0)
      return c.json({ connected: accounts.length > 0, unread_count: unreadCount, accounts })
    })

    app.get('/api/inbox/threads', c => {
      // The empty folder is the ordinary inbox, and threads that were put away carry a folder
      // name.
      const folder = c.req.query('folder') ?? ''
      // Each folder shows the newest message that belongs there.
      const direction = folder ? '' : c.req.query('direction') === 'outbound' ? 'outbound' : 'inbound'
      const account = c.req.query('account') ?? ''
      // `instr` tells upper case from lower, so the search words are lowercased before the
      // comparison.
      const words = (c.req.query('q') ?? '').trim().toLowerCase()
      // The inner select picks the message that stands for the thread; a thread with none in the
      // wanted direction drops out of the join. `starred` is no stored folder but a mark on
      // threads in the inbox. Account, direction and words are each bound twice, first to see
      // whether the filter is empty and then to compare, so the order of the values must follow
      // the question marks.
      const rows = db.all<ThreadRow>(
        `SELECT t.id, t.mailbox, t.starred, m.id AS newest, m.subject, substr(m.body_text, 1, 200) AS snippet,
           m.from_name, m.from_email, m.direction, m.to_addresses, m.received_at, m.read_at,
           (SELECT COUNT(*) FROM mails WHERE thread = t.id) AS message_count,
           (SELECT COUNT(*) FROM mails WHERE thread = t.id AND direction = 'inbound' AND read_at IS NULL) AS unread_count,
           EXISTS (SELECT 1 FROM mails WHERE thread = t.id AND attachments <> '[]') AS has_attachment
         FROM mail_threads t JOIN mails m ON m.id = (
           SELECT id FROM mails WHERE thread = t.id AND (? = '' OR direction = ?) ORDER BY received_at DESC, id DESC LIMIT 1)
         WHERE t.owner = ? AND (? = '' OR t.mailbox = ?)
           AND CASE ? WHEN 'starred' THEN t.starred = 1 AND t.folder = '' ELSE t.folder = ? END
           AND (? = 0 OR unread_count > 0)
           AND (? = '' OR EXISTS (SELECT 1 FROM mails WHERE thread = t.id AND instr(words, ?)))
         ORDER BY m.received_at DESC, t.id LIMIT ? OFFSET ?`,
        direction,
        direction,
        c.var.me,
        account,
        account,
        folder,
        folder,
        c.req.query('unread_only') === 'true',
        words,
        words,
        pageSize(c, 30),
        whole(c.req.query('offset')) ?? 0,
      )
      return c.json({ threads: rows.map(threadOf) })
    })

    app.get('/api/inbox/threads/:id/messages', c => {
      const account = c.req.query('account') ?? ''
      // The owner is part of the query, so somebody else's thread gives no rows and the same 404
      // as one that doesn't exist. Messages come oldest first, the other way round from the list.
      const rows = db.all<MailRow>(
        `SELECT m.*, t.mailbox FROM mails m JOIN mail_threads t ON t.id = m.thread
         WHERE t.id = ? AND t.owner = ? AND (? = '' OR t.mailbox = ?) ORDER BY m.received_at, m.id`,
        idOf(c.req.param('id')),
        c.var.me,
        account,
        account,
      )
      if (rows.length === 0) throw new Refusal(404, 'Samtalen finnes ikke.')
      const addresses = new Map(mailboxes.of(c.var.me).map(({ id, address }) => [id, address]))
      return c.json({ messages: rows.map(row => ({ ...messageOf(row), account_email: addresses.get(row.mailbox) })) })
    })

    /** Nobody reaches the mail of others. */
    const mailOf = (me: string, id: string) =>
      db.get<MailRow>(
        'SELECT m.*, t.mailbox FROM mails m JOIN mail_threads t ON t.id = m.thread WHERE m.id = ? AND t.owner = ?',
        idOf(id),
        me,
      )

    app.get('/api/inbox/messages/:id/attachments/:attachment', c => {
      const attachments = JSON.parse(mailOf(c.var.me, c.req.param('id'))?.attachments ?? '[]') as MailFile[]
      // The attachment id is the position in the stored list, as `messageOf` hands it out. An
      // unreadable number becomes -1 and finds nothing, and so does a message that isn't the
      // caller's, whose list is taken as empty.
      const found = attachments[whole(c.req.param('attachment')) ?? -1]
      if (!found) throw new Refusal(404, 'Vedlegget finnes ikke.')
      return c.json({ url: files.address(found.file, found.filename) })
    })

    /** A message stands for its whole thread, since lists name only the newest one. */
    function threadsOf(me: string, ids: unknown): number[] {
      // Ids that lead to no mail of the caller's disappear without an error. Two messages of the
      // same thread give it once, so each thread is changed a single time.
      return [...new Set(texts(ids).flatMap(id => mailOf(me, id)?.thread ?? []))]
    }

    app.post('/api/inbox/messages/mark-read', async c => {
      const { email_ids, read } = await readBody(c)
      for (const thread of threadsOf(c.var.me, email_ids)) {
        // Only a literal `false` marks as unread; when `read` is absent, the thread is marked as
        // read.
        if (read === false) {
          // Sets back just the newest received message, so the thread shows one unread however
          // long it is.
          db.run(
            `UPDATE mails SET read_at = NULL WHERE id = (SELECT id FROM mails WHERE thread = ? AND direction = 'inbound'
             ORDER BY received_at DESC, id DESC LIMIT 1)`,
            thread,
          )
        } else {
          // Messages already read keep the time at which they were first read.
          db.run('UPDATE mails SET read_at = ? WHERE thread = ? AND read_at IS NULL', clock.iso(), thread)
        }
      }
      return c.json({ ok: true })
    })

    app.post('/api/inbox/messages/actions', async c => {
      const { action, email_ids } = await readBody(c)
      const name = text(action)
      // Must come before the update, which puts the looked-up text straight into the SQL. `hasOwn`
      // also keeps out inherited names such as `toString`.
      if (!Object.hasOwn(ACTIONS, name)) throw new Refusal(400, 'Ukjent handling.')
      for (const thread of threadsOf(c.var.me, email_ids)) {
        db.run(`UPDATE mail_threads SET ${ACTIONS[name]} WHERE id = ?`, thread)
      }
      return c.json({ ok: true })
    })

    // Without a connection the first of the person's mailboxes is used. One that is named but not
    // theirs is refused, not replaced by the first.
    function senderOf(me: string, connection: string | undefined) {
      const own = mailboxes.of(me)
      const mailbox = connection ? own.find(one => one.id === connection) : own[0]
      if (!mailbox) throw new Refusal(400, 'Postkassen er ikke din.')
      return mailbox
    }

    app.post('/api/inbox/messages/send', async c => {
      const body = await readBody(c)
      const answered = mailOf(c.var.me, text(body.reply_to_email_id))
      // A mailbox named in the request goes first, then the one where the answered letter lies, so
      // an answer leaves from the address that was written to.
      const mailbox = senderOf(c.var.me, optionalText(body.connection_id) ?? answered?.mailbox)
      const { to, cc, bcc } = { to: texts(body.to), cc: texts(body.cc), bcc: texts(body.bcc) }
      const wrong = [...to, ...cc, ...bcc].find(address => !ADDRESS.test(address))
      // `wrong` is the first bad address among all three kinds of recipients. Copies alone aren't
      // enough: `to` must hold at least one address.
      if (to.length === 0 || wrong !== undefined) throw new Refusal(400, `Ugyldig adresse: ${wrong ?? 'ingen mottaker'}`)
      const name = people.find(c.var.me)?.name ?? ''
      const from = { name, email: mailbox.address }
      const letter = { from, to, cc, bcc, subject: text(body.subject), text: text(body.body_text) }
      // `idOf` gives 0 where it finds no number, and `||` then passes on to the thread of the
      // answered letter. With neither, the thread is undefined.
      const thread = idOf(text(body.gmail_thread_id)) || answered?.thread
      // One transaction around the sending, so a failure halfway leaves no copy in just some of
      // the mailboxes.
      db.transaction(() => mailboxes.send(mailbox, letter, { thread, answers: answered?.letter }))
      return c.json({ ok: true })
    })

    app.post('/api/inbox/ai/write', async c => {
      const body = await readBody(c)
      const action = text(body.action)
      const answered = mailOf(c.var.me, text(body.email_id))
      if (!answered || !Object.hasOwn(WRITING, action)) throw new Refusal(400, 'Det er ingenting å svare på.')
      // An empty draft is replaced by the subject of the answered letter: `shorten` with "Takk"
      // gives "Gjør svaret kortere: Takk".
      const prompt = `${WRITING[action]}: ${text(body.body_text) || answered.subject}`
      const context = { subject: answered.subject, text: answered.body_text }
      let answer = ''
      // The assistant answers in a stream of events. Only the text of the `token` events is
      // joined, and the client gets the whole at the end.
      for await (const event of core.assistant({ prompt, me: c.var.me, company: '', context })) {
        if (event.event === 'token') answer += text(event.text)
      }
      return c.json({ body_text: answer })
    })
  },
}

/** Threads and messages leave as `t12` and `m12`. */
const idOf = (id: string) => whole(id.replace(/^[tm]/, '')) ?? 0

/**
 * The fields taken out by name are renamed or converted, and the rest goes out as it is. Thread id
 * and `gmail_thread_id` are the same value, which the client sends back when it answers.
 * Whitespace in the snippet shrinks to single spaces, so line breaks in a letter don't show in the
 * list.
 */
function threadOf({ id, mailbox, newest, received_at, snippet, starred, has_attachment, to_addresses, ...row }: ThreadRow) {
  return {
    ...row,
    thread_id: `t${id}`,
    connection_id: mailbox,
    gmail_thread_id: `t${id}`,
    latest_email_id: `m${newest}`,
    last_received_at: received_at,
    snippet: snippet.replaceAll(/\s+/g, ' ').trim(),
    to_addresses: JSON.parse(to_addresses) as string[],
    starred: starred === 1,
    has_attachment: has_attachment === 1,
  }
}

/**
 * `letter` and `words` are held back from the client, and so is the `file` of each attachment. The
 * client gets a position instead, which the attachment route looks up again, so the stored order
 * must not change.
 */
function messageOf({ id, thread, mailbox, attachments, letter: _letter, words: _words, ...row }: MailRow) {
  return {
    ...row,
    email_id: `m${id}`,
    gmail_thread_id: `t${thread}`,
    connection_id: mailbox,
    to_addresses: JSON.parse(row.to_addresses) as string[],
    cc_addresses: JSON.parse(row.cc_addresses) as string[],
    bcc_addresses: JSON.parse(row.bcc_addresses) as string[],
    attachments: (JSON.parse(attachments) as MailFile[]).map(({ file: _file, ...about }, index) => ({
      attachment_id: String(index),
      ...about,
    })),
  }
}

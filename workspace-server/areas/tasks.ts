/*
 * Stores tasks and shows each on a web page of its own. The create route checks the fields in turn
 * and writes nothing until all have passed; its answer holds only the new id. The page asks for a
 * sign-in if needed, then decides whether the visitor may see the task. Link previews follow a
 * narrower rule of their own, because others than those concerned read them.
 */
import { html } from 'hono/html'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { isCalendarDay } from '../../common/calendarDays.ts'
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import { DIRECT } from '../core/people.ts'
import { optionalText, readBody, text } from '../core/request.ts'
import { newSecret } from '../core/secrets.ts'
import { visitor } from './artifacts/shownPages.ts'
import { askToSignIn, page } from './signInPage.ts'

/**
 * The columns that the page and the preview use; the table has more.
 */
type Task = {
  id: string
  company: string
  title: string
  assignee: string | null
  /** As 2027-01-31. */
  due_date: string | null
  /**
   * Plain text. The page keeps its line breaks and turns some addresses into links.
   */
  description: string
  entity_label: string | null
  author: string
}

/** What people have to do. Messages and cards become tasks, and the web shows them. */
export const tasksArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS tasks (
  id TEXT PRIMARY KEY, company TEXT NOT NULL, title TEXT NOT NULL, assignee TEXT, due_date TEXT,
  description TEXT NOT NULL, entity_type TEXT NOT NULL, entity_pk TEXT, entity_label TEXT, source TEXT,
  priority TEXT NOT NULL, author TEXT NOT NULL, created_at TEXT NOT NULL
);
`,

  routes(app, core) {
    const { clock, db, people, webPages } = core
    const find = (id: string) => db.get<Task>('SELECT * FROM tasks WHERE id = ?', id)

    app.post('/api/tasks/create', async c => {
      const body = await readBody(c)
      const company = text(body.company)
      // Comes before the other checks, so somebody outside the company gets its refusal whatever
      // else is wrong with the task.
      people.requireCompany(c.var.me, company)
      const title = text(body.title).trim()
      if (!title) throw new Refusal(400, 'Oppgaven mangler en tittel.')
      const due = optionalText(body.due_date)
      // A deadline may be missing, but one that is given must exist: 2027-02-29 is refused,
      // 2028-02-29 accepted.
      if (due && !isCalendarDay(due)) throw new Refusal(400, 'Fristen er ingen dag som finnes.')
      const assignee = optionalText(body.assignee_email)
      // Nobody needs to be assigned, but a named person must be known here.
      if (assignee && !people.find(assignee)) throw new Refusal(400, 'Fant ikke den som skal gjøre oppgaven.')
      const about = text(body.entity_type) || 'general'
      // Any type other than general points at something, so it needs the key of that thing. A
      // label alone is not enough.
      if (about !== 'general' && !body.entity_pk) throw new Refusal(400, 'Oppgaven sier ikke hvem den gjelder.')
      const id = newSecret().slice(0, 16)
      // The thirteen values must stay in the order of the columns named here. The assignee is
      // stored in lower case because maySee compares addresses exactly.
      db.run(
        `INSERT INTO tasks (id, company, title, assignee, due_date, description, entity_type, entity_pk, entity_label, source,
           priority, author, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        id, company, title, assignee?.toLowerCase(), due, text(body.description), about, optionalText(body.entity_pk),
        optionalText(body.entity_label), optionalText(body.source), text(body.priority) || 'normal', c.var.me, clock.iso(),
      )
      return c.json({ task: { task_id: id } })
    })

    /** Outside companies a task is between two people. */
    const maySee = (me: string, { assignee, author, company }: Task) =>
      company === DIRECT ? [author, assignee].includes(me) : people.worksIn(me, company)

    app.get('/tasks', (c, next) => {
      // Without a doc this isn't about a single task, and the next handler for the path takes
      // over.
      if (!c.req.query('doc')) return next()
      const me = visitor(c, core)
      // The form remembers this address with its query, so the person lands on the same task after
      // signing in.
      if (!me) return askToSignIn(c)
      const task = find(text(c.req.query('doc')))
      // One answer for both cases, so the page doesn't reveal that a task exists to somebody who
      // may not see it.
      if (!task || !maySee(me, task)) {
        return page(c, html`<h1>Oppgaver</h1><p>Oppgaven finnes ikke, eller du har ikke tilgang.</p>`, 404, 'Oppgaver')
      }
      // Falls back to the address when the person can no longer be found.
      const name = (email: string) => people.find(email)?.name ?? email
      // Noon in UTC keeps the calendar day the same in nearly every time zone, where midnight
      // would slip to the day before west of Greenwich. 2028-02-29 becomes "29. februar 2028".
      const due = task.due_date && new Date(`${task.due_date}T12:00:00Z`).toLocaleDateString('nb-NO', { dateStyle: 'long' })
      return page(
        c,
        html`<h1>${task.title}</h1>
          <p>${task.assignee ? `Ansvarlig: ${name(task.assignee)}` : 'Ikke tildelt'}<br />${due ? `Frist: ${due}` : 'Uten frist'}</p>
          ${task.entity_label ? html`<p>Gjelder ${task.entity_label}</p>` : ''}
          <p style="white-space: pre-line; overflow-wrap: anywhere">${withLinks(task.description)}</p>
          <p><small>Laget av ${name(task.author)}</small></p>`,
        200,
        task.title,
      )
    })
    // Everybody in the conversation reads the preview, also of a task that is none of their business.
    webPages.add('/tasks', 'Oppgaver', ({ searchParams }) => {
      // No preview for an unknown task or one between two people; for a company's task only the
      // title is given away.
      const task = find(searchParams.get('doc') ?? '')
      return task && task.company !== DIRECT ? { title: task.title, site_name: 'Zelto' } : null
    })
  },

  // Adds one task and two chat messages: the first links to the task, the second carries a card
  // from which tasks can be made.
  sample({ clock, db }, { email, say }) {
    // The id is fixed so that the message below can link to it. The deadline is five days from
    // now, cut to the first ten characters of the ISO time, which are the date.
    db.run(
      `INSERT INTO tasks (id, company, title, assignee, due_date, description, entity_type, priority, author, created_at)
       VALUES ('brett-2027', 'solbakken', 'Bestill nye brett til ovn 3', ?, ?, 'De gamle er skjeve.', 'general', 'normal', ?, ?)`,
      email('Ragnhild'),
      clock.iso(clock.now() + 5 * 86_400_000).slice(0, 10),
      email('Jonas'),
      clock.iso(),
    )
    say('Produksjon', email('Jonas'), {
      clientToken: 'example-task',
      body: `Hvem tar denne? ${ENVIRONMENTS.stage}/tasks?doc=brett-2027`,
    })
    // Both buttons of the card share these texts and differ in title and entity. The second has no
    // entityPk, and the create route refuses a customer task without that key with 400, so the
    // example covers a failing button as well.
    const followUp = (title: string, entity: Record<string, string>) => ({
      kind: 'task',
      title,
      taskTitle: 'Følg opp Kafé Måken om forfalte fakturaer',
      description: 'Tre fakturaer er forfalt, til sammen 18 450 kr.',
      source: 'credit',
      ...entity,
    })
    say('Fakturaer', email('Hanne'), {
      clientToken: 'example-follow-up',
      body: 'Kafé Måken må følges opp.',
      card: {
        fallback: 'Kafé Måken må følges opp',
        blocks: [
          { type: 'heading', eyebrow: 'Kredittkontroll', title: 'Kafé Måken', subtitle: '18 450 kr er forfalt', tone: 'warn' },
          {
            type: 'actions',
            items: [
              followUp('Lag oppfølging', { entityType: 'customer', entityPk: '10020', entityLabel: 'Kafé Måken' }),
              // Whoever wrote the card forgot which customer.
              followUp('Uten kundenummer', { entityType: 'customer', entityLabel: 'Kafé Måken' }),
            ],
          },
        ],
      },
    })
  },
}

/** A text with the links that lead back into the workspace. */
const withLinks = (description: string) =>
  description.split(/(https:\/\/\S+)/).map((part, index) =>
    (index % 2 && part.startsWith(`${ENVIRONMENTS.stage}/`) ? html`<a href="${part}">${part}</a>` : part))

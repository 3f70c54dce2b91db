/*
 * Keeps drafted customer replies in one table and lets people read and decide them over three
 * routes. Reading and deciding both fetch the row through find, which checks the caller's company
 * first. A decision moves a row from pending to executed or rejected, and the condition in the
 * UPDATE keeps it from being decided twice. Approving may bring an edited text, which is stored
 * beside the original payload and handed back as an override when the approval is read. The sample
 * adds rows together with chat messages whose links carry the same ids.
 */
import { ENVIRONMENTS } from '../../../common/settings.ts'
import { Refusal } from '../../core/answers.ts'
import type { Area, Call } from '../../core/core.ts'
import { optionalText, readBody, text, type Body } from '../../core/request.ts'

type Approval = {
  id: string
  company: string
  title: string
  status: 'pending' | 'executed' | 'rejected'
  decided_by: string | null
  /**
   * JSON text, parsed when the approval is read. A decision leaves it as it was, so the first
   * draft can still be read afterwards.
   */
  payload: string
  /**
   * The edited text that came with an approval, kept apart from the draft inside payload.
   */
  reply_text: string | null
}

const BASE = '/api/cs/approvals/:id'

/** Replies to customers that wait for somebody to say yes. */
export const approvalsArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS approvals (
  id TEXT PRIMARY KEY, company TEXT NOT NULL, title TEXT NOT NULL, status TEXT NOT NULL, decided_by TEXT,
  payload TEXT NOT NULL, reply_text TEXT
);
`,

  routes(app, { db, people, webPages }) {
    // The row is fetched by id alone and then compared with the company. An id from another
    // company gives null just like an unknown one, so callers answer both in the same way.
    const find = (c: Call, company: string): Approval | null => {
      // The result isn't used, so this check can stop a call only by throwing. It stands before
      // the query so that nothing is read for an outsider.
      people.requireCompany(c.var.me, company)
      const approval = db.get<Approval>('SELECT * FROM approvals WHERE id = ?', c.req.param('id'))
      return approval?.company === company ? approval : null
    }

    app.get(BASE, c => {
      const approval = find(c, text(c.req.query('company')))
      if (!approval) throw new Refusal(404, 'Godkjenningen finnes ikke.')
      const { title, status, decided_by, payload, reply_text } = approval
      // With no stored reply_text, or an empty one, metadata_json is an empty object, and the text
      // in command_payload is the one to show.
      return c.json({
        approval_request: {
          title,
          status,
          decided_by,
          command_payload: JSON.parse(payload) as unknown,
          metadata_json: reply_text ? { overrides: { reply_text } } : {},
        },
      })
    })

    /** A refusal is an answer here and no failure. */
    const decide = (c: Call, { company }: Body, status: Approval['status'], reply?: string) => {
      const approval = find(c, text(company))
      if (!approval) return c.json({ ok: false, error: 'not_found' })
      // Comes after find, so a member who doesn't lead gets not_found for an unknown id and
      // leader_required for one that exists.
      if (!people.leads(c.var.me)) return c.json({ ok: false, error: 'leader_required' })
      // Status is tested in the same statement that changes it. If two leaders answer at once, the
      // first update takes the row out of pending, the second matches nothing, and its caller gets
      // not_pending.
      const decided = db.run(
        `UPDATE approvals SET status = ?, decided_by = ?, reply_text = ? WHERE id = ? AND status = 'pending'`,
        status,
        c.var.me,
        reply,
        approval.id,
      )
      return c.json(decided ? { ok: true } : { ok: false, error: 'not_pending' })
    }
    app.post(`${BASE}/approve`, async c => {
      const body = await readBody(c)
      // A body without overrides is allowed: the optional chaining then passes undefined on, and
      // the draft is approved unedited.
      return decide(c, body, 'executed', optionalText((body.overrides as Body | undefined)?.reply_text))
    })
    // The company comes from the body here as for approve, while the GET route takes it from the
    // query. No reply is passed on.
    app.post(`${BASE}/reject`, async c => decide(c, await readBody(c), 'rejected'))

    webPages.add('/kundeservice', 'Kundeservice')
  },

  sample({ clock, conversations, db }, { conversation, email, say, size }) {
    // Times count back from the clock, so the sample looks equally fresh whenever it is made.
    const hoursAgo = (hours: number) => clock.iso(clock.now() - hours * 3_600_000)
    const draft = [
      'Hei Vilde!',
      '',
      'Pakken har stått på terminalen i Ålesund siden i går. Vi kjører den ut med egen bil i morgen tidlig, så den er hos dere før kl. 9.',
      '',
      'Hilsen Fjordfrakt',
    ]
    // The keys with dots in them are flat names, not nested objects. The events run from newest to
    // oldest, and the first, 26 hours old, agrees with hours_since_event.
    const payload = {
      object_id: '48210',
      reply_text: draft.join('\n'),
      context: {
        'ticket.id': '48210',
        'ticket.properties.subject': 'Hvor blir det av kaffemaskinen?',
        'ticket.properties.hs_primary_company': 'Kafé Måken',
        'shipment': {
          outcome: 'stuck',
          parcel: '370 7224 0098',
          carrier: 'Fjordfrakt',
          status: 'På terminal',
          hours_since_event: 26,
          tracking_url: `${ENVIRONMENTS.stage}/kundeservice/sporing/37072240098`,
          events: [
            { at: hoursAgo(26), status: 'arrived', description: 'Kom til terminalen', city: 'Ålesund' },
            { at: hoursAgo(31), status: 'moving', description: 'Underveis', city: 'Molde' },
            { at: hoursAgo(38), status: 'moving', description: 'Sortert', city: 'Trondheim' },
            { at: hoursAgo(44), status: 'picked_up', description: 'Hentet hos avsender', city: 'Trondheim' },
            { at: hoursAgo(50), status: 'registered', description: 'Meldt inn av avsender', city: '' },
          ],
        },
      },
    }
    // Leaves out decided_by and reply_text, as nobody has answered yet. The type of about holds
    // later samples to the shape of the first payload.
    const add = (id: string, title: string, about: typeof payload) =>
      db.run(
        `INSERT INTO approvals (id, company, title, status, payload) VALUES (?, 'fjordfrakt', ?, 'pending', ?)`,
        id,
        title,
        JSON.stringify(about),
      )
    add('pakke-48210', 'Svar om en pakke som står stille', payload)
    // The link names the id added just above, so the two have to change together.
    say('Ruter i dag', email('Sofie'), {
      clientToken: 'example-approval',
      body: [
        'Kaffemaskinen til Kafé Måken står stille på terminalen.',
        'Godkjenn eller avvis:',
        `${ENVIRONMENTS.stage}/kundeservice?approval=pakke-48210&client=fjordfrakt`,
      ].join('\n'),
    })
    // A small sample ends with the one approval and its message.
    if (size === 'small') return

    const delivered = 'Hei Torunn!\n\nPakken ble levert i går, og naboen tok imot den.\n\nHilsen Fjordfrakt'
    // The spread stands first, so the fields after it win: the carrier is kept, while outcome,
    // parcel, status and events are replaced.
    add('pakke-48211', 'Svar om en pakke som er levert', {
      object_id: '48211',
      reply_text: delivered,
      context: {
        'ticket.id': '48211',
        'ticket.properties.subject': 'Pakken er ikke her',
        'ticket.properties.hs_primary_company': 'Torunn Giske',
        'shipment': {
          ...payload.context.shipment,
          outcome: 'delivered',
          parcel: '370 7224 0111',
          status: 'Levert',
          hours_since_event: 20,
          events: [{ at: hoursAgo(20), status: 'delivered', description: 'Levert til nabo', city: 'Ålesund' }],
        },
      },
    })
    const [sofie, tariq] = [email('Sofie'), email('Tariq')]
    // The group may exist already, so it is made only when missing, and before the message below
    // is said in it.
    if (!conversation('Kundeservice')) {
      conversations.create(sofie, { company: 'fjordfrakt', kind: 'group', title: 'Kundeservice', members: [tariq] })
    }
    say('Kundeservice', tariq, {
      clientToken: 'example-approval-2',
      body: [
        'Stemmer dette, Sofie? Da godkjenner jeg.',
        'Godkjenn eller avvis:',
        `${ENVIRONMENTS.stage}/kundeservice?approval=pakke-48211&client=fjordfrakt`,
      ].join('\n'),
    })
  },
}

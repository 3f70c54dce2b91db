/*
 * Stores the numbers that a person uploads from a phone and joins them with the numbers of the
 * people here. An upload may take several calls: each stamps its rows with a generation, and the
 * last one sweeps away rows older than the first call. Matches are computed from the table when
 * asked for, so somebody who arrives later turns up without a new upload.
 */
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import type { Person } from '../core/people.ts'
import { optionalText, readBody, text, type Body } from '../core/request.ts'

const BASE = '/api/team-chat/phonebook'
const MOST_NUMBERS = 5000
/** Country codes of the regions that people here have phones from. */
const PREFIXES: Record<string, string> = { NO: '+47', SE: '+46', DK: '+45', FI: '+358' }

type Match = Person & { client_id: string }

/** Finds out which of a person's contacts are here already. */
export const phonebookArea: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS phonebook (
      owner TEXT NOT NULL, phone TEXT NOT NULL, client_id TEXT NOT NULL, generation TEXT NOT NULL,
      PRIMARY KEY (owner, phone)
    ) WITHOUT ROWID;
    CREATE INDEX IF NOT EXISTS phonebook_numbers ON phonebook (phone);`,

  /** Ingrid has sent hers from a phone, so that the desktop has somebody to show. */
  sample({ clock, db }, { email }) {
    for (const name of ['Tariq', 'Silje', 'Kjell', 'Lina']) {
      db.run(
        `INSERT INTO phonebook (owner, phone, client_id, generation)
         SELECT ?, phone, 'phone:' || rowid, ? FROM people WHERE email = ?`,
        email('Ingrid'),
        clock.iso(),
        email(name),
      )
    }
  },

  routes(app, { clock, db, people }) {
    // The numbers must be equal as text, which is why the upload puts country codes on them first.
    // The owner's own number is left out.
    const matches = (owner: string) =>
      db.all<Match>(
        `SELECT p.*, b.client_id FROM phonebook b JOIN people p ON p.phone = b.phone
         WHERE b.owner = ? AND p.email <> b.owner ORDER BY p.name`,
        owner,
      )

    app.post(`${BASE}/sync`, async c => {
      const body = await readBody(c)
      const prefix = PREFIXES[text(body.region)] ?? ''
      // With region `NO`, `12345678` becomes `+4712345678`, while a number that starts with `+`
      // stays as it is. With a region that isn't listed, the number is kept as sent. If `contacts`
      // is no list, the call stores nothing but can still sweep.
      const sent = (Array.isArray(body.contacts) ? (body.contacts as Body[]) : []).map(contact => {
        const phone = text(contact.phone)
        return { client_id: text(contact.client_id), phone: phone.startsWith('+') ? phone : prefix + phone }
      })
      // One stamp for the whole call. The client gets it back, to send as `sweep_since` at the
      // end.
      const generation = clock.iso()
      return db.transaction(() => {
        for (const { client_id, phone } of sent) {
          // The key is owner and phone. A number sent again takes the new generation, which saves
          // it from the sweep; if two contacts share a number, the later one's `client_id` stays.
          db.run(
            'INSERT OR REPLACE INTO phonebook (owner, phone, client_id, generation) VALUES (?, ?, ?, ?)',
            c.var.me,
            phone,
            client_id,
            generation,
          )
        }
        // The last call of an upload names its first one: what wasn't sent again since then is gone from the phone.
        const since = optionalText(body.sweep_since)
        if (since) db.run('DELETE FROM phonebook WHERE owner = ? AND generation < ?', c.var.me, since)
        const kept = db.get<{ count: number }>('SELECT count(*) AS count FROM phonebook WHERE owner = ?', c.var.me)!
        // Counted after replacing and sweeping, so it is the size of the whole phonebook that
        // matters, not that of the call. Exactly 5000 is still accepted.
        if (kept.count > MOST_NUMBERS) {
          throw new Refusal(400, 'Telefonboka er for stor.', { code: 'contact_limit_reached' })
        }
        // These are client ids. They limit `matched` to the contacts of this call, whereas the GET
        // route gives the matches of the whole phonebook.
        const numbers = new Set(sent.map(contact => contact.client_id))
        // An owner has at most one row for a number, so the rows counted are the people who have
        // it in their phonebooks, the caller included.
        const importers = sent.map(({ client_id, phone }) => [
          client_id,
          db.get<{ count: number }>('SELECT count(*) AS count FROM phonebook WHERE phone = ?', phone)!.count,
        ])
        return c.json({
          generation,
          matched: matches(c.var.me)
            .filter(match => numbers.has(match.client_id))
            .map(match => ({ client_id: match.client_id, ...people.card(match) })),
          importers: Object.fromEntries(importers) as Record<string, number>,
          retry: [],
        })
      })
    })

    app.get(BASE, c => c.json({ contacts: matches(c.var.me).map(people.card) }))

    app.delete(BASE, c => {
      db.run('DELETE FROM phonebook WHERE owner = ?', c.var.me)
      return c.json({ deleted: true })
    })
  },
}

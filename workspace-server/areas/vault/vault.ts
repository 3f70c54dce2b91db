/*
 * Serves the vault over HTTP: listing, creating, changing, showing, disabling and sharing entries,
 * and reading their log. Each route settles the company in the query through `companyOf`; those
 * for a single entry do so by way of `seen`, and those that change one by way of `managed`, so
 * rights are settled before anything is written. `createEntries` works out levels and does much of
 * the SQL, while the rules of each request are kept here. Refusals are thrown, and what lasts
 * between requests is in the database.
 */
import { randomUUID } from 'node:crypto'
import { Refusal } from '../../core/answers.ts'
import type { Area, Call } from '../../core/core.ts'
import { DIRECT } from '../../core/people.ts'
import { pageSize, readBody, text, type Body } from '../../core/request.ts'
import { createEntries, LEVELS, VAULT_TABLES, type Fields, type Level } from './entries.ts'
import { vaultSample } from './sample.ts'

const SCOPES = ['company', 'personal', 'platform']
const MOST_REVEALS_A_MINUTE = 10
const E_MAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

/** Passwords and keys that a company shares. A value leaves in the answer of `reveal` alone. */
export const vaultArea: Area = {
  tables: VAULT_TABLES,

  routes(app, core) {
    const { clock, db, people } = core
    const entries = createEntries(core)
    const base = '/backend/api/vault/secrets'

    // Set on the way out, when the answer is there. The tests expect it on refusals and on the
    // list as well as on shown values.
    app.use(`${base}/*`, async (c, next) => {
      await next()
      c.header('Cache-Control', 'no-store')
    })

    app.get(base, c => {
      const company = companyOf(c)
      const q = text(c.req.query('q')).trim().toLowerCase()
      const withDisabled = c.req.query('include_disabled') === 'true'
      // The list holds entries of every company, and the last step is what keeps the others' out:
      // `levelOf` gives null and the entry vanishes. An empty `q` is found in any text and filters
      // nothing away.
      const secrets = entries
        .list(c.req.query('scope') ?? 'company')
        .filter(one => withDisabled || one.status === 'active')
        .filter(one => [one.name, one.target_url, one.username].some(part => part.toLowerCase().includes(q)))
        .flatMap(one => {
          const level = entries.levelOf(one, c.var.me, company)
          return level ? [entries.shown(one, level)] : []
        })
      return c.json({ secrets })
    })

    app.post(base, async c => {
      const company = companyOf(c)
      const body = await readBody(c)
      const scope = text(body.scope)
      if (!SCOPES.includes(scope)) throw refused(400, 'bad_scope', 'Velg hvor oppføringen skal lagres.')
      if (scope === 'company' && company === DIRECT) throw refused(400, 'bad_scope', 'Velg et selskap først.')
      if (scope === 'platform' && !people.isAdministrator(c.var.me)) {
        throw refused(403, 'admin_required', 'Bare plattform-administratorer kan lagre her.')
      }
      // Not trimmed, since spaces and line breaks can belong to a secret.
      const value = text(body.value)
      if (!value) throw refused(400, 'value_required', 'Oppføringen mangler en verdi.')
      const fields = readFields(body)
      const now = clock.iso()
      const id = randomUUID()
      // Entry, value and event stand or fall together.
      db.transaction(() => {
        // The numeric `allow_reveal` has to come after the spread fields, to replace the boolean
        // among them.
        entries.add(
          {
            ...fields,
            secret_id: id,
            company: scope === 'company' ? company : '',
            scope,
            owner_email: c.var.me,
            allow_reveal: Number(fields.allow_reveal),
            agent_enabled: 0,
            rotation_locked: 0,
            step_up: 0,
            status: 'active',
            source: 'manual',
            created_at: now,
            updated_at: now,
            last_rotated_at: now,
          },
          value,
        )
        entries.log(id, 'created', c.var.me)
      })
      return c.json({ secret: shownTo(c, id) })
    })

    app.get(`${base}/:id`, c => {
      const { entry, level } = seen(c)
      const shares = level === 'manage' ? entries.sharesOf(entry.secret_id) : undefined
      return c.json({ secret: entries.shown(entry, level), shares })
    })

    app.put(`${base}/:id`, async c => {
      const id = managed(c)
      const body = await readBody(c)
      // Replaces the whole set, so what is left out isn't kept: without `allow_reveal` in the body
      // showing is switched on, and without `visibility` the entry goes to the team.
      const fields = readFields(body)
      const value = text(body.value)
      // The lock covers the value alone; without one in the body the other fields can still be
      // changed. It is checked ahead of the transaction, so a refused request saves nothing.
      if (value && seen(c).entry.rotation_locked) {
        throw refused(409, 'rotation_locked', 'Verdien skrives et annet sted og kan ikke endres herfra.')
      }
      db.transaction(() => {
        db.run(
          `UPDATE vault_secrets SET name = ?, secret_type = ?, username = ?, target_url = ?, notes = ?, tags = ?,
             visibility = ?, allow_reveal = ?, updated_at = ? WHERE secret_id = ?`,
          fields.name,
          fields.secret_type,
          fields.username,
          fields.target_url,
          fields.notes,
          fields.tags,
          fields.visibility,
          fields.allow_reveal,
          clock.iso(),
          id,
        )
        entries.log(id, 'updated', c.var.me)
        // Leaves only the callback, so the fields are still saved. A new value adds a second
        // event, `rotated`, after `updated`.
        if (!value) return
        entries.setValue(id, value)
        db.run('UPDATE vault_secrets SET last_rotated_at = ? WHERE secret_id = ?', clock.iso(), id)
        entries.log(id, 'rotated', c.var.me)
      })
      return c.json({ secret: shownTo(c, id) })
    })

    app.post(`${base}/:id/reveal`, c => {
      const { entry, level } = seen(c)
      // The refusal is worked out before the log is written, because the budget counts `revealed`
      // events and must not count this one yet. Logging comes before the throw, so denied tries
      // are kept as well.
      const refusal = refusalToReveal(c.var.me, entry, level)
      entries.log(entry.secret_id, refusal ? 'reveal_denied' : 'revealed', c.var.me)
      if (refusal) throw refusal
      return c.json({ value: entries.reveal(entry.secret_id) })
    })

    app.get(`${base}/:id/audit`, c => {
      const events = db.all(
        `SELECT audit_id, action, actor_email, actor_kind, created_at FROM vault_events
         WHERE secret_id = ? ORDER BY audit_id DESC LIMIT ?`,
        seen(c).entry.secret_id,
        pageSize(c),
      )
      return c.json({ events })
    })

    for (const [path, status] of [['enable', 'active'], ['disable', 'disabled']] as const) {
      app.post(`${base}/:id/${path}`, c => {
        const id = managed(c)
        db.run('UPDATE vault_secrets SET status = ?, updated_at = ? WHERE secret_id = ?', status, clock.iso(), id)
        entries.log(id, `${path}d`, c.var.me)
        return c.json({ ok: true })
      })
    }

    app.post(`${base}/:id/shares`, async c => {
      const id = managed(c)
      const body = await readBody(c)
      const email = text(body.grantee_email).trim().toLowerCase()
      const level = text(body.level) as Level
      if (!LEVELS.includes(level)) throw refused(400, 'bad_level', 'Velg hva kollegaen skal kunne gjøre.')
      // A personal entry is near to everybody, so without `companiesOf` any well-formed address
      // would pass for one. For a company entry `isNear` asks that the receiver works there, for a
      // platform entry that they are an administrator.
      const isColleague =
        E_MAIL.test(email) && people.companiesOf(email).length > 0 && entries.isNear(seen(c).entry, email, companyOf(c))
      if (!isColleague) throw refused(400, 'not_a_colleague', 'Du kan bare dele med kolleger som har tilgang hit.')
      // Sharing again with the same person replaces the level, so `view` after `reveal` lowers the
      // share.
      db.run('INSERT OR REPLACE INTO vault_shares (secret_id, grantee_email, level) VALUES (?, ?, ?)', id, email, level)
      entries.log(id, 'shared', c.var.me)
      return c.json({ ok: true })
    })

    app.post(`${base}/:id/shares/remove`, async c => {
      const id = managed(c)
      const email = text((await readBody(c)).grantee_email)
      if (db.run('DELETE FROM vault_shares WHERE secret_id = ? AND grantee_email = ?', id, email) > 0) {
        entries.log(id, 'unshared', c.var.me)
      }
      return c.json({ ok: true })
    })

    // Read from the query for POST and PUT too, and needed even for personal entries.
    function companyOf(c: Call): string {
      const company = text(c.req.query('company'))
      if (!people.worksIn(c.var.me, company)) {
        throw refused(403, 'no_access', 'Du har ikke tilgang til dette selskapet.')
      }
      return company
    }

    function seen(c: Call) {
      // Missing and out of reach give the same 404, so the answer doesn't tell that a hidden entry
      // exists.
      const found = entries.find(c.req.param('id') ?? '', c.var.me, companyOf(c))
      if (!found) throw refused(404, 'not_found', 'Oppføringen finnes ikke.')
      return found
    }

    function managed(c: Call): string {
      const { entry, level } = seen(c)
      if (level !== 'manage') throw refused(403, 'manage_required', 'Du kan ikke endre denne oppføringen.')
      return entry.secret_id
    }

    /** Somebody who made an entry private may have shut themselves out; they still learn how it was saved. */
    function shownTo(c: Call, id: string) {
      // The change is already saved by now. A team leader who makes somebody else's entry private
      // loses the `manage` that came from the team; with no share of their own `find` gives null,
      // and the empty object leads to the 404 below.
      const { entry, level } = entries.find(id, c.var.me, companyOf(c)) ?? {}
      if (!entry || !level) throw refused(404, 'not_found', 'Oppføringen er lagret, men du kan ikke lenger se den.')
      return entries.shown(entry, level)
    }

    // The first ground that holds is the one answered. Being a manager helps against the first
    // alone: an owner is refused too when the entry is disabled or showing is off.
    function refusalToReveal(me: string, entry: ReturnType<typeof seen>['entry'], level: Level): Refusal | null {
      if (level === 'view') return refused(403, 'reveal_required', 'Du har ikke visningstilgang til denne.')
      if (entry.status !== 'active') return refused(403, 'disabled', 'Oppføringen er deaktivert.')
      if (!entry.allow_reveal) return refused(403, 'reveal_off', 'Visning er skrudd av for denne oppføringen.')
      if (entry.step_up) return refused(403, 'step_up_required', 'Bekreft hvem du er i nettleseren først.')
      // Counts one person's showings across all entries. `created_at` is text, so the comparison
      // needs `clock.iso` to write times in a single format that sorts by time.
      const recent = db.get<{ count: number }>(
        `SELECT count(*) AS count FROM vault_events WHERE actor_email = ? AND action = 'revealed' AND created_at > ?`,
        me,
        clock.iso(clock.now() - 60_000),
      )
      // With nine shown in the last minute the tenth passes; with ten the next is refused.
      if ((recent?.count ?? 0) < MOST_REVEALS_A_MINUTE) return null
      return refused(429, 'reveal_budget', 'Du har vist mange oppføringer. Vent et minutt.')
    }
  },

  sample: vaultSample,
}

const refused = (status: number, error: string, detail: string) => new Refusal(status, error, { detail })

/**
 * Picks known keys only, so that a body can't set `status`, `owner_email` or `step_up` through the
 * spread into `entries.add`.
 */
function readFields(body: Body): Fields {
  const name = text(body.name).trim()
  if (!name) throw refused(400, 'name_required', 'Oppføringen mangler et navn.')
  return {
    name,
    secret_type: text(body.secret_type) || 'other',
    username: text(body.username),
    target_url: text(body.target_url),
    notes: text(body.notes),
    tags: text(body.tags),
    visibility: body.visibility === 'private' ? 'private' : 'team',
    allow_reveal: body.allow_reveal !== false,
  }
}

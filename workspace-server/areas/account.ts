/*
 * Answers a person's requests about themselves, and hands out the contact card of anybody by
 * email. The routes know who asks from `c.var.me`, an email address, and leave people and pictures
 * to the services of the core. A profile is kept as JSON text on the person's row and parsed anew
 * for each answer. Which clients are in use lives in memory alone, in a map made when the routes
 * are set up, so it starts empty after a restart.
 */
import { Refusal } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import type { Person } from '../core/people.ts'
import { readBody, text } from '../core/request.ts'

/** How long a client counts as in use after it last said so. */
const ACTIVE_MS = 60_000
/**
 * Held against the length of the JSON text, so it counts UTF-16 units and not bytes as the limit
 * for pictures does.
 */
const MOST_PROFILE_CHARACTERS = 64 * 1024
const MOST_AVATAR_BYTES = 5 * 1024 * 1024

type Profile = {
  account?: { displayName?: string; jobTitle?: string; phone?: string }
  card?: { department?: string; location?: string; linkedin?: string; website?: string }
}

/** The person themselves: companies, profile, and which of their clients are in use. */
export const accountArea: Area = {
  routes(app, core) {
    const { clock, db, files, people } = core
    const profileOf = (person: Person) => JSON.parse(person.profile) as Profile

    app.get('/api/companies', c => c.json({ companies: people.companiesOf(c.var.me) }))
    app.get('/api/me', c => c.json({ email: c.var.me, isSuperAdmin: people.isAdministrator(c.var.me) }))

    app.get('/api/profile', c => c.json({ profile: profileOf(people.find(c.var.me)!) }))
    // The body replaces the whole profile, so a field that the client leaves out is gone
    // afterwards.
    app.put('/api/profile', async c => {
      const { profile } = await readBody(c)
      if (typeof profile !== 'object' || profile === null) throw new Refusal(400, 'Profilen mangler.')
      const stored = JSON.stringify(profile)
      if (stored.length > MOST_PROFILE_CHARACTERS) throw new Refusal(413, 'Profilen er full.')
      // A name of nothing but blanks is trimmed to an empty one, and the `iif` below then keeps
      // the name that the person already has.
      const name = text((profile as Profile).account?.displayName).trim()
      db.run(
        "UPDATE people SET profile = ?, name = iif(? <> '', ?, name) WHERE email = ?",
        stored,
        name,
        name,
        c.var.me,
      )
      return c.json({ profile })
    })

    app.post('/api/profile/avatar', async c => {
      const { file } = await c.req.parseBody()
      // A form field that holds plain text arrives as a string, hence the test for `File` before
      // its type is read.
      if (!(file instanceof File) || !file.type.startsWith('image/')) throw new Refusal(400, 'Velg et bilde.')
      if (file.size > MOST_AVATAR_BYTES) throw new Refusal(413, 'Bildet er for stort (maks 5 MB)')
      people.setAvatar(c.var.me, files.store(new Uint8Array(await file.arrayBuffer()), file.name, file.type))
      // The person is read again, because the row from before `setAvatar` would not tell of the
      // new picture.
      return c.json({ avatar_url: people.card(people.find(c.var.me)!).avatar_url })
    })

    app.get('/api/team-chat/contact', c => {
      const person = people.find(c.req.query('email') ?? '')
      if (!person) throw new Refusal(404, 'Personen finnes ikke.')
      // A profile may lack either part; the defaults keep the lookups below from failing, and each
      // missing field is answered as an empty text.
      const { account = {}, card = {} } = profileOf(person)
      return c.json({
        ...people.card(person),
        job_title: account.jobTitle ?? '',
        phone: account.phone ?? '',
        department: card.department ?? '',
        location: card.location ?? '',
        linkedin: card.linkedin ?? '',
        website: card.website ?? '',
        me: person.email === c.var.me,
        companies: people.companiesOf(person.email).map(({ slug, name }) => ({ slug, name })),
      })
    })

    /** When each client of each person was last in use. */
    const inUse = new Map<string, Map<string, number>>()
    app.get('/api/push/active', c => {
      const clients = [...(inUse.get(c.var.me) ?? [])]
      // A client heard from 59,999 ms ago is still listed, one heard from 60,000 ms ago no longer
      // is.
      return c.json({ active: clients.filter(([, at]) => clock.now() - at < ACTIVE_MS).map(([client]) => client) })
    })
    app.post('/api/push/active', async c => {
      const clients = inUse.get(c.var.me) ?? new Map<string, number>()
      inUse.set(c.var.me, clients.set(text((await readBody(c)).client), clock.now()))
      return c.json({ ok: true })
    })

    // Spans are counted for the answer and not kept; anything but a list counts as 0.
    app.post('/api/telemetry/client-spans', async c => {
      const { spans } = await readBody(c)
      return c.json({ accepted: Array.isArray(spans) ? spans.length : 0 })
    })
  },
}

/*
 * Lists, sets and removes grants, on a whole room or on a single file. All routes ask for the
 * right to share and use the id of the room or file as the target, so both kinds lie in one table.
 * A new grant goes through readGrant, which turns the request into a known role and principal, and
 * then setGrant, which stores it. Changes on a file are also noted in its activity.
 */
import type { App, Core } from '../../core/core.ts'
import { optionalText, readBody, text, type Body } from '../../core/request.ts'
import { fileOf, refusal, ROLES, spaceOf, type Role } from './access.ts'
import { newId, note } from './changes.ts'
import { emailOfUser, grantRecord } from './records.ts'
import type { GrantRow } from './tables.ts'

/** Who may do what: granted on a whole room or on one file. */
export function grantRoutes(app: App, core: Core) {
  const { db } = core
  const list = (target: string) =>
    db
      .all<GrantRow>('SELECT * FROM drive_grants WHERE target = ? ORDER BY created_at, id', target)
      .map(grant => grantRecord(core, grant))

  app.get('/api/drive/spaces/:space/grants', c => c.json({ grants: list(spaceOf(c, core, 'share').row.id) }))
  app.get('/api/drive/files/:file/grants', c => c.json({ grants: list(fileOf(c, core, 'share').row.id) }))

  app.post('/api/drive/spaces/:space/grants', async c => {
    const space = spaceOf(c, core, 'share').row
    return c.json({ grant: grantRecord(core, setGrant(core, space.id, c.var.me, readGrant(core, await readBody(c)))) })
  })
  app.post('/api/drive/files/:file/grants', async c => {
    const file = fileOf(c, core, 'share').row
    const grant = setGrant(core, file.id, c.var.me, readGrant(core, await readBody(c)))
    const record = grantRecord(core, grant)
    note(core, file.id, c.var.me, 'grant.create', record.principal_label)
    return c.json({ grant: record })
  })

  // Looks for id and target together, so that the right to share one thing does not reach grants
  // on another. Returns the removed row, or undefined when there was none.
  const remove = (target: string, id: string) => {
    const grant = db.get<GrantRow>('SELECT * FROM drive_grants WHERE id = ? AND target = ?', id, target)
    if (grant) db.run('DELETE FROM drive_grants WHERE id = ?', id)
    return grant
  }
  app.delete('/api/drive/spaces/:space/grants/:grant', c => {
    remove(spaceOf(c, core, 'share').row.id, c.req.param('grant'))
    return c.json({})
  })
  app.delete('/api/drive/files/:file/grants/:grant', c => {
    const file = fileOf(c, core, 'share').row
    const grant = remove(file.id, c.req.param('grant'))
    // The row is still in memory after the delete and gives the label. Without a removed grant
    // nothing is noted, and the answer is the same.
    if (grant) note(core, file.id, c.var.me, 'grant.revoke', grantRecord(core, grant).principal_label)
    return c.json({})
  })
}

export type NewGrant = {
  principalType: GrantRow['principal_type']
  principal: string
  role: Role
  expiresAt?: string | null
}

/** One person holds one grant on a thing; another role changes it. */
export function setGrant({ clock, db }: Core, target: string, author: string, grant: NewGrant): GrantRow {
  db.run(
    `INSERT INTO drive_grants (id, target, principal_type, principal, role, expires_at, created_by, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (target, principal_type, principal) DO UPDATE SET role = excluded.role, expires_at = excluded.expires_at`,
    newId(),
    target,
    grant.principalType,
    grant.principal,
    grant.role,
    grant.expiresAt,
    author,
    clock.iso(),
  )
  return db.get<GrantRow>(
    'SELECT * FROM drive_grants WHERE target = ? AND principal_type = ? AND principal = ?',
    target,
    grant.principalType,
    grant.principal,
  )!
}

/** A colleague is named by address, whoever has a grant already by their id. */
function readGrant({ clock, people }: Core, body: Body): NewGrant {
  const role = ROLES.find(known => known === body.role)
  if (!role) throw refusal(400, 'Velg en rolle.')
  const end = optionalText(body.expires_at)
  if (end && Number.isNaN(Date.parse(end))) throw refusal(400, 'Ugyldig sluttdato.')
  // Rewritten by the clock, so that end dates are stored in one format however they were sent. A
  // date without a time counts as midnight UTC at the start of that day. Without an end date this
  // is null, which also clears the end of an earlier grant.
  const expiresAt = end ? clock.iso(Date.parse(end)) : null
  if (body.principal_type === 'group') {
    const company = people.company(text(body.principal_id))
    if (!company) throw refusal(400, 'Gruppen finnes ikke.')
    return { principalType: 'group', principal: company.slug, role, expiresAt }
  }
  // An address wins over an id when both are sent. Either way the grant is stored on the address
  // from the people register.
  const person = people.find(optionalText(body.email) ?? emailOfUser(text(body.principal_id)))
  if (!person) throw refusal(400, 'Ingen i Zelto har denne e-postadressen.')
  return { principalType: 'user', principal: person.email, role, expiresAt }
}

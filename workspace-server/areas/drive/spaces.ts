/*
 * Lists the rooms a caller may reach, makes new ones and hands out a room's change counter. Access
 * is worked out from the caller on each request, and rows become records against that access
 * before they are sent. New rooms go through `addSpace`, which stores the row and, where the room
 * has no owner, the author's grant in one step.
 */
import type { App, Core } from '../../core/core.ts'
import { DIRECT } from '../../core/people.ts'
import { optionalText, readBody } from '../../core/request.ts'
import { accessOf, refusal, spaceOf, type Access } from './access.ts'
import { newId } from './changes.ts'
import { setGrant } from './grants.ts'
import { spaceRecord } from './records.ts'
import type { SpaceRow } from './tables.ts'

const COMPANY_KINDS = ['work', 'company', 'group']
const PERSONAL_NAME = 'Mine filer'
const LONGEST_NAME = 120

/** Rooms: the places that documents belong to. */
export function spaceRoutes(app: App, core: Core) {
  const { db, people } = core

  // The ids travel as one JSON array that `json_each` unpacks, so the SQL stays the same for any
  // number of rooms, and an empty list gives no rows. The caller's own rooms sort first; an owner
  // of NULL compares as not true and so sorts after them.
  const roomsOf = (access: Access) =>
    db.all<SpaceRow>(
      `SELECT * FROM drive_spaces WHERE id IN (SELECT value FROM json_each(?))
       ORDER BY iif(owner = ?, 0, 1), company, name`,
      JSON.stringify(access.spaces),
      access.me,
    )

  app.get('/api/drive/spaces', c => {
    const access = accessOf(c.var.me, core)
    const company = c.req.query('company')
    // Personal rooms are stored with an empty company, so they need their own exception to stay in
    // the list when a company is asked for.
    const spaces = roomsOf(access).filter(space => !company || space.kind === 'personal' || space.company === company)
    return c.json({ spaces: spaces.map(space => spaceRecord(access, space)) })
  })

  app.post('/api/drive/spaces', async c => {
    const body = await readBody(c)
    const name = optionalText(body.name)?.trim()
    const { kind } = body
    // Stands before the branch on kind, so it holds for both sorts of room: 120 characters after
    // trimming pass, 121 do not.
    if (name && name.length > LONGEST_NAME) throw refusal(400, 'Navnet er for langt.')
    if (kind === 'personal') {
      const own = roomsOf(accessOf(c.var.me, core)).filter(space => space.owner === c.var.me)
      // Makes a repeated request give back a room that exists. Without a name that is the first of
      // the caller's own; with one, only an exact match counts.
      const known = name ? own.find(space => space.name === name) : own[0]
      return c.json({
        space: spaceRecord(
          accessOf(c.var.me, core),
          known ?? addSpace(core, { kind, name: name ?? PERSONAL_NAME, company: '', author: c.var.me }),
        ),
      })
    }
    const company = c.req.query('company')
    if (typeof kind !== 'string' || !COMPANY_KINDS.includes(kind)) throw refusal(400, 'Velg hva slags rom det er.')
    if (!name) throw refusal(400, 'Rommet trenger et navn.')
    if (!company || company === DIRECT) throw refusal(400, 'Velg firmaet som skal eie rommet.')
    // Comes before the insert, so a refusal here leaves no room behind.
    people.requireCompany(c.var.me, company)
    const space = addSpace(core, { kind, name, company, author: c.var.me })
    return c.json({ space: spaceRecord(accessOf(c.var.me, core), space) })
  })

  app.get('/api/drive/spaces/:space/changes', c =>
    c.json({ cursor: String(spaceOf(c, core, 'read', 403).row.changes) }),
  )
}

/** Whoever makes a room manages it; a personal one is theirs alone. */
export function addSpace(
  core: Core,
  { kind, name, company, author }: Pick<SpaceRow, 'kind' | 'name' | 'company'> & { author: string },
): SpaceRow {
  const space: SpaceRow = { id: newId(), kind, name, company, owner: kind === 'personal' ? author : null, changes: 0 }
  // Both writes or neither: a company room stored without its grant would have nobody to manage
  // it.
  core.db.transaction(() => {
    core.db.run(
      'INSERT INTO drive_spaces (id, kind, name, company, owner) VALUES (?, ?, ?, ?, ?)',
      space.id,
      space.kind,
      space.name,
      space.company,
      space.owner,
    )
    if (!space.owner) setGrant(core, space.id, author, { principalType: 'user', principal: author, role: 'manager' })
  })
  return space
}

/*
 * Lets a host make, list and withdraw links, and checks a link when a guest brings one. The table
 * keeps only a hash of the secret, which itself goes out once, in the answer to the host who makes
 * the link. When a guest sends it back, `redeemInvite` finds the row by room and hash and counts
 * the use before the guest gets a token.
 */
import { randomUUID } from 'node:crypto'
import { Refusal } from '../../core/answers.ts'
import type { App, Core } from '../../core/core.ts'
import { optionalText, readBody, whole } from '../../core/request.ts'
import { hashOf, newSecret } from '../../core/secrets.ts'
import { requireHost, requireLive, roomOf, ROOMS } from './rooms.ts'
import type { InviteRow, RoomRow } from './tables.ts'

const INVITES = `${ROOMS}/:code/invites`
const HOUR_MS = 3_600_000
const WEEK_HOURS = 7 * 24

/** Links that lead one guest past the lobby. */
export function inviteRoutes(app: App, core: Core) {
  const { clock, db } = core

  app.get(INVITES, c => {
    const room = roomOf(c, core)
    requireHost(c, room)
    const invites = db.all<InviteRow>(
      'SELECT * FROM meeting_invites WHERE code = ? ORDER BY created_at DESC, rowid DESC',
      room.join_code,
    )
    return c.json({ invites: invites.map(inviteRecord) })
  })

  app.post(INVITES, async c => {
    const room = roomOf(c, core)
    requireHost(c, room)
    requireLive(room)
    const body = await readBody(c)
    const secret = newSecret()
    // The keys become the column names of the INSERT below, so they must match the table. A
    // `max_uses` of 0 isn't replaced by 1 and means no limit.
    const invite: InviteRow = {
      invite_id: randomUUID(),
      code: room.join_code,
      secret_hash: hashOf(secret),
      display_name: optionalText(body.display_name) ?? null,
      email: optionalText(body.email) ?? null,
      used_count: 0,
      max_uses: whole(body.max_uses) ?? 1,
      expires_at: clock.iso(clock.now() + (whole(body.expires_in_hours) ?? WEEK_HOURS) * HOUR_MS),
      revoked_at: null,
      created_at: clock.iso(),
    }
    const columns = Object.keys(invite)
    db.run(
      `INSERT INTO meeting_invites (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
      ...Object.values(invite),
    )
    // Browsers don't send what follows '#', so the page has to pass the secret on itself.
    return c.json({ invite: inviteRecord(invite), path: `/mote/${room.join_code}#i=${secret}` })
  })

  app.post(`${INVITES}/:invite/revoke`, c => {
    const room = roomOf(c, core)
    requireHost(c, room)
    const id = c.req.param('invite')
    const known = db.get('SELECT 1 FROM meeting_invites WHERE invite_id = ? AND code = ?', id, room.join_code)
    if (!known) throw new Refusal(404, 'Lenka finnes ikke.')
    // Withdrawing again succeeds but keeps the first time.
    db.run(
      'UPDATE meeting_invites SET revoked_at = ? WHERE invite_id = ? AND revoked_at IS NULL',
      clock.iso(),
      id,
    )
    return c.json({ ok: true })
  })
}

/** Lets a link's holder in and counts that; refuses when it has been withdrawn, is too old or used up. */
export function redeemInvite({ clock, db }: Core, room: RoomRow, secret: string): InviteRow {
  const invite = db.get<InviteRow>(
    'SELECT * FROM meeting_invites WHERE code = ? AND secret_hash = ?',
    room.join_code,
    hashOf(secret),
  )
  // An unknown secret, or one for another room, gets the same answer as a withdrawn link.
  if (!invite || invite.revoked_at) throw new Refusal(403, 'Lenka er trukket tilbake.')
  if (invite.expires_at <= clock.iso()) throw new Refusal(403, 'Lenka er utløpt.')
  if (invite.max_uses > 0 && invite.used_count >= invite.max_uses) throw new Refusal(403, 'Lenka er brukt opp.')
  // Nothing is awaited since the row was read, so two requests in this process can't both take the
  // last use.
  db.run('UPDATE meeting_invites SET used_count = used_count + 1 WHERE invite_id = ?', invite.invite_id)
  return invite
}

/**
 * New columns reach clients unless they are taken out here.
 */
function inviteRecord({ code: _code, secret_hash: _hash, created_at: _created, ...record }: InviteRow) {
  return record
}

import type { Core } from '../../core/core.ts'
import { identityOf } from './rooms.ts'
import type { RingRow, RoomRow } from './tables.ts'

export const RING_SECONDS = 45
/** A caller whose connection broke is back in the room by then. */
const CALLER_AWAY_MS = 5_000
const CHECK_MS = 500

export type Rings = ReturnType<typeof createRings>

/** Who is being rung, and how each ring ended. */
export function createRings({ clock, db, events, media }: Core) {
  let timer: ReturnType<typeof setInterval> | undefined

  /** Ends what has rung long enough, and what was started by somebody who has gone. */
  const endDue = () => {
    const ended =
      db.run(
        `UPDATE meeting_rings SET state = 'cancelled' WHERE state = 'ringing' AND caller_left_at <= ?
           AND code NOT IN (SELECT code FROM meeting_rings WHERE state = 'answered')`,
        clock.iso(clock.now() - CALLER_AWAY_MS),
      ) + db.run(`UPDATE meeting_rings SET state = 'missed' WHERE state = 'ringing' AND rings_until <= ?`, clock.iso())
    if (ended) events.signal({ kind: 'rings' })
  }
  /** The clock can be pushed on, so the end of a ring is looked for and not waited for. */
  const watch = () => {
    timer ??= setInterval(() => {
      endDue()
      if (!db.get(`SELECT 1 FROM meeting_rings WHERE state = 'ringing'`)) stop()
    }, CHECK_MS)
    timer.unref()
  }
  const stop = () => {
    clearInterval(timer)
    timer = undefined
  }
  events.listen(signal => {
    if (signal.kind === 'closing') stop()
  })

  const change = (code: string, whose: 'callee' | 'caller', email: string, state: RingRow['state']) => {
    endDue()
    const changed = db.run(
      `UPDATE meeting_rings SET state = ? WHERE code = ? AND ${whose} = ? AND state = 'ringing'`,
      state,
      code,
      email,
    )
    if (changed) events.signal({ kind: 'rings' })
  }

  media.listen(event => {
    if (event.kind !== 'came' && event.kind !== 'left') return
    const { kind, room, identity } = event
    if (!identity.startsWith(identityOf(''))) return
    const email = identity.slice(identityOf('').length)
    // Whoever is in the room needn't be rung any more, whichever way they came.
    if (kind === 'came') change(room, 'callee', email, 'answered')
    db.run(
      `UPDATE meeting_rings SET caller_left_at = ? WHERE code = ? AND caller = ? AND state = 'ringing'`,
      kind === 'came' ? null : clock.iso(),
      room,
      email,
    )
  })

  return {
    /** What rings for somebody now, in all companies. */
    incoming(email: string) {
      endDue()
      return db
        .all<{ with_video: number }>(
          `SELECT code, company, caller AS caller_email, p.name AS caller_name, with_video,
             ifnull(title, '') AS title, rings_until, r.created_at
           FROM meeting_rings r JOIN meeting_rooms ON join_code = code JOIN people p ON p.email = caller
           WHERE callee = ? AND state = 'ringing' ORDER BY r.created_at DESC`,
          email,
        )
        .map(ring => ({ ...ring, with_video: ring.with_video === 1 }))
    },
    of(code: string): RingRow[] {
      endDue()
      return db.all<RingRow>('SELECT * FROM meeting_rings WHERE code = ? ORDER BY created_at, callee', code)
    },
    start({ join_code: code }: RoomRow, caller: string, callees: readonly string[], withVideo: boolean) {
      db.transaction(() => {
        const until = clock.now() + RING_SECONDS * 1000
        for (const callee of callees) {
          const before = this.of(code).find(ring => ring.callee === callee)
          db.run(
            `INSERT OR REPLACE INTO meeting_rings (code, callee, caller, with_video, state, rings_until, created_at)
             VALUES (?, ?, ?, ?, 'ringing', ?, ?)`,
            code,
            callee,
            caller,
            withVideo,
            // Clients that have dealt with a ring know a new one by its later end.
            clock.iso(before ? Math.max(until, Date.parse(before.rings_until) + 1) : until),
            clock.iso(),
          )
        }
        events.signal({ kind: 'rings' })
      })
      watch()
    },
    answer: (code: string, callee: string) => change(code, 'callee', callee, 'answered'),
    decline: (code: string, callee: string) => change(code, 'callee', callee, 'declined'),
    cancel: (code: string, caller: string) => change(code, 'caller', caller, 'cancelled'),
    watch,
  }
}

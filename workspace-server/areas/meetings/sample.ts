/*
 * Fills the tables with example meetings, two calendars and one chat message, with times counted
 * from the moment it runs. Each meeting goes through `add`, which lays the given fields over
 * defaults and hands the row to `insertRoom`.
 */
import { randomUUID } from 'node:crypto'
import { ENVIRONMENTS } from '../../../common/settings.ts'
import type { Core, Example } from '../../core/core.ts'
import { addCalendar } from './calendars.ts'
import { SHIFT_MEETING } from './exampleDay.ts'
import { insertRoom } from './rooms.ts'
import type { RoomRow } from './tables.ts'

const HOUR_MS = 3_600_000

/** A meeting that is going on, one that is planned, and one that is over in each company. */
export function writeMeetingSample({ clock, db }: Core, { email, say }: Example) {
  // Negative hours lie in the past: -0.25 is a quarter of an hour ago.
  const inHours = (hours: number) => clock.iso(clock.now() + hours * HOUR_MS)
  // The given fields are spread last and so win over the defaults, as `created_at` from `over`
  // does.
  const add = (room: Pick<RoomRow, 'company' | 'title' | 'status' | 'join_code' | 'created_by'> & Partial<RoomRow>) =>
    insertRoom(db, {
      room_key: randomUUID(),
      guest_policy: 'lobby',
      context_kind: null,
      context_key: null,
      scheduled_start: null,
      opened_at: null,
      ended_at: null,
      created_at: inHours(-1),
      ...room,
    })
  add({
    company: 'solbakken',
    title: 'Morgenmøte produksjon',
    status: 'open',
    join_code: 'morgen01',
    created_by: email('Jonas'),
    opened_at: inHours(-0.25),
  })
  add({
    company: 'solbakken',
    title: 'Skiftmøte',
    status: 'open',
    join_code: SHIFT_MEETING,
    created_by: email('Silje'),
    opened_at: inHours(-0.5),
  })
  add({
    company: 'fjordfrakt',
    title: 'Ruter neste uke',
    status: 'scheduled',
    join_code: 'ruter001',
    created_by: email('Tariq'),
    scheduled_start: inHours(26),
  })
  // `over(2)` was created 49 hours ago, opened 48 hours ago and ended 47.5 hours ago: a meeting of
  // half an hour.
  const over = (days: number) => ({
    status: 'ended' as const,
    created_at: inHours(-24 * days - 1),
    opened_at: inHours(-24 * days),
    ended_at: inHours(-24 * days + 0.5),
  })
  add({
    company: 'solbakken',
    title: 'Sommermenyen',
    join_code: 'sommer01',
    created_by: email('Ingrid'),
    ...over(2),
  })
  add({ company: 'fjordfrakt', title: 'Vinterdekk', join_code: 'dekk0001', created_by: email('Kjell'), ...over(5) })

  addCalendar(db, { calendar_id: 'bakstua', company: 'solbakken', display_name: 'Bakstua' })
  addCalendar(db, { calendar_id: 'kontoret', company: 'solbakken', display_name: 'Kontoret' })

  // Jonas is also the host of `morgen01`, and the body holds its path, which is what `isAsked`
  // looks for when a guest wants to join.
  say('Produksjon', email('Jonas'), {
    clientToken: 'example-meeting',
    body: `Morgenmøtet er i gang, bli med her: ${ENVIRONMENTS.stage}/mote/morgen01`,
  })
}

/*
 * Runs the calendar routes of a whole workspace against a clock that the tests move by hand. Each
 * test gets a new workspace at 08:05 UTC on 4 May 2026, which is 10:05 in Norway, and it is closed
 * afterwards. `as` makes requests for one person in one company, and `day` reduces an agenda to
 * its titles. Bookings, rooms and connected calendars therefore don't carry over from one test to
 * the next.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { callAs } from '../../testing/caller.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'
import { setDark } from './calendars.ts'

let workspace: Workspace
let time: number
// The clock reads `time` anew at each call, so adding to the variable moves the workspace forward
// without waiting.
beforeEach(() => {
  time = Date.parse('2026-05-04T08:05:00Z')
  workspace = createWorkspace({ clock: () => time })
})
afterEach(() => workspace.close())

/**
 * The company is added to the query here, with '&' when the path already has a question mark, so
 * the tests write only what matters to them.
 */
const as = (name: string, company = 'solbakken') => {
  const call = callAs(workspace, name)
  return (path: string, body?: unknown) =>
    call(`/mote/calendar/${path}${path.includes('?') ? '&' : '?'}company=${company}`, body)
}
const day = async (name: string, query = 'calendar=bakstua', company = 'solbakken') =>
  (await as(name, company)(`agenda?${query}`)).events.map((event: any) => event.summary)

test('something goes on in the bakery at every hour, and the next quarter of an hour is free', async () => {
  const { events } = await as('Ingrid')('agenda?calendar=bakstua')
  expect(events).toMatchObject([
    { summary: 'Skiftmøte', live: true, starts_in_min: null, join: { kind: 'nuvra', code: 'skift001' } },
    { summary: 'Smaking av julebakst', live: false, starts_in_min: 70, join: null },
    { summary: 'Leverandørmøte mel', join: { kind: 'meet' } },
  ])
  expect(await day('Ingrid', 'calendar=bakstua&day=2026-05-05')).toEqual(['Opplæring lærlinger'])
  expect(await day('Ingrid', 'calendar=kontoret')).toEqual([])
  // 96 quarters of an hour are a full day, starting at 08:20 UTC.
  for (let quarter = 0; quarter < 96; quarter++) {
    time += 900_000
    expect(await day('Ingrid')).toContain('Skiftmøte')
    // Rounds up to the next quarter: 08:20 gives 08:30. The added millisecond matters for a time
    // exactly on a quarter, which would otherwise yield itself and not the one after.
    const start = new Date(Math.ceil((time + 1) / 900_000) * 900_000).toISOString()
    const free = await as('Ingrid')('events', { title: 'Prat', start, mode: 'none', duration_min: 1, calendar_id: 'bakstua' })
    expect(free.status).toBe(201)
    // A booking hides the example events that it overlaps, so one left behind could remove
    // 'Skiftmøte' from the agenda of a later round.
    workspace.core.db.run('DELETE FROM meeting_events')
  }
})

test('a booking takes the room, makes a meeting that colleagues get into, and is refused while the room is taken', async () => {
  const start = '2026-05-04T08:15:00.000Z'
  const booked = await as('Ingrid')('events', { title: 'Priser', start, duration_min: 45, calendar_id: 'bakstua' })
  expect(booked).toMatchObject({ status: 201, room: { join_code: expect.any(String) } })
  // With neither end nor duration it lasts the standard 30 minutes, 08:30 to 09:00, inside the
  // booking from 08:15 to 09:00.
  const again = { title: 'Til', start: '2026-05-04T08:30:00Z', calendar_id: 'bakstua' }
  expect(await as('Jonas')('events', again)).toMatchObject({ status: 409, error: 'Rommet er opptatt til 11:00.' })
  // The same moment as in the line before, 09:00 UTC, written for another time zone.
  expect(await as('Jonas')('events', { ...again, tz: 'UTC' })).toMatchObject({ error: 'Rommet er opptatt til 09:00.' })
  // Without a wish it is the next room, and then none.
  const free = { ...again, calendar_id: undefined, mode: 'meet' }
  await as('Jonas')('events', free)
  expect((await as('Jonas')('agenda?calendar=kontoret')).events).toMatchObject([{ summary: 'Til', join: { kind: 'meet' } }])
  // Now both rooms are taken, and the meeting is still accepted; it just has no meeting room.
  expect(await as('Jonas')('events', free)).toMatchObject({ status: 201 })

  // Read as Silje, a colleague who didn't book it, and looked up anew each time because the answer
  // depends on the clock.
  const own = async () => (await as('Silje')('agenda?calendar=bakstua')).events.find((one: any) => one.summary === 'Priser')
  expect(await own()).toMatchObject({ pending: true, live: false, starts_in_min: 10 })
  // Ten minutes lead exactly to the start at 08:15, which already counts as live, and the ten
  // seconds of pending are long past.
  time += 600_000
  expect(await own()).toMatchObject({ pending: false, live: true, starts_in_min: null })
  const { join_code: code } = booked.room
  const room = await callAs(workspace, 'Silje')(`/mote/rooms/${code}/join`, {})
  expect(room).toMatchObject({ status: 200, role: 'participant', company: 'solbakken', room: { guest_policy: 'lobby' } })
  await callAs(workspace, 'Ingrid')(`/mote/rooms/${code}/end?company=solbakken`, {})
  // The event itself stays in the agenda; only the way in is gone, since its room has ended and it
  // has no other link.
  expect(await own()).toMatchObject({ join: null })
})

test('only those who work there see its rooms, and odd questions are refused', async () => {
  expect(await as('Jonas', 'fjordfrakt')('status')).toMatchObject({ status: 403 })
  expect(await as('Jonas', 'fjordfrakt')('events', { title: 'A', start: '2026-05-04T12:00:00Z' })).toMatchObject({ status: 403 })
  const start = '2026-05-04T12:00:00Z'
  // In turn: a room that isn't this company's, a day that doesn't exist, an unknown time zone, a
  // title of spaces only, a start that is no time, and an end equal to the start.
  for (const [path, body, status] of [
    ['agenda?calendar=kaia', undefined, 404],
    ['agenda?calendar=bakstua&day=2026-02-30', undefined, 400],
    ['agenda?calendar=bakstua&tz=Mars', undefined, 400],
    ['events', { title: ' ', start }, 400],
    ['events', { title: 'A', start: 'snart' }, 400],
    ['events', { title: 'A', start, end: start }, 400],
  ] as const) {
    expect(await as('Ingrid')(path, body)).toMatchObject({ status })
  }
  setDark(workspace.core, 'bakstua', true)
  expect((await as('Ingrid')('status')).rooms).toMatchObject([{ display_name: 'Bakstua', dark: true }, { dark: false }])
  // Nothing has been booked in this workspace, so a dark room has nothing left to show.
  expect(await day('Ingrid')).toEqual([])
})

test('the haulier connects its calendar on a page of the workspace', async () => {
  const status = () => as('Tariq', 'fjordfrakt')('status')
  const { connect_url: url, connected } = await status()
  expect(connected).toBe(false)
  expect(await (await workspace.fetch(new Request(url))).text()).toContain('Fjordfrakt')
  // One letter more makes it a different secret, which belongs to no company.
  expect((await workspace.fetch(new Request(`${url}x`))).status).toBe(404)
  expect((await workspace.fetch(new Request(url, { method: 'POST' }))).status).toBe(200)
  expect(await status()).toMatchObject({ connected: true, rooms: [{ display_name: 'Kaia' }] })
  // The first POST used up the link, so a second can't add the same calendar again.
  expect((await workspace.fetch(new Request(url, { method: 'POST' }))).status).toBe(404)
})

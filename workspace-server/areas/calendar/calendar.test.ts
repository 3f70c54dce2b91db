/*
 * Checks the calendar's HTTP routes: which events a span of days returns, who may read and answer,
 * and what deleting does. Each test gets a new workspace whose clock stands still at one moment,
 * so days written out in the tests keep their distance to the sample events. Changes are made
 * through one call and read back through another.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createCaller } from '../../testing/caller.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'

// A Wednesday, and the last week before summer time.
const now = Date.parse('2026-03-25T09:00:00Z')
let workspace: Workspace
beforeEach(() => {
  workspace = createWorkspace({ clock: () => now })
})
afterEach(() => workspace.close())

/**
 * Appends the company with & or ?, depending on whether the path has a query already.
 */
async function call(name: string, method: string, path: string, body?: unknown, company = 'solbakken') {
  const url = `/api/zelto-calendar${path}${path.includes('?') ? '&' : '?'}company=${company}`
  const headers = { 'Content-Type': 'application/json' }
  const answer = await createCaller(workspace, name).fetch(url, { method, headers, body: body ? JSON.stringify(body) : undefined })
  // The body is spread last, so a status field of its own would replace the HTTP status.
  return { status: answer.status, ...(await answer.json()) }
}
const eventsOf = async (name: string, from: string, to: string, company?: string) =>
  (await call(name, 'GET', `/events?from=${from}&to=${to}`, undefined, company)).events as any[]

// The two meetings lie on either side of the change to summer time on 29 March. Both must start at
// 10:00 local time, although their distance in UTC is an hour less than a week.
test('answers whatever touches the days, with each occurrence of a series at its own clock', async () => {
  const meetings = (await eventsOf('Ingrid', '2026-03-23', '2026-04-05')).filter(({ uid }) => uid === 'mandagsmote')
  expect(meetings.map(({ start, end, is_occurrence }) => [start, end, is_occurrence])).toEqual([
    ['2026-03-23T10:00:00', '2026-03-23T11:00:00', true],
    ['2026-03-30T10:00:00', '2026-03-30T11:00:00', true],
  ])
  // The same day as from and to means that whole day. More events may lie there, as only these
  // three are required.
  const thursday = await eventsOf('Ingrid', '2026-03-26', '2026-03-26')
  expect(thursday.map(({ uid }) => uid)).toEqual(expect.arrayContaining(['surdeigskurs', 'stek-brod', 'messe']))
  // An event that touches Thursday must be gone two days later, so the end of the span is tested
  // as well.
  const saturday = await eventsOf('Ingrid', '2026-03-28', '2026-03-28')
  expect(saturday.map(({ uid }) => uid)).not.toContain('stek-brod')
})

test('only employees see a calendar, and only who is invited answers', async () => {
  const refused = await call('Jonas', 'GET', '/calendars', undefined, 'fjordfrakt')
  // The refusal carries the same text in error and message.
  expect(refused).toMatchObject({ status: 403, message: refused.error })
  expect(await call('Jonas', 'GET', '/calendars', undefined, 'direct')).toMatchObject({ status: 403 })
  expect(await call('Ingrid', 'GET', '/calendars', undefined, 'fjordfrakt')).toMatchObject({ ok: true })

  expect(await call('Piotr', 'POST', '/events/messe/svar', { partstat: 'accepted' })).toMatchObject({ status: 403 })
  await call('Ingrid', 'POST', '/events/messe/svar', { partstat: 'tentative' })
  // Read by somebody else than the one who answered, to show that the reply is stored for all and
  // that the other attendees keep theirs.
  const [event] = (await eventsOf('Jonas', '2026-03-26', '2026-03-26')).filter(({ uid }) => uid === 'messe')
  expect(event.attendees.map(({ partstat }: any) => partstat)).toEqual(['accepted', 'tentative', 'needs-action'])
})

test('an event that others have too is cancelled and stays; any other is gone', async () => {
  const add = async (attendees: unknown[]) => {
    const body = { summary: 'Prøve', start: '2026-05-04T10:00', end: '2026-05-04T11:00', attendees }
    return (await call('Ingrid', 'POST', '/events', body)).event.uid as string
  }
  const { email } = createCaller(workspace, 'Jonas')
  // The two events differ only in the invited colleague, which decides what deleting does.
  const [alone, shared] = [await add([]), await add([{ email }])]
  // Only the end is sent, so the route has to compare it with the stored start, a day later, to
  // refuse it.
  expect(await call('Ingrid', 'PATCH', `/events/${alone}`, { end: '2026-05-03T11:00' })).toMatchObject({ status: 400 })
  expect(await call('Ingrid', 'DELETE', `/events/${alone}`)).toMatchObject({ cancelled: false })
  expect(await call('Ingrid', 'DELETE', `/events/${shared}`)).toMatchObject({ cancelled: true })
  // Both were deleted, yet exactly one is left: the shared event, marked as cancelled so that the
  // others can see it.
  const left = (await eventsOf('Ingrid', '2026-05-04', '2026-05-04')).filter(({ summary }) => summary === 'Prøve')
  expect(left).toMatchObject([{ uid: shared, status: 'cancelled' }])
})

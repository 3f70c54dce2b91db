/*
 * Plays calls, rings and meetings through the API as several colleagues, and looks at what each of
 * them sees. Time stands still at the value of `time` until a test moves it, so ends of rings can
 * be compared to the millisecond. Being answered with a token isn't the same as being in the room:
 * `enter` takes the token to the media room, and coming and going there is what changes rings.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { callAs, createCaller } from '../../testing/caller.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'

let workspace: Workspace
let time: number
beforeEach(() => {
  time = Date.parse('2026-05-04T08:00:00Z')
  workspace = createWorkspace({ clock: () => time })
})
afterEach(() => workspace.close())

const as = (name: string) => callAs(workspace, name)
const emailOf = (name: string) => createCaller(workspace, name).email
/**
 * `more` is spread last, so a test can replace the title or add a context.
 */
const call = (from: string, to: string[], more: object = {}) =>
  as(from)('/mote/calls?company=solbakken', { callees: to.map(emailOf), with_video: true, title: 'Brød', ...more })
const ringAgain = async (code: string, name: string) =>
  (await as('Ingrid')(`/mote/calls/${code}/ring?company=solbakken`, { callees: [emailOf(name)] })).rings
/**
 * No company is given, because rings are gathered from all of them.
 */
const incoming = async (name: string) => (await as(name)('/mote/calls/incoming')).calls
/**
 * Maps first names to states, so 'Jonas Berg' who has answered becomes Jonas: 'answered'.
 */
const ringsOf = async (name: string, code: string) => {
  const { rings } = await as(name)(`/mote/calls/${code}?company=solbakken`)
  return Object.fromEntries(rings.map((ring: any) => [ring.callee_name.split(' ')[0], ring.state]))
}
/** Goes into the media room, as a client does with what it was answered. */
const enter = ({ token }: { token: string }) => workspace.core.media.enter(workspace.core.media.seatOf(token)!)

test('a call rings until somebody answers, declines or 45 seconds are over', async () => {
  const placed = await call('Ingrid', ['Jonas', 'Silje', 'Emil'])
  const code = placed.room.join_code
  expect(placed).toMatchObject({ company: 'solbakken', ring_seconds: 45, room: { title: 'Brød', status: 'open' } })
  expect(await incoming('Jonas')).toEqual([
    {
      code,
      company: 'solbakken',
      caller_email: emailOf('Ingrid'),
      caller_name: 'Ingrid Aune',
      with_video: true,
      title: 'Brød',
      rings_until: '2026-05-04T08:00:45.000Z',
      created_at: '2026-05-04T08:00:00.000Z',
    },
  ])
  const act = (name: string, what: string) => as(name)(`/mote/calls/${code}/${what}?company=solbakken`, {})
  expect(await act('Jonas', 'answer')).toMatchObject({ already: false, ring: { state: 'answered' } })
  // Only a ring in the state 'ringing' can change, so a second answer alters nothing and says so
  // with `already`.
  expect(await act('Jonas', 'answer')).toMatchObject({ already: true, ring: { state: 'answered' } })
  await act('Silje', 'decline')
  expect([await incoming('Jonas'), await incoming('Silje')]).toEqual([[], []])
  // Now it is exactly 08:00:45, the end of the ring, which already counts as over. Emil's attempt
  // to answer first ends what is due and therefore finds his ring missed.
  time += 45_000
  expect(await act('Emil', 'answer')).toMatchObject({ already: true, ring: { state: 'missed' } })
  expect(await ringsOf('Ingrid', code)).toEqual({ Jonas: 'answered', Silje: 'declined', Emil: 'missed' })

  // Silje had declined. Ringing her again at 08:00:45 starts a new 45 seconds, up to 08:01:30.
  const again = await ringAgain(code, 'Silje')
  expect(again).toMatchObject([
    { callee_name: 'Silje Moen', state: 'ringing', rings_until: '2026-05-04T08:01:30.000Z' },
  ])
  expect(await act('Piotr', 'answer')).toMatchObject({ status: 404 })
  // Ending the meeting cancels the ring that is still going, so Silje can't answer it afterwards.
  await as('Ingrid')(`/mote/rooms/${code}/end?company=solbakken`, {})
  expect(await act('Silje', 'answer')).toMatchObject({ already: true, ring: { state: 'cancelled' } })
  expect(await as('Ingrid')(`/mote/calls/${code}?company=solbakken`)).toMatchObject({ status: 'ended' })
})

test('a ring that is repeated ends later than the one before, however quickly', async () => {
  const { room, rings } = await call('Ingrid', ['Jonas'])
  // The clock hasn't moved, so both rings would end at 08:00:45.000. The second gets one
  // millisecond more, by which clients know it as new.
  const [again] = await ringAgain(room.join_code, 'Jonas')
  expect(again.rings_until > rings[0].rings_until).toBe(true)
})

test('a call of two is called by neither of their names', async () => {
  const { conversations } = await createCaller(workspace, 'Ingrid').get('/conversations?company=direct')
  const { conversation_id: id } = conversations.find((row: any) => row.display_title === 'Jonas Berg')
  // Ingrid sees the conversation under Jonas's name. Passed on as it is, that title would show
  // Jonas a call named after himself, so he gets a neutral one.
  await call('Ingrid', ['Jonas'], { title: 'Jonas Berg', context_key: `direct:${id}` })
  expect(await incoming('Jonas')).toMatchObject([{ title: 'Samtale' }])
})

test('people are rung where they work together, and told so in the two words that clients know', async () => {
  const refused = async (name: string, company: string, to: string[]) => {
    const { status, error } = await as(name)(`/mote/calls?company=${company}`, { callees: to.map(emailOf) })
    return status < 400 ? status : error
  }
  // One callee from outside the company is enough to refuse the whole call, though Jonas could be
  // rung.
  expect(await refused('Ingrid', 'solbakken', ['Jonas', 'Tariq'])).toBe('not_in_company')
  expect(await refused('Ingrid', 'direct', ['Tariq'])).toBe('not_in_company')
  // The callee is the same as in the next line, where Ingrid succeeds; it is the caller who
  // doesn't fit the company here.
  expect(await refused('Jonas', 'fjordfrakt', ['Tariq'])).toBe('company_mismatch')
  expect(await refused('Ingrid', 'fjordfrakt', ['Tariq'])).toBe(200)
})

test('a caller who leaves stops ringing, but not one who comes back at once or was answered', async () => {
  const { media } = workspace.core
  const leave = (code: string) => media.leave(code, `u:${emailOf('Ingrid')}`)
  const placed = await call('Ingrid', ['Jonas', 'Silje'])
  const code = placed.room.join_code
  enter(placed)
  // She leaves at 0 seconds and is back at 4, within the 5 seconds allowed. At 8 seconds the ring
  // must still go on, which it wouldn't if her return had not cleared the time she left.
  leave(code)
  time += 4_000
  enter(placed)
  time += 4_000
  expect(await incoming('Jonas')).toHaveLength(1)
  leave(code)
  // Away since second 8, it is now second 13: exactly 5 seconds are enough to cancel.
  time += 5_000
  expect(await incoming('Jonas')).toEqual([])

  const other = await call('Ingrid', ['Jonas', 'Silje'])
  enter(other)
  // Jonas follows the link in place of answering.
  enter(await as('Jonas')(`/mote/rooms/${other.room.join_code}/join`, {}))
  // An answered ring in the same call keeps the others going, so Silje is still rung 6 seconds
  // after the caller left.
  leave(other.room.join_code)
  time += 6_000
  expect(await ringsOf('Ingrid', other.room.join_code)).toEqual({ Jonas: 'answered', Silje: 'ringing' })
})

test('the stream of calls tells when the answer would be another one, and only then', async () => {
  const events: string[] = []
  const response = await createCaller(workspace, 'Jonas').fetch('/api/mote/calls/events')
  // Reads beside the test and is awaited only at the end. A chunk may hold several lines, hence
  // the split.
  const reading = (async () => {
    for await (const chunk of response.body!.pipeThrough(new TextDecoderStream())) {
      events.push(...chunk.split('\n').filter(Boolean).map(line => JSON.parse(line).event))
    }
  })()
  const heard = (...expected: string[]) => expect.poll(() => events).toEqual(['hello', ...expected])
  await heard()
  // This doesn't concern Jonas. An event for it would show up as one 'changed' too many in the
  // lists below.
  await call('Ingrid', ['Silje'])
  const { room } = await call('Ingrid', ['Jonas'])
  await heard('changed')
  await as('Ingrid')(`/mote/calls/${room.join_code}/cancel?company=solbakken`, {})
  await heard('changed', 'changed')
  await call('Ingrid', ['Jonas'])
  await heard('changed', 'changed', 'changed')
  // Nobody asks for the rings after this, so their end has to be found by the check that runs
  // every 500 ms.
  workspace.core.clock.advance(45_000)
  await heard('changed', 'changed', 'changed', 'changed')
  // The end of the session closes the stream with 'bye'; without it the wait for `reading` would
  // not finish.
  workspace.core.sessions.end(emailOf('Jonas'), 'revoked')
  await reading
  expect(events.at(-1)).toBe('bye')
})

test('a code lets colleagues of any company in, until the host ends the meeting', async () => {
  const { room } = await as('Ingrid')('/mote/rooms?company=solbakken', { title: 'Kake', guest_policy: 'open' })
  const code = room.join_code
  expect(code).toMatch(/^[a-z\d]{8}$/)
  const path = (what = '') => `/mote/rooms/${code}${what}?company=solbakken`
  // Neither capitals in the code nor the wrong company in the address matter: the answer names the
  // company that the room belongs to.
  expect(await as('Jonas')(`/mote/rooms/${code.toUpperCase()}/join?company=fjordfrakt`, {})).toMatchObject({
    ok: true,
    role: 'participant',
    company: 'solbakken',
  })
  // Tariq isn't of this company and is told that the meeting doesn't exist, not that he may not
  // enter.
  expect(await as('Tariq')(`/mote/rooms/${code}/join`, {})).toMatchObject({ status: 404, error: 'Møtet finnes ikke.' })
  // Jonas goes in before Ingrid, and the participants are expected in that order.
  enter(await as('Jonas')(path('/join'), {}))
  const hers = await as('Ingrid')(path('/join'), {})
  enter(hers)
  expect(await as('Ingrid')(path())).toMatchObject({
    role: 'host',
    participants: [
      { identity: `u:${emailOf('Jonas')}`, name: 'Jonas Berg', role: 'participant' },
      { identity: `u:${emailOf('Ingrid')}`, name: 'Ingrid Aune', role: 'host' },
    ],
  })
  expect(await as('Jonas')(path('/end'), {})).toMatchObject({ status: 403 })
  expect(await as('Ingrid')(path('/end'), {})).toMatchObject({ ok: true })
  expect(workspace.core.media.people(code)).toEqual([])
  // The end also makes tokens worthless that were given out before, so nobody comes back with an
  // old one.
  expect(workspace.core.media.seatOf(hers.token)).toBeUndefined()
  expect(await as('Jonas')(path('/join'), {})).toMatchObject({ status: 410, error: 'Møtet er avsluttet.' })
})

test('guests of a conversation come in by the link that the host has posted there', async () => {
  const { room } = await as('Tariq')('/mote/rooms?company=fjordfrakt', { title: 'Levering' })
  const join = () => as('Jonas')(`/mote/rooms/${room.join_code}/join`, {})
  const { conversations } = await createCaller(workspace, 'Tariq').get('/conversations?company=fjordfrakt')
  const { conversation_id: id } = conversations.find((row: any) => row.title === 'Levering til bakeriet')
  const post = (sender: string) =>
    workspace.core.messages.post(emailOf(sender), 'fjordfrakt', id, { body: `https://x/mote/${room.join_code}` })
  // The same link posted by Jonas himself opens nothing; it counts only when the host, Tariq, has
  // posted it.
  post('Jonas')
  expect(await join()).toMatchObject({ status: 404 })
  post('Tariq')
  expect(await join()).toMatchObject({ ok: true, role: 'participant', company: 'fjordfrakt' })
})

test('a planned meeting begins with whoever comes first, and calls of others are not listed', async () => {
  const titles = async (name: string) =>
    (await as(name)('/mote/rooms?company=solbakken')).rooms.map((room: any) => `${room.title} ${room.status}`)
  const { room } = await as('Jonas')('/mote/rooms?company=solbakken', { scheduled_start: '2026-05-05T09:00:00+02:00' })
  expect(room).toMatchObject({ status: 'scheduled', scheduled_start: '2026-05-05T07:00:00.000Z', opened_at: null })
  // Emil neither planned the meeting nor waits for its time: it is still 4 May, and his joining
  // opens it.
  expect(await as('Emil')(`/mote/rooms/${room.join_code}/join`, {})).toMatchObject({ room: { status: 'open' } })
  await call('Ingrid', ['Jonas'])
  // Jonas was rung and so finds the call in his list. Emil sees the company's other meetings but
  // not this one.
  expect(await titles('Jonas')).toContain('Brød open')
  expect(await titles('Emil')).toEqual(expect.arrayContaining(['Morgenmøte produksjon open', 'Sommermenyen ended']))
  expect(await titles('Emil')).not.toContain('Brød open')
})
